import { randomUUID } from 'node:crypto';
import type { AiStreamEvent, AnalyticsQuestion } from '@marwinto/shared/bridge';
import { runSessionGuardedRequest } from './guarded-requests.ts';
import type { MediaAiHost } from './hosts.ts';

/** Resolves with all events of the answer. The page has got each of them before, when it arrived. */
export async function askAnalyticsInSession(
  host: MediaAiHost,
  { owner, conversationId, messages }: AnalyticsQuestion,
): Promise<readonly AiStreamEvent[]> {
  const session = host.getAuthContext();
  const isOwner =
    session?.tenantId === owner.tenantId &&
    session.userId === owner.userId &&
    session.shopId === owner.shopId;
  if (!isOwner) throw new Error('经营分析会话已切换');

  return await runSessionGuardedRequest(host, '*', '经营分析仅限超级管理员', '经营分析需要联网', async () => {
    const events = await host.requestJson({
      url: '/api/v2/streams/ai.chat',
      method: 'POST',
      headers: { 'X-Request-Id': randomUUID() },
      data: { conversationId, messages, target: 'analytics' },
    });
    return events as readonly AiStreamEvent[];
  });
}
