import { randomUUID } from 'node:crypto';
import type { AiStreamEvent } from '@marwinto/client-core/server';
import { z } from 'zod';
import { runSessionGuardedRequest } from './guarded-requests.ts';
import type { AuthContext, MediaAiHost } from './hosts.ts';

const turnSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('user_text_turn'), text: z.string().min(1).max(2_000) }),
  z.object({
    type: z.literal('card_reply_turn'),
    cardId: z.string(),
    cardType: z.literal('decision'),
    replyType: z.literal('decision'),
    decisionMode: z.literal('select'),
    selectedId: z.string(),
    selectedLabel: z.string(),
  }),
]);

const questionSchema = z.object({
  conversationId: z.guid(),
  messages: z
    .array(
      z.object({
        role: z.enum(['user', 'assistant']),
        content: z.string().min(1).max(20_000).optional(),
        turn: turnSchema.optional(),
      }),
    )
    .min(1)
    .max(100),
});

export interface AnalyticsQuestion extends z.input<typeof questionSchema> {
  /** Who and where the user was when the conversation was read. */
  readonly owner: Omit<AuthContext, 'token'>;
}

/** Gives all events of the answer. The page gets each of them before, as it arrives. */
export async function askAnalyticsInSession(
  host: MediaAiHost,
  { owner, ...question }: AnalyticsQuestion,
): Promise<readonly AiStreamEvent[]> {
  const session = host.getAuthContext();
  const isOwner =
    session?.tenantId === owner.tenantId &&
    session.userId === owner.userId &&
    session.shopId === owner.shopId;
  if (!isOwner) throw new Error('经营分析会话已切换');

  const body = questionSchema.parse(question);
  return await runSessionGuardedRequest(host, '*', '经营分析仅限超级管理员', '经营分析需要联网', async () => {
    const events = await host.requestJson({
      url: '/api/v2/streams/ai.chat',
      method: 'POST',
      headers: { 'X-Request-Id': randomUUID() },
      data: { ...body, target: 'analytics' },
    });
    return events as readonly AiStreamEvent[];
  });
}
