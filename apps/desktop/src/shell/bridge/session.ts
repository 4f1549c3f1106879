import type { DesktopHost } from '@marwinto/desktop-host';
import type { SessionOperations, SessionSnapshot } from '@marwinto/shared/bridge';
import { sendSmsCodeSchema, smsLoginSchema } from '@marwinto/shared/server-api';
import { z } from 'zod';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import { idSchema, nothingSchema, textSchema } from './inputs.ts';
import { INVALID_OPERATION, type Served } from './operation.ts';

/** A server that hangs keeps nobody from signing out. */
const UPLOAD_LIMIT_MS = 10_000;

export interface SessionParts {
  readonly session: DesktopSession;
  readonly deviceId: string;
  /** Whether the system can encrypt the login that is to be stored. */
  readonly canStoreCredentials: () => boolean;
  readonly getReachable: () => boolean | null;
  readonly window: Pick<DesktopHost, 'copyText' | 'saveFile'>;
  /** The account or the shop is another one. */
  readonly onSessionChange: () => void;
}

export function sessionOperations(
  catalog: CatalogClient,
  { session, deviceId, canStoreCredentials, getReachable, window, onSessionChange }: SessionParts,
): Served<SessionOperations> {
  async function changing<Result>(change: () => Result | Promise<Result>): Promise<Result> {
    const result = await change();
    onSessionChange();
    return result;
  }

  return {
    currentSession: {
      input: nothingSchema,
      serve: async () => session.snapshot(),
    },
    sendCode: {
      input: z.tuple([
        textSchema.refine((phone) => sendSmsCodeSchema.safeParse({ phone }).success, INVALID_OPERATION),
      ]),
      serve: (phone) => session.sendCode(phone),
    },
    login: {
      input: z
        .tuple([textSchema, textSchema])
        .refine(([phone, code]) => smsLoginSchema.safeParse({ phone, code }).success, INVALID_OPERATION),
      async serve(phone, code) {
        if (!canStoreCredentials()) throw new Error('系统凭据存储不可用');
        return await changing(() => session.login(phone, code, deviceId));
      },
    },
    setupInitialPassword: {
      input: z.tuple([z.object({ password: textSchema })]),
      serve: (input) => changing(() => session.setupInitialPassword(input)),
    },
    assertNoPendingChanges: {
      input: nothingSchema,
      async serve() {
        if (getReachable() !== false) {
          // What could not be uploaded is found below.
          await catalog.run('upload', {}, { serverLimitMs: UPLOAD_LIMIT_MS }).catch(() => undefined);
        }
        return await catalog.run('assertNoPendingChanges', {});
      },
    },
    logout: {
      input: nothingSchema,
      serve: () => changing(() => session.forget()),
    },
    switchShop: {
      input: z.tuple([idSchema]),
      serve: (shopId) => changing(async () => present(await session.switchShop(shopId))),
    },
    getConnectivityState: {
      input: nothingSchema,
      serve: async () => getReachable(),
    },
    copyText: {
      input: z.tuple([textSchema]),
      async serve(text) {
        await window.copyText(text);
        return true;
      },
    },
    exportMigrationDiagnostic: {
      input: nothingSchema,
      serve: () =>
        window.saveFile(
          'migration-diagnostic.json',
          JSON.stringify(catalog.migrationDiagnostic ?? null, null, 2),
        ),
    },
  };
}

function present(snapshot: SessionSnapshot | null): SessionSnapshot {
  if (!snapshot) throw new Error('请先完成登录');
  return snapshot;
}
