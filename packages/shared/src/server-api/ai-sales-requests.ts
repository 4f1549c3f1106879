/*
 * Checks the bodies of two AI endpoints: a chat request, and a request for product names with its
 * answer. A chat body carries messages, and a message may hold a structured turn, either typed
 * text or a reply to a card. Once the fields of the body are checked, a last step ties the screen
 * payload to its target. The name schemas share two text rules, one for codes that are typed and
 * one for names that are suggested, so both directions apply the same limits.
 */
import { z } from 'zod';
import { trimmedText } from '../fields/fields.ts';
import {
  PRODUCT_NAME_SUGGESTION_MAX_CANDIDATES,
  PRODUCT_NAME_SUGGESTION_MAX_CODE_LENGTH,
  PRODUCT_NAME_SUGGESTION_MAX_EXCLUDED_CANDIDATES,
  PRODUCT_NAME_SUGGESTION_MAX_EXISTING_PRODUCTS,
  PRODUCT_NAME_SUGGESTION_MAX_INPUT_CODE_LENGTH,
  PRODUCT_NAME_SUGGESTION_MAX_SPOKEN_TEXT_LENGTH,
} from '../product-identity/name-suggestion-limits.ts';
import { screenAgentRequestPayloadSchema } from '../screen-agent/page-snapshot.ts';

/**
 * Bounds the list of syllables in a name request; the next constant bounds the length of one
 * syllable after trimming.
 */
const MAX_SYLLABLES = 64;
const MAX_SYLLABLE_LENGTH = 32;

/**
 * Nothing is trimmed here, so a text of blanks passes while an empty one is refused.
 */
const userTextTurnSchema = z.object({ type: z.literal('user_text_turn'), text: z.string().min(1) });

/**
 * One line settled on a card. The two ids and the quantity are required; the quantity has no lower
 * bound and may be a fraction.
 */
const resolveReplyItemSchema = z.object({
  itemId: z.string(),
  selectedOptionId: z.string(),
  selectedLabel: z.string().optional(),
  quantity: z.number(),
  unit: z.string().optional(),
  priceUnit: z.string().optional(),
  unitPrice: z.number().optional(),
  color: z.string().optional(),
  size: z.string().optional(),
});
export type DecisionResolveReplyItem = z.infer<typeof resolveReplyItemSchema>;

/** The user's answer to a decision card. */
const cardReplyTurnSchema = z.object({
  type: z.literal('card_reply_turn'),
  cardId: z.string(),
  cardType: z.string(),
  replyType: z.string(),
  decisionMode: z.enum(['select', 'resolve', 'confirm']).optional(),
  selectedId: z.string().optional(),
  selectedLabel: z.string().optional(),
  selectedOptionIds: z.array(z.string()).optional(),
  resolvedItems: z.array(resolveReplyItemSchema).optional(),
  confirmed: z.boolean().optional(),
  editedValues: z.record(z.string(), z.unknown()).optional(),
  intent: z.string().optional(),
  entityType: z.enum(['product', 'customer', 'supplier']).optional(),
  resolvedKey: z.enum(['productBusinessId', 'customerId', 'supplierId', 'lineRef']).optional(),
});
export type CardReplyTurn = z.infer<typeof cardReplyTurnSchema>;

/**
 * The literal in `type` tells the two forms apart, so code that reads a turn can narrow on it.
 */
const turnSchema = z.union([userTextTurnSchema, cardReplyTurnSchema]);
/** A turn of the user: a typed text or the choice made on a card. */
export type AiChatTurn = z.infer<typeof turnSchema>;

/**
 * The entries of `content` and `parts` and the value of `createdAt` are let through unchecked, so
 * whoever reads them has to narrow them first.
 */
const messageSchema = z.object({
  role: z.enum(['system', 'user', 'assistant']),
  content: z.union([z.string(), z.array(z.unknown())]).optional(),
  parts: z.array(z.unknown()).optional(),
  turn: turnSchema.optional(),
  id: z.string().optional(),
  createdAt: z.unknown().optional(),
});

/**
 * The inferred type doesn't show that `screenAgent` and its target go together, since both stay
 * optional in it. That rule is kept at run time by the refinement at the end.
 */
export const aiChatBodySchema = z
  .object({
    /** Left out by clients that don't sell by measure. */
    salesMeasureUnits: z.literal(true).optional(),
    conversationId: z.guid().optional(),
    target: z
      .enum([
        'sales',
        'purchaseReturn',
        'salesExchangeReturn',
        'salesExchangeOut',
        'analytics',
        'screenAgent',
      ])
      .optional(),
    screenAgent: screenAgentRequestPayloadSchema.optional(),
    messages: z.array(messageSchema).min(1, '至少需要一条消息'),
  })
  .superRefine(({ target, screenAgent }, context) => {
    const isForScreen = target === 'screenAgent';
    // Both true or both false is fine. With target "analytics" and a payload this compares false
    // with true, so an issue is added.
    if (isForScreen === (screenAgent !== undefined)) return;
    const message = isForScreen ? 'screenAgent_required' : 'screenAgent_not_allowed';
    // The path places the issue on `screenAgent`, although the mistake may lie in the target.
    context.addIssue({ code: 'custom', path: ['screenAgent'], message });
  });
export type AiChatBody = z.infer<typeof aiChatBodySchema>;

/**
 * The minimum applies to the trimmed text, so " " becomes empty and is refused.
 */
const filledText = (maxLength: number) => trimmedText(maxLength).min(1);
/**
 * Used for answered candidates and for excluded ones alike, so a name from one answer fits the
 * next request's `excludedCandidates`.
 */
const suggestedNameSchema = filledText(PRODUCT_NAME_SUGGESTION_MAX_CODE_LENGTH);
const typedCodeSchema = filledText(PRODUCT_NAME_SUGGESTION_MAX_INPUT_CODE_LENGTH);

/**
 * The two product lists may be left out and then parse to empty lists, so code behind the parser
 * needs no check for undefined. The syllables must be sent, though their list may be empty.
 */
export const suggestProductNamesRequestSchema = z.object({
  productCode: typedCodeSchema,
  pinyinSyllables: z.array(filledText(MAX_SYLLABLE_LENGTH)).max(MAX_SYLLABLES),
  spokenText: filledText(PRODUCT_NAME_SUGGESTION_MAX_SPOKEN_TEXT_LENGTH).optional(),
  existingProducts: z.array(typedCodeSchema).max(PRODUCT_NAME_SUGGESTION_MAX_EXISTING_PRODUCTS).default([]),
  excludedCandidates: z
    .array(suggestedNameSchema)
    .max(PRODUCT_NAME_SUGGESTION_MAX_EXCLUDED_CANDIDATES)
    .default([]),
});
/**
 * Describes the parsed request, in which both product lists are present.
 */
export type SuggestProductNamesRequest = z.infer<typeof suggestProductNamesRequestSchema>;

/**
 * There is no minimum, so an empty list is a valid answer.
 */
export const suggestProductNamesResponseSchema = z.object({
  candidates: z.array(suggestedNameSchema).max(PRODUCT_NAME_SUGGESTION_MAX_CANDIDATES),
});
