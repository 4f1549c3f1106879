import { toDate } from '../calendar/business-day.ts';
import type { AiChatTurn } from '../server-api/ai-sales-requests.ts';
import { shouldBlockChatInputForCard } from './card-coercion.ts';
import type { AnalyticsCard } from './card-payloads.ts';

export interface AnalyticsChatMessage {
  readonly id: string;
  readonly role: 'user' | 'assistant';
  readonly text: string;
  readonly createdAt: Date;
  /** The form in which a question was sent. */
  readonly requestTurn?: AiChatTurn | undefined;
  readonly cards?: readonly AnalyticsCard[] | undefined;
  /** 'pending' when the message couldn't be stored. */
  readonly syncState?: 'synced' | 'pending';
}

/** A message as this computer keeps it. */
export interface PersistedAnalyticsMessage {
  readonly id: string;
  readonly role: 'user' | 'assistant';
  readonly content: string;
  readonly createdAt: Date | number | string;
  readonly turn?: AiChatTurn | undefined;
  readonly cards?: readonly AnalyticsCard[] | undefined;
}

/** One turn of the conversation, as it is sent along with the next question. */
export type AnalyticsRequestHistoryEntry =
  | { readonly role: 'user'; readonly turn: AiChatTurn }
  | { readonly role: 'assistant'; readonly content: string };

/** A card that comes again takes the place of the earlier one. */
export function upsertClientCard(cards: readonly AnalyticsCard[], card: AnalyticsCard): AnalyticsCard[] {
  const index = cards.findIndex(({ cardId }) => cardId === card.cardId);
  return index === -1 ? [...cards, card] : cards.with(index, card);
}

export function summarizeCardsForHistory(cards: readonly AnalyticsCard[]): string {
  if (cards.length === 0) return '';
  const titles = cards.map(({ title }) => title.trim()).filter(Boolean);
  return titles.length > 0 ? `[分析卡片] ${titles.join('；')}` : '[已展示分析卡片]';
}

export function resolveAssistantHistoryContent(text: string, cards: readonly AnalyticsCard[] = []): string {
  return text.trim() || summarizeCardsForHistory(cards);
}

/** Null for an answer that said nothing. */
export function buildAssistantRequestHistoryEntry(
  text: string,
  cards?: readonly AnalyticsCard[],
): AnalyticsRequestHistoryEntry | null {
  const content = resolveAssistantHistoryContent(text, cards);
  return content ? { role: 'assistant', content } : null;
}

export function toPersistedAnalyticsMessages(
  messages: readonly AnalyticsChatMessage[],
): PersistedAnalyticsMessage[] {
  return messages.map(({ id, role, text, createdAt, requestTurn, cards }) => ({
    id,
    role,
    content: text,
    createdAt,
    turn: requestTurn,
    cards,
  }));
}

export function restoreAnalyticsMessages(
  messages: readonly PersistedAnalyticsMessage[],
): AnalyticsChatMessage[] {
  return messages.map(({ id, role, content, createdAt, turn, cards }) => ({
    id,
    role,
    text: content,
    createdAt: toDate(createdAt) ?? new Date(0),
    requestTurn: turn,
    cards,
    syncState: 'synced',
  }));
}

/** The card of the last answer that still waits for the user. */
export function findPendingBlockingCard(
  messages: readonly PersistedAnalyticsMessage[],
): AnalyticsCard | undefined {
  const last = messages.at(-1);
  return last?.role === 'assistant' ? last.cards?.findLast(shouldBlockChatInputForCard) : undefined;
}
