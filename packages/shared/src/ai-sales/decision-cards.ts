/*
 * Carries a sale between the resolver, its question cards and the sales screen. A resolver result
 * is either a card, which is stripped of inner fields for the client, or a navigation with
 * prefilled values. When the user answers a card, the answer is written into a copy of the tool
 * input for the next run. Inputs are not mutated, and an answer that does not apply gives back the
 * same object.
 */
import { isFiniteNumber } from '../money/decimal.ts';
import type { AiCardAction, CardInteractionMode } from '../screen-agent/cards.ts';
import type { CardReplyTurn } from '../server-api/ai-sales-requests.ts';
import {
  cloneSalesResolveToolInput,
  type SalesResolveReply,
  type SalesResolveSettlement,
  type SalesResolveToolInput,
} from './tool-input.ts';

type Fields = Readonly<Record<string, unknown>>;

export const SALES_CUSTOMER_DECISION_CARD_ID = 'resolver_sales_customer';
export const SALES_PRODUCT_LINES_DECISION_CARD_ID = 'resolver_sales_productLines';
/**
 * These two ids share the selectedOptionId field with real product ids, so code that reads that
 * field must test for them before treating it as a product.
 */
export const AI_DECISION_NO_MATCH_OPTION_ID = '__ai_none_match__';
export const AI_DECISION_CREATE_NEW_OPTION_ID = '__ai_create_new__';

export interface AiNavigateAction {
  readonly kind: 'navigate';
  readonly screen: string;
  readonly params?: Fields;
}

/** A product that exists, or the code of one that the sales screen drafts. */
export interface AiPrefillItem {
  readonly productBusinessId?: string;
  readonly pendingProductCode?: string;
  readonly quantity: number;
  readonly unit?: string;
  readonly priceUnit?: string;
  readonly colorName?: string;
  readonly sizeName?: string;
  readonly unitPrice?: number;
}

export interface SalesHandoffParams {
  readonly initialItems?: readonly AiPrefillItem[];
  readonly initialPaymentMethod?: NonNullable<SalesResolveSettlement['paymentMethod']>;
  readonly initialRemark?: string;
  readonly initialDiscount?: number;
  readonly initialPaidAmount?: number;
  readonly initialCustomerId?: string;
  readonly initialCustomerName?: string;
  readonly initialCustomerPhone?: string;
}

/** A card as the resolver builds it. Fields whose name begins with "_" stay inside. */
export interface WorkflowCardOutput extends Fields {
  readonly action: 'card';
  readonly cardType: string;
  readonly cardId: string;
  readonly title: string;
  readonly interactionMode?: CardInteractionMode;
}

export type SalesResolvePipelineResult =
  | { readonly kind: 'card'; readonly output: WorkflowCardOutput }
  | { readonly kind: 'navigate'; readonly params: SalesHandoffParams };

/**
 * A missing settlement gives an empty object. Numbers are tested for being finite and not for
 * truth, so a discount or a paid amount of 0 survives; a remark is tested trimmed but handed over
 * untrimmed.
 */
export function mapSalesResolveSettlementToInitialParams(
  settlement?: SalesResolveSettlement | null,
): SalesHandoffParams {
  const { paymentMethod, remark, discount, paidAmount } = settlement ?? {};
  return {
    ...(paymentMethod && { initialPaymentMethod: paymentMethod }),
    ...(remark?.trim() && { initialRemark: remark }),
    ...(isFiniteNumber(discount) && { initialDiscount: discount }),
    ...(isFiniteNumber(paidAmount) && { initialPaidAmount: paidAmount }),
  };
}

/**
 * For a new product the code is read back from the option's label: "新建 A12" gives "A12". A missing
 * label gives an empty code, which this method returns as it is; the list version below filters it
 * out.
 */
export function mapDecisionResolveReplyToSalesInitialItem(reply: SalesResolveReply): AiPrefillItem {
  const { selectedOptionId, selectedLabel, quantity, unit, priceUnit, unitPrice, color, size } = reply;
  const product =
    selectedOptionId === AI_DECISION_CREATE_NEW_OPTION_ID
      ? { pendingProductCode: (selectedLabel ?? '').replace(/^新建\s*/, '').trim() }
      : { productBusinessId: selectedOptionId };
  return {
    ...product,
    quantity,
    ...(unit && { unit }),
    ...(priceUnit && { priceUnit }),
    ...(color && { colorName: color }),
    ...(size && { sizeName: size }),
    ...(isFiniteNumber(unitPrice) && { unitPrice }),
  };
}

export function mapDecisionResolveRepliesToSalesInitialItems(
  replies: readonly SalesResolveReply[],
): AiPrefillItem[] {
  // The replies that matched nothing must go before the mapping, which would otherwise take their
  // option id for a product id. The last filter drops items left with neither an id nor a code.
  return replies
    .filter(({ selectedOptionId }) => selectedOptionId !== AI_DECISION_NO_MATCH_OPTION_ID)
    .map(mapDecisionResolveReplyToSalesInitialItem)
    .filter(({ productBusinessId, pendingProductCode }) => productBusinessId || pendingProductCode);
}

/** Null when the card lacks what every card has. */
export function workflowCardOutputToClientAction(output: Fields): AiCardAction | null {
  // Whatever is not named here falls into the payload, so a new field on a card reaches the client
  // unless its name starts with "_".
  const { action, cardType, cardId, title, interactionMode, ...fields } = output;
  if (action !== 'card') return null;
  if (typeof cardType !== 'string' || typeof cardId !== 'string' || typeof title !== 'string') return null;
  // Any mode other than "non_blocking", including a missing one, becomes "blocking".
  return {
    kind: 'card',
    cardType,
    cardId,
    title,
    interactionMode: interactionMode === 'non_blocking' ? interactionMode : 'blocking',
    payload: Object.fromEntries(Object.entries(fields).filter(([name]) => !name.startsWith('_'))),
  };
}

export function buildSalesNavigateAction(params: SalesHandoffParams, screen = 'Sales'): AiNavigateAction {
  return { kind: 'navigate', screen, params: { ...params } };
}

/**
 * The screen matters only for a navigation; left undefined it falls back to "Sales". Null can come
 * only from a malformed card.
 */
export function salesResolvePipelineResultToClientAction(
  result: SalesResolvePipelineResult,
  screen?: string,
): AiCardAction | AiNavigateAction | null {
  return result.kind === 'card'
    ? workflowCardOutputToClientAction(result.output)
    : buildSalesNavigateAction(result.params, screen);
}

export function applyCustomerSelectionToSalesToolInput(
  input: SalesResolveToolInput,
  { intent, selectedId, selectedLabel }: CardReplyTurn,
): SalesResolveToolInput {
  // A refusal is tested first and wins even if an id came along. The buyer key is removed
  // entirely, so the next run starts without the customer that was refused.
  if (intent === 'no_match') {
    const { buyer: _refused, ...rest } = cloneSalesResolveToolInput(input);
    return rest;
  }
  if (!selectedId) return input;
  // The buyer is replaced and not merged, which drops its keyword.
  return { ...cloneSalesResolveToolInput(input), buyer: { selectedId, selectedLabel } };
}

export function applyProductResolutionToSalesToolInput(
  input: SalesResolveToolInput,
  resolvedItems: readonly SalesResolveReply[],
): SalesResolveToolInput {
  // The new replies take the place of earlier ones, so the card must answer for every line that
  // still needs an answer. Each item is copied to keep the input independent of the reply.
  const resolutionReplies = resolvedItems.map((item) => ({ ...item }));
  return { ...cloneSalesResolveToolInput(input), resolutionReplies };
}

export function isSalesResolverDecisionCard(cardId: string): boolean {
  return cardId === SALES_CUSTOMER_DECISION_CARD_ID || cardId === SALES_PRODUCT_LINES_DECISION_CARD_ID;
}

/** Puts the user's answer into the input of the resolver's next run. */
export function applySalesDecisionReplyToToolInput(
  input: SalesResolveToolInput,
  reply: CardReplyTurn,
): SalesResolveToolInput {
  // The card id only tells whether the answer belongs to this resolver. Which part of the input
  // changes depends on the decision mode alone, not on which of the two cards was answered.
  if (!isSalesResolverDecisionCard(reply.cardId)) return input;
  if (reply.decisionMode === 'select') return applyCustomerSelectionToSalesToolInput(input, reply);
  if (reply.decisionMode !== 'resolve' || !reply.resolvedItems) return input;
  return applyProductResolutionToSalesToolInput(input, reply.resolvedItems);
}
