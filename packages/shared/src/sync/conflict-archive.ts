import { z } from 'zod';
import { limitedText, uuidSchema } from '../fields/fields.ts';
import { syncRecordSchema } from './payload.ts';

/**
 * Before a conflict makes the client give up rows that the server never accepted, it sends the server a copy of them:
 * one text in parts, each with its digest.
 */

export const SYNC_CONFLICT_ARCHIVE_VERSION = 1;
/** The most bytes that the text of one part takes in UTF-8. */
export const SYNC_CONFLICT_ARCHIVE_PART_BYTES = 128 * 1024;
export const SYNC_CONFLICT_ARCHIVE_MAX_PARTS = 512;

const digestSchema = z.string().regex(/^[0-9a-f]{64}$/);

export const syncConflictArchiveRowSchema = z.object({
  table: z.string().min(1),
  id: z.string().min(1),
  /** The change that the device had made to the row. */
  operation: z.enum(['created', 'updated', 'deleted']),
  raw: syncRecordSchema.nullable(),
});
export type SyncConflictArchiveRow = z.infer<typeof syncConflictArchiveRowSchema>;

export const syncConflictArchivePayloadSchema = z.object({
  version: z.literal(SYNC_CONFLICT_ARCHIVE_VERSION),
  reason: limitedText(100).min(1),
  createdAt: z.int().positive().optional(),
  rows: z.array(syncConflictArchiveRowSchema).min(1),
});
export type SyncConflictArchivePayload = z.infer<typeof syncConflictArchivePayloadSchema>;

export const syncConflictArchiveRequestSchema = z.discriminatedUnion('operation', [
  z.object({
    operation: z.literal('part'),
    archiveId: uuidSchema,
    index: z
      .int()
      .min(0)
      .max(SYNC_CONFLICT_ARCHIVE_MAX_PARTS - 1),
    payload: limitedText(SYNC_CONFLICT_ARCHIVE_PART_BYTES).min(1),
    digest: digestSchema,
  }),
  z.object({
    operation: z.literal('complete'),
    archiveId: uuidSchema,
    partCount: z.int().min(1).max(SYNC_CONFLICT_ARCHIVE_MAX_PARTS),
    byteLength: z
      .int()
      .min(1)
      .max(SYNC_CONFLICT_ARCHIVE_MAX_PARTS * SYNC_CONFLICT_ARCHIVE_PART_BYTES),
    /** The digest of the whole text. */
    digest: digestSchema,
  }),
  z.object({ operation: z.literal('status'), archiveId: uuidSchema }),
]);
export type SyncConflictArchiveRequest = z.infer<typeof syncConflictArchiveRequestSchema>;

export const syncConflictArchiveStatusSchema = z.object({
  archiveId: uuidSchema,
  parts: z.array(z.object({ index: z.int().min(0), digest: digestSchema })),
  /** Null until the server has put the parts together. */
  completedDigest: digestSchema.nullable(),
});
export type SyncConflictArchiveStatus = z.infer<typeof syncConflictArchiveStatusSchema>;

export function parseSyncConflictArchiveRequest(request: unknown): SyncConflictArchiveRequest {
  return syncConflictArchiveRequestSchema.parse(request);
}

export function parseSyncConflictArchiveStatus(status: unknown): SyncConflictArchiveStatus {
  return syncConflictArchiveStatusSchema.parse(status);
}
