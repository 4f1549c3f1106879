import { AiConversationService } from '@marwinto/client-core/reports';
import type { ANALYTICS_OPERATIONS, CatalogScope } from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** What the owner has asked about the business. */
export function createAnalyticsHandlers({ database }: HandlerDeps) {
  const conversations = new AiConversationService(database);
  return {
    async loadAnalyticsHistory(scope) {
      assertSuperAdmin(scope);
      const { tenantId, userId, shopId } = scope;
      const history = await conversations.loadOrCreateActiveConversation({ tenantId, userId });
      return { ...history, owner: { tenantId, userId, shopId } };
    },
    async appendAnalyticsMessage(scope, { message }) {
      assertSuperAdmin(scope);
      await conversations.appendMessage({ ...message, owner: scope });
    },
  } satisfies FamilyHandlers<typeof ANALYTICS_OPERATIONS>;
}

/** Other rights than all of them don't add up to this one. */
function assertSuperAdmin({ permissions }: CatalogScope): void {
  if (!permissions.includes('*')) throw new Error('经营分析仅限超级管理员');
}
