import type { AuthLoginResponseData } from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import type { Handlers } from '../http/call.ts';
import { Refusal, refusalOf } from '../http/refusal.ts';
import { assignShops } from '../organisation/assignments.ts';
import { foundTenant } from '../organisation/new-tenant.ts';
import { type Account, describeUser, findAccount } from './access.ts';
import { describeInvitations, findInvitation, listInvitations, removeInvitation } from './invitations.ts';
import type { LoginCodes } from './login-codes.ts';
import { dismissUser, hasColleagues, joinTenant, leaveTenant, openAccount } from './members.ts';
import { hashPassword, isPassword } from './passwords.ts';
import type { Sessions } from './sessions.ts';

const FIRST_SHOP_NAME = '总店';

export function accountHandlers(backend: Backend, sessions: Sessions, codes: LoginCodes) {
  const { database, rows, random, now } = backend;

  const signIn = (phone: string, deviceId: string | undefined): AuthLoginResponseData => {
    const account = findAccount(backend, 'phone', phone);
    if (!account) throw new Refusal(404, 'AUTH_USER_NOT_FOUND', '该手机号尚未注册');
    const token = sessions.start(account.userId, deviceId);
    // Identified at once, so that a disabled user is refused at the login and not at the next request.
    sessions.identify(token);
    return { token, needsPasswordSetup: !account.hasPassword, user: describeUser(backend, account) };
  };
  const redeem = (phone: string, code: string) => {
    if (!codes.redeem(phone, code)) throw wrongCredentials('验证码错误或已过期');
  };
  const hasPassword = (phone: string, password: string) => {
    const hash = database.get('select password from accounts where phone = ?', phone)?.password;
    return typeof hash === 'string' && isPassword(password, hash);
  };
  const requireAlone = (account: Account) => {
    if (hasColleagues(backend, account)) throw refusalOf(409, 'INVITATION_TARGET_TENANT_NOT_EMPTY');
  };

  return {
    'auth.sendSmsCode': ({ phone }) => {
      codes.send(phone);
      return { sent: true, message: '验证码已发送' };
    },
    'auth.loginSms': ({ phone, code, deviceId }) => {
      redeem(phone, code);
      return signIn(phone, deviceId);
    },
    'auth.registerSms': ({ phone, code, deviceId }) => {
      redeem(phone, code);
      if (findAccount(backend, 'phone', phone)) {
        throw new Refusal(409, 'ALREADY_EXISTS', '该手机号已注册，请直接登录');
      }
      const userId = random.id();
      const name = `用户${phone.slice(-4)}`;
      const { tenantId } = foundTenant(backend, {
        name: `${name}的店铺`,
        shopName: FIRST_SHOP_NAME,
        ownerId: userId,
        ownerName: name,
      });
      openAccount(backend, { userId, tenantId, phone, isOwner: true });
      return signIn(phone, deviceId);
    },
    'auth.loginPassword': ({ username, password, deviceId }) => {
      if (!hasPassword(username, password)) throw wrongCredentials('用户名或密码错误');
      return signIn(username, deviceId);
    },
    'auth.setPassword': ({ password }, { user }) => {
      // A password that is set stays, or anybody at a signed-in till could take over the account. A repetition passes.
      if (user.hasPassword && !hasPassword(user.phone, password)) {
        throw new Refusal(409, 'DOMAIN_RULE_REJECTED', '当前账号已设置密码');
      }
      database.run('update accounts set password = ? where user_id = ?', hashPassword(password), user.userId);
      return { needsPasswordSetup: false };
    },
    'auth.getProfile': (_, { user }) => ({ user: describeUser(backend, user) }),
    'auth.createTenant': ({ name }, { user, deviceId }) => {
      requireAlone(user);
      leaveTenant(backend, user);
      const { tenantId, shopId } = foundTenant(backend, {
        name,
        shopName: FIRST_SHOP_NAME,
        ownerId: user.userId,
        ownerName: user.name,
      });
      const account = joinTenant(backend, user.userId, { tenantId, isOwner: true });
      sessions.endAllOf(user.userId);
      return {
        token: sessions.start(user.userId, deviceId),
        user: describeUser(backend, account),
        shop: { id: shopId, name: FIRST_SHOP_NAME },
      };
    },
    'auth.logout': (_, { user }) => {
      sessions.end(user);
      return { loggedOut: true };
    },
    'auth.deleteAccount': (_, { user }) => {
      if (user.isOwner && hasColleagues(backend, user)) {
        throw new Refusal(409, 'DOMAIN_RULE_REJECTED', '店铺里还有其他员工，请先移除员工再注销账号');
      }
      dismissUser(backend, user);
      sessions.endAllOf(user.userId);
      return { deleted: true };
    },
    'auth.listInvitations': (_, { user }) => ({
      invitations: describeInvitations(backend, listInvitations(backend, 'phone', user.phone)),
    }),
    'auth.acceptInvitation': ({ id }, { user }) => {
      const { tenantId, inviterId, phone, name, shopRoles } = findInvitation(backend, id);
      if (phone !== user.phone) throw refusalOf(403, 'INVITATION_PHONE_MISMATCH');
      requireAlone(user);
      leaveTenant(backend, user);
      rows.put('users', { id: user.userId, tenantId, name, status: 'active', isDeleted: false });
      joinTenant(backend, user.userId, { tenantId, isOwner: false });
      assignShops(backend, { tenantId, userId: user.userId, shopRoles, createdBy: inviterId, at: now() });
      removeInvitation(backend, id);
      // Ends the logins in the old business, whose data every till of the user still shows.
      sessions.endAllOf(user.userId);
      return { accepted: true };
    },
    'auth.declineInvitation': ({ id }, { user }) => {
      if (findInvitation(backend, id).phone !== user.phone) throw refusalOf(403, 'INVITATION_PHONE_MISMATCH');
      removeInvitation(backend, id);
      return { declined: true };
    },
  } satisfies Handlers;
}

/** Answers with status 400, because clients take a 401 for the end of their login. */
function wrongCredentials(message: string): Refusal {
  return new Refusal(400, 'AUTH_INVALID_CREDENTIALS', message);
}
