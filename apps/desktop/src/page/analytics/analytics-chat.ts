/*
 * Holds the conversation and publishes it through `store`. `load` has to succeed first, because it
 * brings the owner and the conversation id without which nothing is sent. `ask` and `choose` both
 * end in `send`, which keeps the question, requests the answer, keeps that too and then closes the
 * turn. While the request runs, `hear` passes arriving pieces to the same reducer, so the answer
 * can be shown as it grows.
 */
import {
  type AnalyticsCard,
  type AnalyticsChatAction,
  type AnalyticsChatState,
  type AnalyticsRequestHistoryEntry,
  analyticsChatReducer,
  buildAssistantRequestHistoryEntry,
  createInitialAnalyticsChatState,
  restoreAnalyticsMessages,
  upsertClientCard,
} from '@marwinto/shared/analytics';
import type {
  AiStreamEvent,
  AnalyticsEvent,
  AnalyticsMessageInput,
  AnalyticsOwner,
} from '@marwinto/shared/bridge';
import { account } from '../account.ts';
import { formatDesktopFriendlyError } from '../controls/index.ts';
import { Store } from '../state/index.ts';

export interface AnalyticsState {
  readonly chat: AnalyticsChatState;
  readonly question: string;
  readonly error: string;
}

type Turn = NonNullable<AnalyticsMessageInput['turn']>;

/** One option of a card that asks the user to choose. */
export interface DecisionItem {
  readonly id: string;
  readonly label: string;
}

/** The server takes up to a hundred messages, and no longer ones than MAX_ANSWER. */
const MAX_HISTORY = 98;
const MAX_ANSWER = 20_000;

/** The user's conversation about the business. What was said is kept on this computer. */
export class AnalyticsChat {
  readonly store = new Store<AnalyticsState>({
    chat: createInitialAnalyticsChatState(),
    question: '',
    error: '',
  });
  private owner: AnalyticsOwner | undefined;
  /** The number of the answer that is being received. */
  private session = 0;
  private isLoading = false;

  /** True until the conversation is loaded, and while an answer comes. Nothing can be asked then. */
  get isBusy(): boolean {
    const { conversationId, phase } = this.store.get().chat;
    return !conversationId || phase === 'streaming';
  }

  async load(): Promise<void> {
    // The owner is set only by a successful load, so later calls do nothing, while a call after a
    // failure tries again.
    if (this.isLoading || this.owner) return;
    this.isLoading = true;
    this.store.set({ error: '' });
    try {
      const { owner, conversationId, requestHistory, messages } = await account.loadAnalyticsHistory();
      this.owner = owner;
      this.dispatch({
        type: 'HYDRATE_OK',
        conversationId,
        requestHistory,
        messages: restoreAnalyticsMessages(messages),
      });
    } catch (cause) {
      this.store.set({ error: formatDesktopFriendlyError(cause, '读取问答历史失败') });
    } finally {
      this.isLoading = false;
    }
  }

  type(question: string): void {
    this.store.set({ question });
  }

  /** Takes a piece of the answer when it arrives. */
  readonly hear = ({ conversationId, event }: AnalyticsEvent): void => {
    // Pieces of another conversation are dropped.
    if (conversationId !== this.store.get().chat.conversationId) return;
    const sessionId = this.session;
    if (event.type === 'text_delta') this.dispatch({ type: 'STREAM_DELTA', sessionId, delta: event.delta });
    const card = cardOf(event);
    if (card) this.dispatch({ type: 'STREAM_ARTIFACT', sessionId, card });
  };

  async ask(): Promise<void> {
    const text = this.store.get().question.trim();
    // A question that got no answer stays in the field.
    if (await this.send({ type: 'user_text_turn', text }, text)) this.store.set({ question: '' });
  }

  /**
   * The label is what the conversation shows as the user's words, and the ids tell the server
   * which option of which card was meant. A blank label is refused by `send`.
   */
  async choose({ cardId }: AnalyticsCard, { id, label }: DecisionItem): Promise<void> {
    const kind = { cardType: 'decision', replyType: 'decision', decisionMode: 'select' } as const;
    await this.send(
      { type: 'card_reply_turn', cardId, ...kind, selectedId: id, selectedLabel: label },
      label,
    );
  }

  /** Answers whether the question was answered. */
  private async send(turn: Turn, label: string): Promise<boolean> {
    const { owner, isBusy } = this;
    // Read before SUBMIT_TURN is dispatched, so this is the history without the new question,
    // which is added separately below.
    const { conversationId, requestHistory } = this.store.get().chat;
    // A refused turn changes neither the conversation nor the error.
    if (!label.trim() || isBusy || !owner) return false;
    this.session += 1;
    const sessionId = this.session;
    // The streamed answer and the finished message share this id.
    const messageId = crypto.randomUUID();
    this.dispatch({
      type: 'SUBMIT_TURN',
      sessionId,
      messageId,
      requestTurn: turn,
      userMessage: {
        id: crypto.randomUUID(),
        role: 'user',
        text: label,
        requestTurn: turn,
        createdAt: new Date(),
      },
      ...(turn.type === 'card_reply_turn' && { clearBlockingCardId: turn.cardId }),
    });
    this.store.set({ error: '' });
    const keep = (message: Omit<AnalyticsMessageInput, 'conversationId'>): Promise<void> =>
      account.appendAnalyticsMessage({ message: { conversationId, ...message } });
    try {
      // Kept before the request goes out: a question that can't be kept is never asked, and one
      // whose request fails is still on record.
      await keep({ role: 'user', content: label, turn });
      // At most 98 earlier entries and the new question make 99 messages, within the server's
      // hundred.
      const messages = [...requestHistory.slice(-MAX_HISTORY).map(shorten), { role: 'user', turn } as const];
      // The final answer is put together from the events this call returns, not from what `hear`
      // collected, so it doesn't depend on the pieces having been heard.
      const { text, cards } = readAnswer(await account.askAnalytics({ conversationId, owner, messages }));
      await keep({ role: 'assistant', content: text, cards });
      this.dispatch({
        type: 'STREAM_DONE',
        sessionId,
        assistantMessage: { id: messageId, role: 'assistant', text, cards, createdAt: new Date() },
        requestHistoryEntry: buildAssistantRequestHistoryEntry(text, cards),
      });
      return true;
    } catch (cause) {
      // Ends the turn in the reducer under its own session number, before the error is shown.
      this.dispatch({ type: 'ABORT', sessionId, reason: 'user_cancel' });
      this.store.set({ error: formatDesktopFriendlyError(cause, '经营分析请求失败') });
      return false;
    }
  }

  private dispatch(action: AnalyticsChatAction): void {
    this.store.set({ chat: analyticsChatReducer(this.store.get().chat, action) });
  }
}

/** Cuts long answers off, because one that is too long would have all later questions refused. */
function shorten(entry: AnalyticsRequestHistoryEntry): AnalyticsRequestHistoryEntry {
  // An answer of 25,000 characters is sent as its first 20,000. The entry is copied, so the stored
  // history keeps the full text, and the user's turns pass unchanged.
  return entry.role === 'assistant' ? { ...entry, content: entry.content.slice(0, MAX_ANSWER) } : entry;
}

function readAnswer(events: readonly AiStreamEvent[]): {
  readonly text: string;
  readonly cards: readonly AnalyticsCard[];
} {
  let text = '';
  let cards: readonly AnalyticsCard[] = [];
  for (const event of events) {
    // An error event discards whatever text came before it; `send` catches the error and shows it.
    if (event.type === 'error') throw new Error(event.message);
    if (event.type === 'text_delta') text += event.delta;
    const card = cardOf(event);
    if (card) cards = upsertClientCard(cards, card);
  }
  // Cards without text are a valid answer, and so is text without cards. Only an answer with
  // neither counts as failed.
  if (!text && cards.length === 0) throw new Error('未收到分析结果');
  return { text, cards };
}

/**
 * Used for the live pieces and for the final answer alike, so both agree on which events carry a
 * card.
 */
function cardOf(event: AiStreamEvent): AnalyticsCard | undefined {
  return event.type === 'action' && event.action.kind === 'card' ? event.action : undefined;
}
