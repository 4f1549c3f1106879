import { AiConversationService } from '@marwinto/client-core/reports';
import type { ANALYTICS_OPERATIONS, CatalogScope } from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** Handles the owner's conversations about the business. */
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

/** Refuses everybody but a super admin, whatever other rights the user has. */
function assertSuperAdmin({ permissions }: CatalogScope): void {
  if (!permissions.includes('*')) throw new Error('经营分析仅限超级管理员');
}
