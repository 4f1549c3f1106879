import { z } from 'zod';
import { syncErrorCodeSchema } from './errors.ts';
import { syncRecordSchema } from './payload.ts';

/** Why local and server state disagree about one row or one business entity. */

export const syncEntityTypeSchema = z.enum(['order', 'product']);
export const syncEntityKeySchema = z.object({
  field: z.enum(['bill_no', 'business_id']),
  value: z.string().min(1),
});
export type SyncEntityKey = z.infer<typeof syncEntityKeySchema>;

const entityFields = {
  table: z.string(),
  entityType: syncEntityTypeSchema,
  entityKey: syncEntityKeySchema,
  recordId: z.string(),
};

/** A document version whose number an unsynchronised version of the other side has taken. */
export const sequenceConflictSchema = z.object({
  type: z.literal('sequence_conflict'),
  ...entityFields,
  localSequence: z.number().optional(),
  serverMaxSequence: z.number(),
  localRecord: syncRecordSchema.optional(),
  serverLatestRecord: syncRecordSchema.nullable(),
});

/** Two rows of different ids that hold the same value in a field that admits it once. */
export const uniqueConstraintMergeSchema = z.object({
  type: z.literal('unique_constraint_merge'),
  table: z.string(),
  localId: z.string(),
  serverId: z.string().optional(),
  conflictField: z.string().optional(),
  conflictValue: z.unknown().optional(),
  localRecord: syncRecordSchema.optional(),
  serverRecord: syncRecordSchema,
});

/** Two products, SKUs or supplier links that are one thing under two business ids. */
export const identityConflictSchema = z.object({
  type: z.literal('identity_conflict'),
  ...entityFields,
  conflictField: z.enum(['code', 'sku', 'sku_supplier']),
  conflictValue: z.string(),
  localRecord: syncRecordSchema.optional(),
  serverRecord: syncRecordSchema,
  message: z.string().optional(),
  mergeKind: z.enum(['product_code', 'sku', 'sku_supplier']).optional(),
  localBusinessId: z.string().optional(),
  /** The business id that survives. */
  canonicalBusinessId: z.string().optional(),
});

/** A new document whose key the server already has. */
export const initConflictSchema = z.object({
  type: z.literal('init_conflict'),
  ...entityFields,
  serverHead: syncRecordSchema.nullable(),
});

/** A version of a document that the server doesn't have. */
export const orphanConflictSchema = z.object({
  type: z.literal('orphan_conflict'),
  ...entityFields,
  serverHead: z.null(),
});

/** A version that doesn't follow the server's latest one. */
export const causalityConflictSchema = z.object({
  type: z.literal('causality_conflict'),
  ...entityFields,
  localPrevEventId: z.string().optional(),
  serverHeadEventId: z.string().optional(),
  serverHead: syncRecordSchema.nullable(),
});

/** The refusal of one pushed row by the server. */
export const rejectedMutationSchema = z.object({
  type: z.literal('rejected_mutation'),
  table: z.string(),
  recordId: z.string(),
  operation: z.enum(['create', 'update', 'delete']),
  code: syncErrorCodeSchema,
  entityType: syncEntityTypeSchema.optional(),
  entityKey: syncEntityKeySchema.optional(),
  field: z.string().optional(),
  message: z.string().optional(),
  context: syncRecordSchema.optional(),
  localRecord: syncRecordSchema.optional(),
  serverRecord: syncRecordSchema.optional(),
});

export const conflictSchema = z.discriminatedUnion('type', [
  sequenceConflictSchema,
  uniqueConstraintMergeSchema,
  identityConflictSchema,
  initConflictSchema,
  orphanConflictSchema,
  causalityConflictSchema,
  rejectedMutationSchema,
]);

export type SyncConflict = z.infer<typeof conflictSchema>;
export type SequenceConflict = z.infer<typeof sequenceConflictSchema>;
export type UniqueConstraintMerge = z.infer<typeof uniqueConstraintMergeSchema>;
export type IdentityConflict = z.infer<typeof identityConflictSchema>;
export type RejectedMutation = z.infer<typeof rejectedMutationSchema>;

export type SafeParsedConflicts =
  | { readonly success: true; readonly data: readonly SyncConflict[] }
  | {
      readonly success: false;
      /** The valid ones. */
      readonly data: readonly SyncConflict[];
      readonly errors: readonly z.ZodError[];
    };

export function parseConflicts(conflicts: readonly unknown[]): SyncConflict[] {
  return conflicts.map((conflict) => conflictSchema.parse(conflict));
}

export function safeParseConflicts(conflicts: readonly unknown[]): SafeParsedConflicts {
  const results = conflicts.map((conflict) => conflictSchema.safeParse(conflict));
  const data = results.flatMap((result) => (result.success ? [result.data] : []));
  const errors = results.flatMap((result) => (result.success ? [] : [result.error]));
  return errors.length === 0 ? { success: true, data } : { success: false, data, errors };
}
