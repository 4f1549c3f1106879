/*
 * Checks what AppAuthApi sends and what it makes of the answers, against a server that replies
 * from a given list and records the requests. Most tests look at the recorded requests, since the
 * order and form of the data are what the client itself decides. The others follow a refusal or a
 * malformed answer to the caller.
 */
import { bootstrap, ID, login, OTHER_ID } from '@marwinto/shared/server-api/testing';
import { describe, expect, it, vi } from 'vitest';
import { AppAuthApi } from './account.ts';
import { recordedServer, refusal, success } from './testing/recorded-server.ts';

const PHONE = '13800000000';

describe('the account client', () => {
  it('names its kind of device with each login', async () => {
    const { client, requests } = recordedServer([success(login)]);
    expect(await new AppAuthApi(client).login('lan', 'secret', 'till')).toEqual(login);
    const desktop = new AppAuthApi(client, { deviceType: 'desktop' });
    await desktop.smsLogin(PHONE, '1234', 'till');
    await desktop.smsRegister(PHONE, '1234', 'till');
    // The first client was made without options and so reports mobile. toEqual passes over keys
    // that are undefined, so the inviter's phone, which was not given, needs no mention.
    expect(requests.map(({ data }) => data)).toEqual([
      { username: 'lan', password: 'secret', deviceId: 'till', deviceType: 'mobile' },
      { phone: PHONE, code: '1234', deviceId: 'till', deviceType: 'desktop' },
      { phone: PHONE, code: '1234', deviceId: 'till', deviceType: 'desktop' },
    ]);
  });

  it('reads the state of the session from a fresh bootstrap', async () => {
    const { client, requests } = recordedServer([success(bootstrap, undefined, { etag: '1' })]);
    const api = new AppAuthApi(client, { platform: 'macos' });
    // Called twice because the first answer carries an etag. Only the second request could refer
    // to it, and that is the one examined below.
    await api.checkSessionStatus();
    expect(await api.checkSessionStatus()).toMatchObject({
      sessionState: 'active',
      permissionsRevision: '6',
      tenantFeatureFlags: { voiceInputEnabled: false },
    });
    expect(requests[1]).toMatchObject({ params: { platform: 'macos' } });
    expect(requests[1]?.headers).not.toHaveProperty('If-None-Match');
  });

  it('sends the same password twice, and refuses a weak one itself', async () => {
    const { client, requests } = recordedServer([success({})]);
    const api = new AppAuthApi(client);
    await api.setInitialPassword('abcdefg1');
    // Eight letters without a digit. The issue comes twice because the one password fills both the
    // password and its confirmation, and each is checked.
    await expect(api.setInitialPassword('abcdefgh')).rejects.toMatchObject({
      issues: [{ message: '密码需包含数字' }, { message: '密码需包含数字' }],
    });
    // A single recorded request shows that the weak password was turned down before anything was
    // sent.
    expect(requests.map(({ data }) => data)).toEqual([{ password: 'abcdefg1', confirmPassword: 'abcdefg1' }]);
  });

  it('leaves it to the caller what a failed sign-out means', async () => {
    const onSessionSideEffect = vi.fn();
    const { client } = recordedServer([refusal(401, 'AUTH_EXPIRED', 'AUTH')], { onSessionSideEffect });
    // A 401 reaches the caller as a rejection, yet the session callback stays silent for both
    // commands.
    await expect(new AppAuthApi(client).logout()).rejects.toMatchObject({ status: 401 });
    await expect(new AppAuthApi(client).deleteAccount()).rejects.toMatchObject({ status: 401 });
    expect(onSessionSideEffect).not.toHaveBeenCalled();
  });

  it('refuses a list with an invitation that leads nowhere', async () => {
    const shopRole = { shopId: ID, shopName: '一号店', roleId: ID, roleName: '店员', isDefault: true };
    const invitation = {
      id: ID,
      tenantId: OTHER_ID,
      tenantName: '岚家',
      inviterName: '小岚',
      inviteePhone: PHONE,
      shopRoles: [shopRole],
      createdAt: '2026-01-01',
    };
    // The second answer holds one good invitation and one without shop roles. The good one doesn't
    // save the list: the call rejects as a whole.
    const { client } = recordedServer([
      success({ invitations: [invitation] }),
      success({ invitations: [invitation, { ...invitation, shopRoles: [] }] }),
    ]);
    const api = new AppAuthApi(client);
    expect(await api.listMyInvitations()).toEqual([invitation]);
    // The error is known by its name, which shows that the schema refused the answer and not the
    // server.
    await expect(api.listMyInvitations()).rejects.toMatchObject({ name: 'ZodError' });
  });

  it('draws a key for each answer to an invitation, unless it is given one', async () => {
    const { client, requests } = recordedServer([success({ accepted: true })]);
    const api = new AppAuthApi(client);
    await api.acceptInvitation(ID);
    await api.acceptInvitation(ID);
    await api.acceptInvitation(ID, undefined, 'key');
    const keys = requests.map(({ headers }) => headers['Idempotency-Key']);
    // Three different keys: two drawn by the client for the same invitation and the one given by
    // the caller.
    expect(new Set(keys).size).toBe(3);
    expect(keys[2]).toBe('key');
  });
});
