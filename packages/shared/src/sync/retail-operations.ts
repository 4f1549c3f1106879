import { z } from 'zod';
import { limitedText, uuidSchema } from '../fields/fields.ts';
import { fnv1a32Hex } from '../text/digest.ts';
import { refineSyncPushPayload } from './conflicts.ts';
import { syncPushFieldsSchema, syncPushResponseSchema } from './messages.ts';

/** The trades that the server carries out once, however often a device asks. */
export const RETAIL_COMMAND_KINDS = [
  'sale.create',
  'sale.cancel',
  'exchange.create',
  'exchange.cancel',
  'receipt.top_up',
  'receipt.cancel',
  'points.adjust',
] as const;
export const retailCommandKindSchema = z.enum(RETAIL_COMMAND_KINDS);
export type RetailCommandKind = z.infer<typeof retailCommandKindSchema>;

const commandFields = {
  operationId: uuidSchema,
  clientRequestId: limitedText(128).min(1).optional(),
  commandKind: retailCommandKindSchema.optional(),
};

/** A trade as a push of its rows. */
export const retailCommandRequestSchema = syncPushFieldsSchema
  .extend(commandFields)
  .superRefine(refineSyncPushPayload);
export type RetailCommandRequest = z.infer<typeof retailCommandRequestSchema>;

export const retailCommittedRecordSchema = z.object({
  table: z.string().min(1),
  id: z.string().min(1),
  billNo: z.string().optional(),
});
export type RetailCommittedRecord = z.infer<typeof retailCommittedRecordSchema>;

export const retailCommandResponseSchema = syncPushResponseSchema.extend({
  ...commandFields,
  replayed: z.boolean().optional(),
  committedRecords: z.array(retailCommittedRecordSchema).optional(),
});
export type RetailCommandResponse = z.infer<typeof retailCommandResponseSchema>;

export function parseRetailCommandRequest(request: unknown): RetailCommandRequest {
  return retailCommandRequestSchema.parse(request);
}

export function parseRetailCommandResponse(response: unknown): RetailCommandResponse {
  return retailCommandResponseSchema.parse(response);
}

/** One seed for each of the four quarters of an id. */
const HASH_SEEDS = [0x811c9dc5, 0x9e3779b9, 0x85ebca6b, 0xc2b2ae35];

/**
 * The id under which the server carries out a trade once. It depends on nothing but the identity, so a retry on another
 * device or after a restart has the same.
 */
export function deriveRetailOperationId(identity: string | null | undefined): string {
  const text = identity?.trim();
  if (!text) throw new Error('deriveRetailOperationId requires a non-empty identity');
  if (uuidSchema.safeParse(text).success) return text.toLowerCase();

  const digits = HASH_SEEDS.map((seed, index) => fnv1a32Hex(`marwinto-op-${index}:${text}`, seed)).join('');
  const variant = ((Number.parseInt(digits.charAt(16), 16) & 0x3) | 0x8).toString(16);
  return [
    digits.slice(0, 8),
    digits.slice(8, 12),
    `5${digits.slice(13, 16)}`,
    variant + digits.slice(17, 20),
    digits.slice(20),
  ].join('-');
}
