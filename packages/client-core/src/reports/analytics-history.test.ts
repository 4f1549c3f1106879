import { setTimeout as sleep } from 'node:timers/promises';
import type { AnalyticsCard } from '@marwinto/shared/analytics';
import { beforeEach, expect, it, vi } from 'vitest';
import { AiConversation, AiMessage } from '../database/index.ts';
import { SELLER, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { AiConversationService } from './analytics-history.ts';

const owner = { tenantId: TENANT, userId: SELLER };
const stranger = { tenantId: TENANT, userId: 'somebody' };
const card = (title: string): AnalyticsCard => ({
  kind: 'card',
  cardType: 'metrics',
  cardId: title,
  title,
  interactionMode: 'non_blocking',
  payload: { metrics: [] },
});

let database: ReturnType<typeof openTestDatabase>;
let service: AiConversationService;
let conversationId: string;

beforeEach(async () => {
  database = openTestDatabase();
  service = new AiConversationService(database);
  ({ conversationId } = await service.loadOrCreateActiveConversation(owner));
});

const ask = (content: string, id = conversationId) =>
  service.appendMessage({ conversationId: id, role: 'user', content });
const answer = (content: string, ...cards: readonly AnalyticsCard[]) =>
  service.appendMessage({ conversationId, role: 'assistant', content, cards });

it('keeps a conversation in its order, and hands it on with the next question', async () => {
  expect(await service.loadOrCreateActiveConversation(owner)).toEqual({
    conversationId,
    messages: [],
    requestHistory: [],
  });
  await ask(' ');
  await ask(` ${'哪几款卖得最好？'.repeat(6)} `);
  vi.useFakeTimers({ now: Date.now() - 3_600_000 });
  await answer('外套', card('销售'));
  await answer('', card('A'), card('B'));
  await answer('');
  vi.useRealTimers();

  const { messages, requestHistory } = await service.loadOrCreateActiveConversation(owner);
  expect(messages.map(({ content }) => content.trim().slice(0, 2))).toEqual(['', '哪几', '外套', '', '']);
  expect(messages[2]?.cards).toEqual([card('销售')]);
  expect(messages[4]).not.toHaveProperty('cards');
  expect(requestHistory.slice(2)).toEqual([
    { role: 'assistant', content: '外套' },
    { role: 'assistant', content: '[分析卡片] A；B' },
  ]);
  const [{ title, _status } = {}] = database.collection(AiConversation).query().rows();
  expect([title, _status]).toEqual(['哪几款卖得最好？'.repeat(5), 'synced']);
});

it('goes on with the conversation that was used last', async () => {
  const { id: later } = await service.createConversation(owner);
  // Within one millisecond, two questions would have no order.
  await sleep(2);
  await ask('旧的');
  expect(await service.loadOrCreateActiveConversation(owner)).toMatchObject({ conversationId });
  await sleep(2);
  await ask('新的', later);
  expect(await service.loadOrCreateActiveConversation(owner)).toMatchObject({ conversationId: later });
});

it('is nobody else’s', async () => {
  const message = { conversationId, role: 'user', content: '毛利' } as const;
  await expect(service.appendMessage({ ...message, owner: stranger })).rejects.toThrow('经营分析会话已切换');
  expect(database.collection(AiMessage).query().count()).toBe(0);

  const { conversationId: other } = await service.loadOrCreateActiveConversation(stranger);
  await ask('别人的', other);
  await ask('自己的');
  const cleared = await service.clearConversation(owner);
  expect(await service.loadOrCreateActiveConversation(owner)).toMatchObject({ ...cleared, messages: [] });
  expect((await service.loadOrCreateActiveConversation(stranger)).messages).toHaveLength(1);
  expect(database.collection(AiMessage).query().count()).toBe(1);
});
