import { z } from 'zod';
import type { AnalyticsCard } from '../../analytics/index.ts';
import type { AiChatTurn } from '../../server-api/ai-sales-requests.ts';
import type {
  AiStreamEvent,
  AnalyticsHistory,
  AnalyticsMessageInput,
  AnalyticsOwner,
  AnalyticsQuestion,
} from '../analytics.ts';
import { idSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell, write } from './row.ts';

/** The most that the server takes. */
const MAX_QUESTION = 2000;
const MAX_ANSWER = 20_000;
const MAX_MESSAGES = 100;

const turnSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('user_text_turn'),
    text: textSchema.min(1).max(MAX_QUESTION, `问题最多 ${MAX_QUESTION} 个字`),
  }),
  z.object({
    type: z.literal('card_reply_turn'),
    cardId: textSchema,
    cardType: z.literal('decision'),
    replyType: z.literal('decision'),
    decisionMode: z.literal('select'),
    selectedId: textSchema,
    selectedLabel: textSchema,
  }),
]) satisfies z.ZodType<AiChatTurn>;

const questionSchema = recordOf<AnalyticsQuestion>({
  conversationId: z.guid(),
  owner: recordOf<AnalyticsOwner>({ tenantId: idSchema, userId: idSchema, shopId: idSchema }),
  messages: z
    .array(
      z.discriminatedUnion('role', [
        z.object({ role: z.literal('user'), turn: turnSchema }),
        z.object({ role: z.literal('assistant'), content: textSchema.min(1).max(MAX_ANSWER) }),
      ]),
    )
    .min(1)
    .max(MAX_MESSAGES),
});

const messageSchema = recordOf<AnalyticsMessageInput>({
  conversationId: z.guid(),
  role: z.enum(['user', 'assistant']),
  content: textSchema,
  turn: turnSchema.optional(),
  cards: z
    .array(
      recordOf<AnalyticsCard>({
        kind: z.literal('card'),
        cardType: textSchema,
        cardId: textSchema,
        title: textSchema,
        interactionMode: z.enum(['blocking', 'non_blocking']),
        payload: z.unknown().optional(),
      }),
    )
    .optional(),
});

/** Questions about the business. The conversation stays on this computer. */
export const ANALYTICS_OPERATIONS = {
  /** The page hears each event before, as it arrives. */
  askAnalytics: byShell<(question: AnalyticsQuestion) => readonly AiStreamEvent[]>(z.tuple([questionSchema])),
  loadAnalyticsHistory: write<() => AnalyticsHistory>(nothingSchema, { staysHere: true, isRepeatable: true }),
  appendAnalyticsMessage: write<(input: { readonly message: AnalyticsMessageInput }) => void>(
    z.tuple([z.object({ message: messageSchema })]),
    { staysHere: true },
  ),
};
