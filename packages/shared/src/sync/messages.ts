import { z } from 'zod';
import { uuidSchema } from '../fields/fields.ts';
import { retailSettlementSettingsDtoSchema } from '../server-api/settings.ts';
import { conflictSchema, refineSyncPushPayload } from './conflicts.ts';
import { syncErrorDetailSchema } from './errors.ts';
import { syncRecordSchema } from './payload.ts';
import { syncPullMigrationSchema } from './pull-migration.ts';

/** The requests and responses with which a client and the server synchronise. */

const schemaVersionSchema = z.int().min(1);

export const syncPullRequestSchema = z.object({
  /** 0 asks for everything. */
  lastPulledAt: z.number().min(0),
  schemaVersion: schemaVersionSchema,
  migration: syncPullMigrationSchema.optional(),
  reason: z.string().optional(),
  page: z.object({ cursor: z.string().min(1).optional(), limit: z.int().min(1).optional() }).optional(),
  /** Whether the client knows the receipts that the void of their sale cancelled. */
  supportsAutoReceiptCancellation: z.boolean().optional(),
});
export type SyncPullRequest = z.infer<typeof syncPullRequestSchema>;

const tableChangesSchema = z.object({
  created: z.array(syncRecordSchema).default([]),
  updated: z.array(syncRecordSchema).default([]),
  deleted: z.array(z.string()).default([]),
});
const changesSchema = z.record(z.string(), tableChangesSchema);

export const syncPullResponseSchema = z.object({
  changes: changesSchema,
  /** The server's time of the pull: the next one starts there. */
  timestamp: z.number(),
  /** What its clock says now. Older servers don't tell. */
  serverTime: z.number().optional(),
  page: z.object({ nextCursor: z.string().nullish() }).nullish(),
  retailSettlement: retailSettlementSettingsDtoSchema.optional(),
  retailPoints: syncRecordSchema.optional(),
});
export type SyncPullResponse = z.infer<typeof syncPullResponseSchema>;

/** The fields of every push. `refineSyncPushPayload` checks the records, and only after all fields have been added. */
export const syncPushFieldsSchema = z.object({ changes: changesSchema, schemaVersion: schemaVersionSchema });

export const syncPushRequestSchema = syncPushFieldsSchema.superRefine(refineSyncPushPayload);
export type SyncPushRequest = z.infer<typeof syncPushRequestSchema>;

/** The push that turns a preorder into a sale. */
export const preorderCheckoutPushSchema = syncPushFieldsSchema
  .extend({ preorder: z.object({ requestId: uuidSchema, saleEventId: uuidSchema }) })
  .superRefine(refineSyncPushPayload);
export type PreorderCheckoutPush = z.infer<typeof preorderCheckoutPushSchema>;

/** A pushed row that repeats one that the server already holds. Newer servers may know more reasons. */
export const idempotentReplaySchema = z.object({
  reason: z.string(),
  table: z.string(),
  entityKey: z.object({ field: z.string(), value: z.string() }),
  canonicalRecordId: z.string().optional(),
  skippedRecordId: z.string().optional(),
});
export type IdempotentReplay = z.infer<typeof idempotentReplaySchema>;

export const syncPushResponseSchema = z.object({
  success: z.boolean().optional(),
  conflicts: z.array(conflictSchema).optional(),
  /** One refusal for each table with refused rows. */
  errorDetails: z.record(z.string(), syncErrorDetailSchema).optional(),
  errors: z.unknown().optional(),
  idempotentReplays: z.array(idempotentReplaySchema).optional(),
});
export type SyncPushResponse = z.infer<typeof syncPushResponseSchema>;

export function parseSyncPullRequest(request: unknown): SyncPullRequest {
  return syncPullRequestSchema.parse(request);
}

export function parseSyncPullResponse(body: unknown): SyncPullResponse {
  return syncPullResponseSchema.parse(body);
}

export function parseSyncPushRequest(request: unknown): SyncPushRequest {
  return syncPushRequestSchema.parse(request);
}

export function parseSyncPushResponse(body: unknown): SyncPushResponse {
  return syncPushResponseSchema.parse(body);
}
