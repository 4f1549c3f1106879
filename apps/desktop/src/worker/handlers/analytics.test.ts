import { MANAGER, StockRoom } from '@marwinto/client-core/inventory/testing';
import { ALL_PERMISSIONS } from '@marwinto/shared/access';
import { expect, it } from 'vitest';
import { createAnalyticsHandlers } from './analytics.ts';
import type { HandlerDeps } from './family.ts';

it('keeps the questions of owners alone, and tells whose they are', async () => {
  const { database } = await StockRoom.open();
  const handlers = createAnalyticsHandlers({ database } as HandlerDeps);
  const owner = { ...MANAGER, permissions: ['*'] };
  const { conversationId, owner: asked } = await handlers.loadAnalyticsHistory(owner);
  expect(asked).toEqual({ tenantId: owner.tenantId, userId: owner.userId, shopId: owner.shopId });
  const message = { conversationId, role: 'user', content: '毛利' } as const;
  await handlers.appendAnalyticsMessage(owner, { message });
  expect((await handlers.loadAnalyticsHistory(owner)).messages).toMatchObject([{ content: '毛利' }]);

  const manager = { ...owner, permissions: ALL_PERMISSIONS };
  await expect(handlers.loadAnalyticsHistory(manager)).rejects.toThrow('经营分析仅限超级管理员');
  await expect(handlers.appendAnalyticsMessage(manager, { message })).rejects.toThrow(
    '经营分析仅限超级管理员',
  );
  const other = { ...owner, userId: 'somebody' };
  await expect(handlers.appendAnalyticsMessage(other, { message })).rejects.toThrow('经营分析会话已切换');
});
