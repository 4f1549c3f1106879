import {
  type AnalyticsCard,
  type AnalyticsChatMessage,
  type AnalyticsChatState,
  isDecisionCardAction,
  selectActiveBlockingCard,
} from '@marwinto/shared/analytics';
import { memo, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { onAccountEvent } from '../account.ts';
import {
  Button,
  EmptyState,
  Gauge,
  Key,
  Messages,
  Notice,
  Settle,
  Toolbar,
  Total,
} from '../controls/index.ts';
import { isComposing } from '../keys/index.ts';
import { useOnce, useStore } from '../state/index.ts';
import { AnalyticsChat, type DecisionItem } from './analytics-chat.ts';
import { CardValues } from './card-values.tsx';
import styles from './talk.module.css';

const MAX_QUESTION = 2000;
/** The list follows a new answer only when it is scrolled this near to its end. Further up the user is reading. */
const NEAR = 80;

export interface AnalyticsQuestionsProps {
  readonly initiallyOpen?: boolean;
}

/** Questions about the business, and their answers as they are being written. */
export function AnalyticsQuestions({ initiallyOpen = false }: AnalyticsQuestionsProps) {
  const chat = useOnce(() => new AnalyticsChat());
  const [isOpened, setIsOpened] = useState(initiallyOpen);
  const { question, error, chat: state } = useStore(chat.store);
  const field = useRef<HTMLInputElement>(null);
  const { isBusy } = chat;

  useEffect(() => onAccountEvent('analytics-event', chat.hear), [chat]);
  useEffect(() => {
    if (isOpened) void chat.load();
  }, [chat, isOpened]);
  // Focuses the field again after an answer, unless the user has begun to type elsewhere.
  useEffect(() => {
    if (!isBusy && !document.activeElement?.matches('input:enabled, textarea, select'))
      field.current?.focus();
  }, [isBusy]);

  return (
    <details
      className={styles.talk}
      open={initiallyOpen}
      onToggle={(event) => {
        if (event.currentTarget.open) setIsOpened(true);
      }}
    >
      <summary>AI 经营问答</summary>
      <Talk chat={chat} />
      <Messages>
        {error && (
          <Notice tone="error">
            {state.conversationId ? (
              error
            ) : (
              <>
                <p>{error}</p>
                <Button size="sm" onClick={() => void chat.load()}>
                  重试
                </Button>
              </>
            )}
          </Notice>
        )}
      </Messages>
      <Settle
        label="提问"
        rows={1}
        total={
          <Total
            size="s"
            action={isBusy ? '分析中…' : '提问'}
            isWaiting={!question.trim()}
            disabled={isBusy || !question.trim()}
            onClick={() => void chat.ask()}
          />
        }
      >
        <Gauge label="经营问题" span="full">
          <input
            ref={field}
            data-autofocus
            data-kind="text"
            maxLength={MAX_QUESTION}
            autoComplete="off"
            placeholder={placeholderOf(state)}
            disabled={isBusy}
            value={isBusy ? '' : question}
            onChange={(event) => chat.type(event.target.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || isComposing(event)) return;
              // A question changes nothing in the shop, so it needs no second key.
              event.preventDefault();
              void chat.ask();
            }}
          />
        </Gauge>
      </Settle>
    </details>
  );
}

function placeholderOf({ phase, messages }: AnalyticsChatState): string | undefined {
  if (phase === 'streaming') return '答完就可以接着问';
  return phase === 'idle' && messages.length === 0 ? '比如：这个月哪几款卖得最好？' : undefined;
}

function Talk({ chat }: { readonly chat: AnalyticsChat }) {
  const state = useStore(chat.store, (all) => all.chat);
  const { stream } = state;
  const messages = state.messages.filter((_, index) => !isUnanswered(state, index));
  const list = useRef<HTMLOListElement>(null);
  const isFollowed = useRef(true);
  const answerId = stream?.messageId;
  const active = chat.isBusy ? undefined : selectActiveBlockingCard(beforeFailures(state));

  // A new question scrolls to its answer, wherever the user was reading before.
  useLayoutEffect(() => {
    if (answerId) isFollowed.current = true;
  }, [answerId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what was added moves the list.
  useLayoutEffect(() => {
    if (list.current && isFollowed.current) list.current.scrollTop = placeOfLast(list.current);
  }, [state.messages, stream]);

  if (state.phase === 'idle' && messages.length === 0) {
    return (
      <div className={styles.talkBegin}>
        <EmptyState
          title="问问生意怎么样"
          description={
            <>
              在下方写下问题后按 <Key>Enter</Key>
            </>
          }
          size="l"
          ridges
        />
      </div>
    );
  }
  return (
    <ol
      ref={list}
      className={styles.talkList}
      aria-live="polite"
      onScroll={({ currentTarget }) => {
        isFollowed.current = Math.abs(currentTarget.scrollTop - placeOfLast(currentTarget)) < NEAR;
      }}
    >
      {messages.map((message) => (
        <Message
          key={message.id}
          message={message}
          chat={chat}
          active={message.cards?.find((card) => card === active)}
        />
      ))}
      {stream && (
        <Message
          key={stream.messageId}
          chat={chat}
          isLive
          message={{
            id: stream.messageId,
            role: 'assistant',
            text: stream.text,
            cards: stream.cards,
            createdAt: new Date(0),
          }}
        />
      )}
    </ol>
  );
}

/** Scrolls to the end, but no further than the question, which a long answer would push out of sight. */
function placeOfLast(list: HTMLElement): number {
  const question = [...list.querySelectorAll<HTMLElement>('[data-role="user"]')].at(-1);
  const end = list.scrollHeight - list.clientHeight;
  return question ? Math.min(end, question.offsetTop - list.offsetTop) : end;
}

/** Whether a question got no answer. It can be asked again, and would stand here once for each try. */
function isUnanswered({ messages, stream }: AnalyticsChatState, index: number): boolean {
  const isAnswered = messages[index + 1]?.role === 'assistant';
  const isAsked = stream !== null && index === messages.length - 1;
  return messages[index]?.role === 'user' && !isAnswered && !isAsked;
}

/** The conversation up to its last answer: a card whose reply failed waits for one again. */
function beforeFailures(state: AnalyticsChatState): AnalyticsChatState {
  const end = state.messages.findLastIndex(({ role }) => role === 'assistant') + 1;
  const failed = state.messages.slice(end).map(({ requestTurn }) => requestTurn);
  const replied = failed.flatMap((turn) => (turn?.type === 'card_reply_turn' ? turn.cardId : []));
  return {
    ...state,
    messages: state.messages.slice(0, end),
    dismissedBlockingCardIds: state.dismissedBlockingCardIds.filter((id) => !replied.includes(id)),
  };
}

interface MessageProps {
  readonly chat: AnalyticsChat;
  readonly message: AnalyticsChatMessage;
  /** The card of this message that waits for the user. */
  readonly active?: AnalyticsCard | undefined;
  /** True while the message is still being written. */
  readonly isLive?: boolean;
}

/** A long conversation isn't drawn again with every word of an answer. */
const Message = memo(function Message({ chat, message, active, isLive }: MessageProps) {
  const isQuestion = message.role === 'user';
  return (
    <li data-role={isQuestion ? 'user' : undefined} aria-busy={isLive || undefined}>
      <p>
        <b>{isQuestion ? '提问' : '分析'}</b> {message.text}
      </p>
      {message.cards?.map((card) => (
        <section key={card.cardId} className={styles.card}>
          <h3>{card.title}</h3>
          <Card chat={chat} card={card} isActive={card === active} />
        </section>
      ))}
    </li>
  );
});

function Card({
  chat,
  card,
  isActive,
}: Pick<MessageProps, 'chat'> & { readonly card: AnalyticsCard; readonly isActive: boolean }) {
  const options = optionsOf(card);
  if (!options) return <CardValues value={card.payload} />;
  return (
    <Toolbar wrap>
      {options.map((option) => (
        <Button key={option.id} size="sm" disabled={!isActive} onClick={() => void chat.choose(card, option)}>
          {option.label}
        </Button>
      ))}
    </Toolbar>
  );
}

/** The options of a card, if it asks the user to choose. */
function optionsOf(card: AnalyticsCard): readonly DecisionItem[] | undefined {
  const { mode, items } = Object(card.payload) as { readonly mode?: unknown; readonly items?: unknown };
  const isChoice = isDecisionCardAction(card) && mode === 'select' && Array.isArray(items);
  return isChoice ? items : undefined;
}
