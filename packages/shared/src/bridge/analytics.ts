import type { AiNavigateAction, SalesResolveToolInput } from '../ai-sales/index.ts';
import type {
  AnalyticsCard,
  AnalyticsRequestHistoryEntry,
  PersistedAnalyticsMessage,
} from '../analytics/index.ts';
import type { AiCardAction, ScreenAgentAction } from '../screen-agent/index.ts';
import type { AiChatTurn } from '../server-api/ai-sales-requests.ts';

export type AiClientAction = AiNavigateAction | AiCardAction | ScreenAgentAction;

/** A piece of the assistant's answer. */
export type AiStreamEvent =
  | { readonly type: 'text_delta'; readonly delta: string }
  | { readonly type: 'action'; readonly action: AiClientAction }
  | { readonly type: 'error'; readonly message: string }
  | { readonly type: 'done' }
  | { readonly type: 'sales_resolve_input'; readonly input: SalesResolveToolInput };

export interface AnalyticsEvent {
  readonly conversationId: string;
  readonly event: AiStreamEvent;
}

/** The user and the shop to which a conversation belongs. */
export interface AnalyticsOwner {
  readonly tenantId: string;
  readonly userId: string;
  readonly shopId: string;
}

/** The conversation that this computer keeps of the user. */
export interface AnalyticsHistory {
  readonly conversationId: string;
  /** The oldest first. */
  readonly messages: readonly PersistedAnalyticsMessage[];
  /** The same messages in the form in which the next question sends them along. */
  readonly requestHistory: readonly AnalyticsRequestHistoryEntry[];
  readonly owner: AnalyticsOwner;
}

export interface AnalyticsMessageInput {
  readonly conversationId: string;
  readonly role: 'user' | 'assistant';
  readonly content: string;
  /** The form in which a question was sent. */
  readonly turn?: AiChatTurn;
  readonly cards?: readonly AnalyticsCard[];
}

export interface AnalyticsQuestion {
  readonly conversationId: string;
  /** The owner that came with the conversation, unchanged. */
  readonly owner: AnalyticsOwner;
  /** The latest at the end. */
  readonly messages: readonly AnalyticsRequestHistoryEntry[];
}
