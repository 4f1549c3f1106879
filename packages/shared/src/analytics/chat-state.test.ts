import { describe, expect, it } from 'vitest';
import {
  type AnalyticsCard,
  type AnalyticsChatAction,
  type AnalyticsChatMessage,
  analyticsChatReducer,
  buildAssistantRequestHistoryEntry,
  createInitialAnalyticsChatState,
  restoreAnalyticsMessages,
  selectActiveBlockingCard,
  selectIsLoading,
  toPersistedAnalyticsMessages,
} from './index.ts';

const turn = { type: 'user_text_turn', text: '本月卖了多少' } as const;

const question = (id: string): AnalyticsChatMessage => ({
  id,
  role: 'user',
  text: turn.text,
  createdAt: new Date(1),
  requestTurn: turn,
});
const answer = (id: string, cards: readonly AnalyticsCard[] = []): AnalyticsChatMessage => ({
  id,
  role: 'assistant',
  text: '',
  createdAt: new Date(2),
  cards,
});
const decision = (cardId: string, payload: object = { mode: 'confirm', summary: '好' }): AnalyticsCard => ({
  kind: 'card',
  cardType: 'decision',
  cardId,
  title: cardId,
  interactionMode: 'blocking',
  payload,
});

const submit = (sessionId: number, clearBlockingCardId?: string): AnalyticsChatAction => ({
  type: 'SUBMIT_TURN',
  sessionId,
  messageId: `a${sessionId}`,
  requestTurn: turn,
  userMessage: question(`q${sessionId}`),
  clearBlockingCardId,
});
const artifact = (card: AnalyticsCard, sessionId = 1): AnalyticsChatAction => ({
  type: 'STREAM_ARTIFACT',
  sessionId,
  card,
});
const done = (cards: readonly AnalyticsCard[], sessionId = 1): AnalyticsChatAction => ({
  type: 'STREAM_DONE',
  sessionId,
  assistantMessage: answer(`a${sessionId}`, cards),
  requestHistoryEntry: buildAssistantRequestHistoryEntry('', cards),
});

const loaded: AnalyticsChatAction = {
  type: 'HYDRATE_OK',
  conversationId: 'c1',
  messages: [],
  requestHistory: [],
};
const after = (...actions: readonly AnalyticsChatAction[]) =>
  [loaded, ...actions].reduce(analyticsChatReducer, createInitialAnalyticsChatState());

describe('a turn', () => {
  it('collects the answer and then puts the message in its place', () => {
    const asked = after(
      submit(1),
      { type: 'STREAM_DELTA', sessionId: 1, delta: '共' },
      artifact(decision('x')),
    );
    expect(selectIsLoading(asked)).toBe(true);
    expect(asked.stream).toMatchObject({ messageId: 'a1', text: '共', cards: [{ cardId: 'x' }] });

    const answered = analyticsChatReducer(asked, done([decision('x')]));
    expect(answered).toMatchObject({ phase: 'idle', stream: null, conversationId: 'c1' });
    expect(answered.messages.map(({ id }) => id)).toEqual(['q1', 'a1']);
    expect(answered.requestHistory).toEqual([
      { role: 'user', turn },
      { role: 'assistant', content: '[分析卡片] x' },
    ]);
  });

  it('that was given up keeps its question', () => {
    const { messages, requestHistory, stream } = after(submit(1), { type: 'ABORT', sessionId: 1 });
    expect([messages.length, requestHistory.length, stream]).toEqual([1, 1, null]);
  });

  it.each<[string, AnalyticsChatAction[]]>([
    ['after a newer one began', [submit(1), submit(2)]],
    ['after the history was loaded again', [submit(1), loaded]],
  ])('changes nothing %s', (_when, actions) => {
    const state = after(...actions);
    const late: AnalyticsChatAction[] = [
      { type: 'STREAM_DELTA', sessionId: 1, delta: '…' },
      artifact(decision('x')),
      { type: 'STREAM_ERROR', sessionId: 1, message: '断了' },
      done([]),
      { type: 'ABORT', sessionId: 1 },
    ];
    for (const action of late) expect(analyticsChatReducer(state, action)).toBe(state);
  });
});

describe('the card that the chat waits for', () => {
  const invalid = decision('x', {});
  const dismiss = (cardId: string): AnalyticsChatAction => ({ type: 'DISMISS_BLOCKING_CARD', cardId });
  const table: AnalyticsCard = { ...invalid, cardType: 'list' };

  it.each<[string, AnalyticsChatAction[], string | undefined]>([
    ['the last of the answer', [done([decision('x'), decision('y')])], 'y'],
    ['none when that one was dismissed', [done([decision('x'), decision('y')]), dismiss('y')], undefined],
    ['none after the next question', [done([decision('x')]), submit(2, 'x')], undefined],
    ['one that streams, even if it is broken', [artifact(invalid)], 'x'],
    ['no broken one once the answer is there', [artifact(invalid), done([invalid])], undefined],
    ['a blocking table, whatever it holds', [done([table])], 'x'],
    ['none that was dismissed while it streamed', [artifact(decision('x')), dismiss('x')], undefined],
    [
      'one that came again, until its answer is there',
      [artifact(decision('x')), dismiss('x'), artifact(decision('x'))],
      'x',
    ],
  ])('is %s', (_which, actions, cardId) => {
    expect(selectActiveBlockingCard(after(submit(1), ...actions))?.cardId).toBe(cardId);
  });
});

it('replaces a card that comes again in its place', () => {
  const state = after(
    submit(1),
    artifact(decision('x')),
    artifact(decision('y')),
    artifact({ ...decision('x'), title: '新' }),
  );
  expect(state.stream?.cards.map(({ title }) => title)).toEqual(['新', 'y']);
});

it('marks what could not be stored, and starts afresh', () => {
  const state = after(submit(1), submit(2), { type: 'PERSIST_FAIL', messageId: 'q2' });
  expect(state.messages.map(({ syncState }) => syncState)).toEqual([undefined, 'pending']);
  expect(analyticsChatReducer(state, { type: 'CLEAR' })).toEqual({
    ...createInitialAnalyticsChatState(),
    phase: 'idle',
  });
});

it.each([
  [' 好 ', ['x'], '好'],
  ['', ['畅销款 TOP10', ' ', '近30天销售趋势'], '[分析卡片] 畅销款 TOP10；近30天销售趋势'],
  ['', [' '], '[已展示分析卡片]'],
  [' ', [], undefined],
])('the answer %j with the cards %j goes along as %j', (text, titles, content) => {
  const cards = titles.map((title) => ({ ...decision('x'), title }));
  expect(buildAssistantRequestHistoryEntry(text, cards)).toEqual(
    content ? { role: 'assistant', content } : null,
  );
});

it('restores what was stored', () => {
  const stored = { id: 'q', role: 'user', content: '问', createdAt: 1_700_000_000_000, turn } as const;
  const [message] = restoreAnalyticsMessages([stored]);
  expect(message).toMatchObject({ text: '问', requestTurn: turn, syncState: 'synced' });
  expect(toPersistedAnalyticsMessages(message ? [message] : [])).toEqual([
    { ...stored, createdAt: new Date(stored.createdAt) },
  ]);
});
