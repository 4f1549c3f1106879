import type {
  AccountServices,
  Invitation,
  InvitationAnswer,
  WechatBinding,
  WechatBindingInput,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import { inSameSession, readAfterCommand, runSessionGuardedRequest } from './guarded-requests.ts';
import type { OrgAdminHost } from './hosts.ts';
import { bootstrapScopeKey } from './permission-context.ts';

const invitationAnswerSchema = z.object({ invitationId: z.guid(), accept: z.boolean() });
const wechatBindingSchema = z.object({ customerId: z.guid(), action: z.enum(['read', 'revoke', 'reopen']) });

export function readAccountServicesFromSession(host: OrgAdminHost): Promise<AccountServices> {
  return runSessionGuardedRequest(host, null, '', '查看账号服务需要联网', async (context) => {
    const { platform } = host;
    const cacheScopeKey = bootstrapScopeKey(context.data);
    const [{ data }, invitations] = await Promise.all([
      host.clients.v2Client.bootstrap({ platform, cacheScopeKey, forceRefresh: true }),
      host.clients.api.listMyInvitations(),
    ]);
    host.caches.lastInvitationsByUser.set(context.data.user.id, invitations);
    return { status: data.session, invitations, wechat: data.capabilities.wechatMp };
  });
}

/** Gives the invitations that are still open. Who accepts one signs in anew, as a member of the other tenant. */
export async function respondInvitationInSession(
  host: OrgAdminHost,
  input: InvitationAnswer,
): Promise<readonly Invitation[]> {
  const { invitationId, accept } = invitationAnswerSchema.parse(input);
  const userId = await runSessionGuardedRequest(host, null, '', '处理邀请需要联网', async ({ data }) => {
    if (accept) await host.clients.api.acceptInvitation(invitationId);
    else await host.clients.api.declineInvitation(invitationId);
    return data.user.id;
  });
  if (accept) {
    const userMessage = '邀请已接受，请重新登录';
    host.endRevokedLogin(Object.assign(new Error(userMessage), { userMessage }));
    return [];
  }
  const known = host.caches.lastInvitationsByUser.get(userId) ?? [];
  const others = known.filter(({ id }) => id !== invitationId);
  return await readAfterCommand(others, () =>
    inSameSession(host, host.guard.getGeneration(), () => host.clients.api.listMyInvitations()),
  );
}

export function customerWechatBindingInSession(
  host: OrgAdminHost,
  input: WechatBindingInput,
): Promise<WechatBinding> {
  const { customerId, action } = wechatBindingSchema.parse(input);
  const permission = action === 'read' ? 'customer.view' : 'customer.edit';
  return runSessionGuardedRequest(
    host,
    permission,
    '没有权限管理客户公众号绑定',
    '公众号绑定需要联网',
    async () => {
      switch (action) {
        case 'read':
          return await host.clients.wechatApi.getBindQr(customerId);
        case 'revoke':
          return await host.clients.wechatApi.revokeBinding(customerId);
        case 'reopen':
          return await host.clients.wechatApi.reopenBinding(customerId);
      }
    },
  );
}
