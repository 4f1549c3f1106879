/*
 * Holds the state of one analytics chat as plain data, with a reducer that computes the next state
 * and selectors that read it. A turn starts with SUBMIT_TURN, which opens a stream. Later stream
 * events change that stream only while their session id matches it, and STREAM_DONE or ABORT
 * closes it. Blocking cards can come from the open stream or from stored messages, and the list of
 * dismissed ids hides the stored ones. The reducer copies whatever it changes, so callers must
 * replace their state with the returned one.
 */
import { isBlockingCardAction } from '../screen-agent/cards.ts';
import type { AiChatTurn } from '../server-api/ai-sales-requests.ts';
import type { AnalyticsCard } from './card-payloads.ts';
import {
  type AnalyticsChatMessage,
  type AnalyticsRequestHistoryEntry,
  findPendingBlockingCard,
  toPersistedAnalyticsMessages,
  upsertClientCard,
} from './chat-messages.ts';

/** The answer that is being received. */
export interface AnalyticsChatStream {
  /**
   * Compared with `===`, so the events must carry the id in the same type as the submit did: 7 and
   * '7' do not match.
   */
  readonly sessionId: string | number;
  readonly messageId: string;
  readonly text: string;
  readonly cards: readonly AnalyticsCard[];
  /**
   * An error does not end the stream. It is only noted here, and the phase stays as it was until
   * STREAM_DONE or ABORT arrives.
   */
  readonly errorMessage: string | null;
}

export interface AnalyticsChatState {
  readonly phase: 'hydrating' | 'idle' | 'streaming' | 'failed';
  /** Empty until a conversation is loaded. */
  readonly conversationId: string;
  readonly messages: readonly AnalyticsChatMessage[];
  /**
   * Grows apart from `messages`: the user's turn is added on submit, the answer only if
   * STREAM_DONE brings an entry for it.
   */
  readonly requestHistory: readonly AnalyticsRequestHistoryEntry[];
  readonly stream: AnalyticsChatStream | null;
  readonly error: { readonly kind: 'hydration' | 'access_denied'; readonly message: string } | null;
  /**
   * Survives a new hydration, since HYDRATE_OK does not touch it; CLEAR empties it.
   */
  readonly dismissedBlockingCardIds: readonly string[];
}

type SessionId = AnalyticsChatStream['sessionId'];

/** The events of a turn's stream. They are ignored once that turn is over. */
type StreamAction =
  | { readonly type: 'STREAM_DELTA'; readonly sessionId: SessionId; readonly delta: string }
  | { readonly type: 'STREAM_ARTIFACT'; readonly sessionId: SessionId; readonly card: AnalyticsCard }
  | { readonly type: 'STREAM_ERROR'; readonly sessionId: SessionId; readonly message: string }
  | {
      readonly type: 'STREAM_DONE';
      readonly sessionId: SessionId;
      readonly assistantMessage: AnalyticsChatMessage;
      /**
       * Null or absent leaves the request history as it is, while the assistant's message is still
       * added.
       */
      readonly requestHistoryEntry?: AnalyticsRequestHistoryEntry | null;
    }
  | { readonly type: 'ABORT'; readonly sessionId: SessionId; readonly reason?: string };

interface SubmitAction {
  readonly type: 'SUBMIT_TURN';
  /** Differs from that of every earlier turn. */
  readonly sessionId: SessionId;
  readonly messageId: string;
  readonly requestTurn: AiChatTurn;
  readonly userMessage: AnalyticsChatMessage;
  /** The card that this turn answers. */
  readonly clearBlockingCardId?: string | undefined;
}

export type AnalyticsChatAction =
  | { readonly type: 'HYDRATE_START' }
  | ({ readonly type: 'HYDRATE_OK' } & Pick<
      AnalyticsChatState,
      'conversationId' | 'messages' | 'requestHistory'
    >)
  | { readonly type: 'HYDRATE_FAIL'; readonly message: string }
  | { readonly type: 'ACCESS_DENIED'; readonly message: string }
  | SubmitAction
  | StreamAction
  | { readonly type: 'DISMISS_BLOCKING_CARD'; readonly cardId: string }
  | { readonly type: 'PERSIST_FAIL'; readonly messageId: string }
  | { readonly type: 'CLEAR' };

export function createInitialAnalyticsChatState(): AnalyticsChatState {
  return {
    phase: 'hydrating',
    conversationId: '',
    messages: [],
    requestHistory: [],
    stream: null,
    error: null,
    dismissedBlockingCardIds: [],
  };
}

export function analyticsChatReducer(
  state: AnalyticsChatState,
  action: AnalyticsChatAction,
): AnalyticsChatState {
  switch (action.type) {
    case 'HYDRATE_START':
      return { ...state, phase: 'hydrating', error: null };
    case 'HYDRATE_OK': {
      const { conversationId, messages, requestHistory } = action;
      // Loaded lists replace the current ones instead of being merged. Setting the stream to null
      // also makes later events of a turn that was under way fail the session check.
      return { ...state, phase: 'idle', conversationId, messages, requestHistory, stream: null, error: null };
    }
    case 'HYDRATE_FAIL':
      return { ...state, phase: 'failed', error: { kind: 'hydration', message: action.message } };
    case 'ACCESS_DENIED':
      return { ...state, phase: 'failed', error: { kind: 'access_denied', message: action.message } };
    case 'SUBMIT_TURN':
      return submitTurn(state, action);
    case 'STREAM_DELTA':
    case 'STREAM_ARTIFACT':
    case 'STREAM_ERROR':
    case 'STREAM_DONE':
    case 'ABORT':
      // Without a stream the left side is undefined, which equals no session id, so the event is
      // dropped. Example: turn 1 is aborted and turn 2 submitted; a late delta of turn 1 compares
      // 2 with 1 and returns the same state object.
      return state.stream?.sessionId === action.sessionId ? receive(state, state.stream, action) : state;
    case 'DISMISS_BLOCKING_CARD':
      return dismissCard(state, action.cardId);
    // Finds the message by id and marks it 'pending'. It stays in the conversation, and an id that
    // matches nothing changes no message.
    case 'PERSIST_FAIL':
      return {
        ...state,
        messages: state.messages.map((message) =>
          message.id === action.messageId ? { ...message, syncState: 'pending' } : message,
        ),
      };
    case 'CLEAR':
      // Starts from the initial state but goes straight to 'idle', because after clearing there is
      // no conversation to wait for.
      return { ...createInitialAnalyticsChatState(), phase: 'idle' };
    default:
      return state;
  }
}

/**
 * Adds the user's message and its request turn in one step and puts an empty stream in place of
 * any earlier one. From then on events are matched against the new session id. An answered card
 * counts as dismissed, so it is not offered again.
 */
function submitTurn(state: AnalyticsChatState, action: SubmitAction): AnalyticsChatState {
  const { sessionId, messageId, requestTurn, userMessage, clearBlockingCardId } = action;
  return {
    ...state,
    phase: 'streaming',
    messages: [...state.messages, userMessage],
    requestHistory: [...state.requestHistory, { role: 'user', turn: requestTurn }],
    stream: { sessionId, messageId, text: '', cards: [], errorMessage: null },
    error: null,
    dismissedBlockingCardIds: clearBlockingCardId
      ? [...state.dismissedBlockingCardIds, clearBlockingCardId]
      : state.dismissedBlockingCardIds,
  };
}

/**
 * Expects that the caller has already matched the action to `stream`; it does not check the
 * session again.
 */
function receive(
  state: AnalyticsChatState,
  stream: AnalyticsChatStream,
  action: StreamAction,
): AnalyticsChatState {
  switch (action.type) {
    case 'STREAM_DELTA':
      return { ...state, stream: { ...stream, text: stream.text + action.delta } };
    case 'STREAM_ARTIFACT':
      return { ...state, stream: { ...stream, cards: upsertClientCard(stream.cards, action.card) } };
    case 'STREAM_ERROR':
      return { ...state, stream: { ...stream, errorMessage: action.message } };
    // The final message comes from the action, not from the collected text and cards, which vanish
    // with the stream. Whoever dispatches this must put everything worth keeping into
    // `assistantMessage`.
    case 'STREAM_DONE': {
      const { assistantMessage, requestHistoryEntry } = action;
      return {
        ...state,
        phase: 'idle',
        messages: [...state.messages, assistantMessage],
        requestHistory: requestHistoryEntry
          ? [...state.requestHistory, requestHistoryEntry]
          : state.requestHistory,
        stream: null,
      };
    }
    // Drops the partial answer, while the user's message and request turn stay in the lists. The
    // `reason` is not stored.
    case 'ABORT':
      return { ...state, phase: 'idle', stream: null };
  }
}

/**
 * Works on both sources of cards: a streamed card is removed at once, a stored one stays in its
 * message and is hidden through the id list. Dismissing the same id twice adds it once.
 */
function dismissCard(state: AnalyticsChatState, dismissedId: string): AnalyticsChatState {
  const { stream, dismissedBlockingCardIds } = state;
  return {
    ...state,
    dismissedBlockingCardIds: dismissedBlockingCardIds.includes(dismissedId)
      ? dismissedBlockingCardIds
      : [...dismissedBlockingCardIds, dismissedId],
    stream: stream && { ...stream, cards: stream.cards.filter(({ cardId }) => cardId !== dismissedId) },
  };
}

export function selectStreamingBlockingCard({ stream }: AnalyticsChatState): AnalyticsCard | undefined {
  // If the stream holds several blocking cards, the one furthest back in the list wins.
  return stream?.cards.findLast(isBlockingCardAction);
}

export function selectPendingBlockingCard(state: AnalyticsChatState): AnalyticsCard | undefined {
  const card = findPendingBlockingCard(toPersistedAnalyticsMessages(state.messages));
  // Only the one card found is held against the dismissed ids. If it was dismissed the answer is
  // undefined, with no search for another.
  return card && state.dismissedBlockingCardIds.includes(card.cardId) ? undefined : card;
}

/** The card that the chat waits for. */
export function selectActiveBlockingCard(state: AnalyticsChatState): AnalyticsCard | undefined {
  // A card of the running answer goes before one from the stored messages.
  return selectStreamingBlockingCard(state) ?? selectPendingBlockingCard(state);
}

export function selectIsLoading({ phase }: AnalyticsChatState): boolean {
  return phase === 'streaming';
}
