import { z } from 'zod';
import { SCREEN_AGENT_CONTEXT_SCHEMAS } from './contexts.ts';
import { SCREEN_AGENT_PROTOCOL_VERSION, type ScreenAgentScreenId } from './steps.ts';

/** A control of the page. */
const screenAgentOperableSchema = z.strictObject({
  targetRef: z.string().min(1),
  type: z.enum(['button', 'input']),
  label: z.string().min(1),
  lineRef: z.string().min(1).optional(),
  aliases: z.array(z.string()).optional(),
  value: z.union([z.string(), z.number(), z.boolean(), z.null()]).optional(),
  enabled: z.boolean().optional(),
});

export type ScreenAgentOperable = z.infer<typeof screenAgentOperableSchema>;

/** The parts of an open screen that the model sees. */
export const screenAgentPageSnapshotSchema = z.strictObject({
  context: z.unknown(),
  operables: z.array(screenAgentOperableSchema),
  toolNames: z.array(z.string().min(1)),
});
export type ScreenAgentPageSnapshot = z.infer<typeof screenAgentPageSnapshotSchema>;

function screenAgentRequestSchemaFor<const ScreenId extends ScreenAgentScreenId>(screenId: ScreenId) {
  return z.strictObject({
    protocolVersion: z.literal(SCREEN_AGENT_PROTOCOL_VERSION),
    screenId: z.literal(screenId),
    snapshotId: z.string().min(1),
    snapshot: screenAgentPageSnapshotSchema.extend({ context: SCREEN_AGENT_CONTEXT_SCHEMAS[screenId] }),
  });
}

export const screenAgentRequestPayloadSchema = z.discriminatedUnion('screenId', [
  screenAgentRequestSchemaFor('purchase'),
  screenAgentRequestSchemaFor('purchaseOcr'),
  screenAgentRequestSchemaFor('purchaseDraft'),
  screenAgentRequestSchemaFor('sales'),
  screenAgentRequestSchemaFor('salesDraft'),
  screenAgentRequestSchemaFor('salesReturnExchange'),
  screenAgentRequestSchemaFor('purchaseReturn'),
  screenAgentRequestSchemaFor('inventoryCheck'),
  screenAgentRequestSchemaFor('inventoryTransfer'),
]);
export type ScreenAgentRequestPayload = z.infer<typeof screenAgentRequestPayloadSchema>;
