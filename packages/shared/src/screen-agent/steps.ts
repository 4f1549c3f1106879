import { z } from 'zod';

export const SCREEN_AGENT_PROTOCOL_VERSION = 8;

export const AI_STREAM_PROTOCOL_VERSION = 'v2';
export const AI_STREAM_HEADER = 'x-marwinto-ai-stream';

export const SCREEN_AGENT_SCREEN_IDS = [
  'purchase',
  'purchaseOcr',
  'purchaseDraft',
  'sales',
  'salesDraft',
  'salesReturnExchange',
  'purchaseReturn',
  'inventoryCheck',
  'inventoryTransfer',
] as const;
export type ScreenAgentScreenId = (typeof SCREEN_AGENT_SCREEN_IDS)[number];

const referenceSchema = z.string().min(1);

const stepSchema = z.discriminatedUnion('op', [
  z.object({ op: z.literal('tap'), targetRef: referenceSchema }),
  z.object({
    op: z.literal('setValue'),
    targetRef: referenceSchema,
    value: z.union([z.string(), z.number(), z.boolean()]),
  }),
  z.object({
    op: z.literal('invoke'),
    toolName: z.string().min(1),
    args: z.record(z.string(), z.unknown()),
  }),
]);
export type ScreenAgentStep = z.infer<typeof stepSchema>;

/** A question that the model asks in place of steps. */
const clarificationSchema = z.object({
  groupRef: referenceSchema,
  sourceText: z.string().min(1),
  question: z.string().min(1),
});
export type ScreenAgentClarification = z.infer<typeof clarificationSchema>;

const actionSchema = z
  .object({
    kind: z.literal('screen_agent'),
    protocolVersion: z.literal(SCREEN_AGENT_PROTOCOL_VERSION),
    screenId: z.enum(SCREEN_AGENT_SCREEN_IDS),
    snapshotId: z.string().min(1),
    steps: z.array(stepSchema),
    /** For each step, the user's intents that it carries out. */
    groupRefsByStep: z.array(z.array(referenceSchema)),
    pending: z.array(clarificationSchema),
  })
  .refine(({ steps, groupRefsByStep }) => steps.length === groupRefsByStep.length);
export type ScreenAgentAction = z.infer<typeof actionSchema>;

export function isScreenAgentStep(value: unknown): value is ScreenAgentStep {
  return stepSchema.safeParse(value).success;
}

export function isScreenAgentAction(value: unknown): value is ScreenAgentAction {
  return actionSchema.safeParse(value).success;
}

export function parseScreenAgentSteps(value: unknown): readonly ScreenAgentStep[] | null {
  return Array.isArray(value) && value.every(isScreenAgentStep) ? value : null;
}
