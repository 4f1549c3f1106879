import { copyFileSync, existsSync } from 'node:fs';
import { createServerClients, type ServerClients } from '../../apps/desktop/src/shell/session/server-clients.ts';
import { createSyncTransport } from '../../apps/desktop/src/shell/session/sync-transport.ts';
import { createHttpSenders } from '../../apps/desktop/src/shell/http/index.ts';
import { openDesktopCatalogSession } from '../../apps/desktop/src/worker/catalog-session.ts';
import type { CatalogSession } from '../../apps/desktop/src/worker/catalog-worker.ts';
import { desktopMigrations, desktopSchema } from '../../apps/desktop/src/worker/storage.ts';
import type { SqlRow } from '@marwinto/object-store';
import type { ActionFields, CatalogAction, CatalogActionKind, CatalogScope, CatalogView } from '@marwinto/shared/bridge';
import type { Line } from './line.ts';
import { MortalStorage } from './mortal-storage.ts';
import { withClockError } from './take-over.ts';

export interface TillOptions {
  readonly deviceId: string;
  readonly file: string;
  readonly line: Line;
  readonly clockError: number;
  readonly serverAddress: string;
}

/** One machine at a counter: the application without its window, on a database, a clock and a line of its own. */
export class Till {
  readonly name: string;
  readonly line: Line;
  readonly clients: ServerClients;
  scope: CatalogScope = { online: true, tenantId: '', userId: '', shopId: '', permissions: [] };
  storage: MortalStorage | undefined;
  private readonly options: TillOptions;
  private readonly senders: ReturnType<typeof createHttpSenders>;
  private token = '';
  private session: CatalogSession | undefined;

  constructor(options: TillOptions) {
    const { deviceId, line, serverAddress } = options;
    this.name = deviceId;
    this.line = line;
    this.options = options;
    this.senders = createHttpSenders({
      identity: { serverAddress, appVersion: '1.0.0', platform: 'windows', deviceId },
      publishConnectivity: () => undefined,
      onForceUpgrade: () => undefined,
      onAnalyticsEvent: () => undefined,
    });
    this.clients = createServerClients(
      { request: (request) => this.senders.v2Request(request, this.token, this.scope.shopId) },
      'windows',
      () => undefined,
    );
  }

  /** On the machine's own clock. */
  do<Result>(work: () => Result): Result {
    return withClockError(this.options.clockError, work);
  }

  async signIn(phone: string, readCode: () => string): Promise<void> {
    const { v2Client } = this.clients;
    await v2Client.command('auth.sendSmsCode', { phone });
    const { token, user } = await v2Client.command('auth.loginSms', { phone, code: readCode() });
    this.token = token;
    this.enter(user.tenantId, user.id, user.shops[0]);
  }

  enter(tenantId: string, userId: string, shop: { readonly id: string; readonly permissions?: readonly string[] } | undefined): void {
    this.scope = { online: true, tenantId, userId, shopId: shop?.id ?? '', permissions: shop?.permissions ?? [] };
  }
}
