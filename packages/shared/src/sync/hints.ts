import { z } from 'zod';
import { limitedText, uuidSchema } from '../fields/fields.ts';
import { isRecord, numberOf, parseJson, textOf } from '../text/values.ts';
import { API_ENDPOINTS } from './endpoints.ts';
import type { SyncRecord } from './payload.ts';

/**
 * A hint says that the tenant's data changed, never what changed: whoever accepts it synchronises. It comes over the
 * server's notification socket, and on phones as a push notification.
 */

export const SYNC_HINT_WS_PATH = API_ENDPOINTS.SYNC.EVENTS;
export const SYNC_HINT_WS_AUTH_TIMEOUT_MS = 10_000;
export const SYNC_HINT_WS_HEARTBEAT_INTERVAL_MS = 25_000;
export const SYNC_HINT_WS_HEARTBEAT_TIMEOUT_MS = 45_000;
export const SYNC_HINT_WS_MAX_CONNECTIONS_PER_TENANT = 50;
export const SYNC_HINT_WS_HINT_COALESCE_MS = 500;
export const SYNC_FALLBACK_POLL_INTERVAL_MS = 30_000;
export const JPUSH_SYNC_HINT_TYPE = 'sync_hint';
export const JPUSH_ALIAS_AUDIENCE_LIMIT = 1000;

export const SYNC_HINT_WS_ERROR_CODES = {
  UNAUTHORIZED: 'UNAUTHORIZED',
  AUTH_TIMEOUT: 'AUTH_TIMEOUT',
  INVALID_MESSAGE: 'INVALID_MESSAGE',
} as const;

export const SYNC_HINT_WS_CLOSE_CODES = {
  AUTH_TIMEOUT: 4001,
  HEARTBEAT_TIMEOUT: 4002,
  INVALID_MESSAGE: 4003,
  CONNECTION_LIMIT_EXCEEDED: 4008,
} as const;

const deviceIdSchema = limitedText(200).min(1);

export const syncHintWsPayloadSchema = z.object({
  type: z.literal(JPUSH_SYNC_HINT_TYPE),
  tenantId: uuidSchema,
  /** The user who needs no push notification; empty when nobody is left out. */
  excludeUserId: z.string(),
  /** The device that wrote the change. */
  excludeDeviceId: deviceIdSchema.optional(),
  hintAt: z.number(),
});
export type SyncHintPayload = z.infer<typeof syncHintWsPayloadSchema>;

export const syncHintWsClientMessageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('auth'), token: z.string().min(1), deviceId: deviceIdSchema }),
  z.object({ type: z.literal('ping'), ts: z.number() }),
]);
export type SyncHintClientMessage = z.infer<typeof syncHintWsClientMessageSchema>;

export const syncHintWsServerMessageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('auth_ok'), tenantId: uuidSchema, userId: uuidSchema }),
  z.object({ type: z.literal('auth_error'), code: z.enum(SYNC_HINT_WS_ERROR_CODES), message: z.string() }),
  z.object({ type: z.literal('pong'), ts: z.number() }),
  syncHintWsPayloadSchema,
]);
export type SyncHintServerMessage = z.infer<typeof syncHintWsServerMessageSchema>;

type MaybeText = string | null | undefined;

export interface SyncHintSession {
  readonly tenantId?: MaybeText;
  readonly userId?: MaybeText;
}

/** The writing user's other devices have to synchronise too, so only the writing device ignores the hint. */
export function shouldAcceptWsSyncHint(
  hint: SyncHintPayload,
  { tenantId, userId, deviceId }: SyncHintSession & { readonly deviceId?: MaybeText },
): boolean {
  if (!tenantId || !userId || !deviceId) return false;
  return (
    hint.type === JPUSH_SYNC_HINT_TYPE && hint.tenantId === tenantId && hint.excludeDeviceId !== deviceId
  );
}

export type SyncHintDecision =
  | { readonly accept: true }
  | { readonly accept: false; readonly reason: 'no_session' | 'tenant_mismatch' | 'self_excluded' };

/** On phones the writing user is left out as a whole. */
export function describeJpushSyncHintDecision(
  hint: SyncHintPayload,
  { tenantId, userId }: SyncHintSession,
): SyncHintDecision {
  if (!tenantId || !userId) return { accept: false, reason: 'no_session' };
  if (hint.tenantId !== tenantId) return { accept: false, reason: 'tenant_mismatch' };
  if (hint.excludeUserId === userId) return { accept: false, reason: 'self_excluded' };
  return { accept: true };
}

export function shouldAcceptJpushSyncHint(hint: SyncHintPayload, session: SyncHintSession): boolean {
  return describeJpushSyncHintDecision(hint, session).accept;
}

/** A user who writes at a computer still needs the hint on the phone; one who writes on a phone doesn't. */
export function resolveJpushSyncHintExcludeUserId({
  writerUserId,
  sourceDeviceType,
  sourcePlatform,
}: {
  readonly writerUserId: string;
  readonly sourceDeviceType?: MaybeText;
  readonly sourcePlatform?: MaybeText;
}): string {
  const isComputer =
    ['desktop', 'web'].includes(sourceDeviceType?.trim() ?? '') ||
    ['windows', 'macos'].includes(sourcePlatform?.trim() ?? '');
  return isComputer ? '' : writerUserId.trim();
}

export function buildJpushSyncHintPayload({
  tenantId,
  excludeUserId,
  excludeDeviceId,
  hintAt = Date.now(),
}: {
  readonly tenantId: string;
  readonly excludeUserId: string;
  readonly excludeDeviceId?: MaybeText;
  readonly hintAt?: number | undefined;
}): SyncHintPayload {
  const device = excludeDeviceId?.trim();
  return {
    type: JPUSH_SYNC_HINT_TYPE,
    tenantId,
    excludeUserId,
    ...(device && { excludeDeviceId: device }),
    hintAt,
  };
}

/** Reads a notification, in which the hint may be wrapped, as a record or as its text. */
export function parseJpushSyncHintPayload(message: unknown): SyncHintPayload | null {
  const outer = toRecord(message);
  const hint = [toRecord(outer?.extras), toRecord(outer?.content), outer].find(
    (record) => record?.type === JPUSH_SYNC_HINT_TYPE,
  );
  const tenantId = textOf(hint?.tenantId);
  const hintAt = numberOf(hint?.hintAt);
  if (!tenantId || typeof hint?.excludeUserId !== 'string' || hintAt === undefined) return null;
  return buildJpushSyncHintPayload({
    tenantId,
    excludeUserId: hint.excludeUserId.trim(),
    excludeDeviceId: textOf(hint.excludeDeviceId),
    hintAt,
  });
}

function toRecord(value: unknown): SyncRecord | undefined {
  const record = typeof value === 'string' ? parseJson(value) : value;
  return isRecord(record) ? record : undefined;
}

/** The name under which the notification service knows a user. Null for what is no user id. */
export function encodeJpushUserAlias(userId: string): string | null {
  const id = userId.trim();
  return uuidSchema.safeParse(id).success ? `u${id.replaceAll('-', '').toLowerCase()}` : null;
}

export function collectJpushUserAliases(
  userIds: readonly string[],
  { excludeUserId }: { readonly excludeUserId?: MaybeText } = {},
): string[] {
  const excluded = excludeUserId?.trim();
  const aliases = userIds.filter((userId) => !excluded || userId !== excluded).map(encodeJpushUserAlias);
  return [...new Set(aliases.filter((alias) => alias !== null))];
}
