import { z } from 'zod';
import { wholeNumberSchema } from '../fields/fields.ts';
import { fnv1a32Hex } from '../text/digest.ts';
import { isOneOf, textOf } from '../text/values.ts';

export const SYNC_PULL_CURSOR_VERSION = 3;
export const SYNC_PULL_PAGE_SIZE_DEFAULT = 2000;
export const SYNC_PULL_PAGE_SIZE_MAX = 5000;
export const SYNC_PULL_REASON_MAX_LENGTH = 64;

/** Why a client pulls. */
export const SYNC_PULL_REASONS = [
  'manual',
  'app_resume',
  'interval',
  'network_reconnect',
  'post_login',
  'post_register',
  'post_sms_login',
  'post_shop_switch',
  'post_startup',
  'shop_management',
  'document_center_refresh',
  'post_write',
  'pre_create_check',
  'peer_write',
] as const;
export type SyncPullReason = (typeof SYNC_PULL_REASONS)[number];

const REASON_FORM = /^[a-z][a-z0-9_]*$/;
const CURSOR_FORM = /^[A-Za-z0-9_-]+$/;

const syncPullCursorSchema = z.object({
  v: z.literal(SYNC_PULL_CURSOR_VERSION),
  tenantId: z.string().min(1),
  until: wholeNumberSchema.min(1),
  schemaVersion: wholeNumberSchema.min(1),
  planKey: z.string().min(1),
  table: z.string().min(1),
  afterLastModifiedMs: wholeNumberSchema.min(0).nullable(),
});

/** The server's position in a paged pull. Clients send its text back unchanged. */
export type SyncPullCursor = z.infer<typeof syncPullCursorSchema>;

export function normalizeSyncPullPageSize(size?: number | null): number {
  if (size == null || !Number.isFinite(size)) return SYNC_PULL_PAGE_SIZE_DEFAULT;
  return Math.min(Math.max(Math.floor(size), 1), SYNC_PULL_PAGE_SIZE_MAX);
}

/** Names the tables of a pull in their order: a cursor of another plan can't be resumed. */
export function buildSyncPullPlanKey(tables: readonly string[]): string {
  return fnv1a32Hex(tables.join('\0'));
}

export function encodeSyncPullCursor(cursor: SyncPullCursor): string {
  return encodeBase64Url(JSON.stringify(cursor));
}

/** Null for everything that is not a cursor of this version. */
export function decodeSyncPullCursor(text: string): SyncPullCursor | null {
  if (!CURSOR_FORM.test(text)) return null;
  try {
    return syncPullCursorSchema.parse(JSON.parse(decodeBase64Url(text)));
  } catch {
    return null;
  }
}

export function isSyncPullReason(value: unknown): value is SyncPullReason {
  return isOneOf(SYNC_PULL_REASONS, value);
}

/** Any well-formed reason: newer clients may know more of them. */
export function normalizeSyncPullReason(value: unknown): string | undefined {
  const reason = textOf(value);
  return reason.length <= SYNC_PULL_REASON_MAX_LENGTH && REASON_FORM.test(reason) ? reason : undefined;
}

/** The two functions that every platform has, and that no library of types common to all declares. */
interface Platform {
  btoa(bytes: string): string;
  atob(base64: string): string;
}
const platform = globalThis as unknown as Platform;

function encodeBase64Url(text: string): string {
  const bytes = encodeURIComponent(text.toWellFormed()).replace(/%(..)/g, (_, hex: string) =>
    String.fromCharCode(Number.parseInt(hex, 16)),
  );
  return platform.btoa(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
}

function decodeBase64Url(base64Url: string): string {
  const bytes = platform.atob(base64Url.replaceAll('-', '+').replaceAll('_', '/'));
  return decodeURIComponent(
    Array.from(bytes, (byte) => `%${byte.charCodeAt(0).toString(16).padStart(2, '0')}`).join(''),
  );
}
