import type { AiNavigateAction, SalesResolveToolInput } from '../ai-sales/index.ts';
import type { AiCardAction, ScreenAgentAction } from '../screen-agent/index.ts';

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
