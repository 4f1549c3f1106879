export type CardInteractionMode = 'blocking' | 'non_blocking';

/** A card in the assistant's answer. */
export interface AiCardAction {
  readonly kind: 'card';
  readonly cardType: string;
  readonly cardId: string;
  readonly title: string;
  readonly interactionMode: CardInteractionMode;
  readonly payload: unknown;
}

export function isDecisionCardAction(action: { readonly cardType?: unknown }): boolean {
  return action.cardType === 'decision';
}

/** Whether the card keeps the chat waiting for an answer. */
export function isBlockingCardAction(action: { readonly interactionMode?: unknown }): boolean {
  return action.interactionMode === 'blocking';
}
