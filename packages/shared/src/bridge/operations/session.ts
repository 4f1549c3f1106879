import { z } from 'zod';
import { sendSmsCodeSchema, smsLoginSchema } from '../../server-api/accounts.ts';
import type { SessionSnapshot } from '../session.ts';
import { idSchema, nothingSchema, textSchema } from './inputs.ts';
import { INVALID_OPERATION } from './record.ts';
import { byShell, read } from './row.ts';

export const SESSION_OPERATIONS = {
  /** The account that is signed in, if any. */
  currentSession: byShell<() => SessionSnapshot | null>(nothingSchema),
  sendCode: byShell<(phone: string) => void>(
    z.tuple([
      textSchema.refine((phone) => sendSmsCodeSchema.safeParse({ phone }).success, INVALID_OPERATION),
    ]),
  ),
  login: byShell<(phone: string, code: string) => SessionSnapshot>(
    z
      .tuple([textSchema, textSchema])
      .refine(([phone, code]) => smsLoginSchema.safeParse({ phone, code }).success, INVALID_OPERATION),
  ),
  setupInitialPassword: byShell<(input: { readonly password: string }) => SessionSnapshot | null>(
    z.tuple([z.object({ password: textSchema })]),
  ),
  /** Uploads what it can, and fails when something stays behind: asked before signing out or changing the shop. */
  assertNoPendingChanges: read<() => { readonly ok: true }>(nothingSchema),
  logout: byShell<() => void>(nothingSchema),
  switchShop: byShell<(shopId: string) => SessionSnapshot>(z.tuple([idSchema])),
  /** Null before anything was sent. */
  getConnectivityState: byShell<() => boolean | null>(nothingSchema),
  copyText: byShell<(text: string) => boolean>(z.tuple([textSchema])),
  /** False when the user chose no file. */
  exportMigrationDiagnostic: byShell<() => boolean>(nothingSchema),
};
