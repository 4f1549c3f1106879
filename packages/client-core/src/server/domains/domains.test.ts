/*
 * Checks the classes that wrap the client for single domains, each with a real client on top of a
 * recording server. The tests compare what a wrapper adds to, drops from or overrides in a
 * request, and how it reshapes or refuses the answer. Prepared answers run in order, and a test
 * with more calls than answers relies on the last one being repeated.
 */
import { ID, mediaAsset, OTHER_ID } from '@marwinto/shared/server-api/testing';
import { describe, expect, it } from 'vitest';
import { recordedServer, success } from '../testing/recorded-server.ts';
import { AppMediaApi } from './media.ts';
import { AppNewArrivalsApi } from './new-arrivals.ts';
import { AppOrgAdminApi } from './organisation.ts';
import { AppPreorderApi } from './preorders.ts';
import { AppWeChatMpCustomerApi } from './wechat-customers.ts';

describe('the feed of new arrivals', () => {
  it('asks for what was filtered only', async () => {
    const { client, requests } = recordedServer([success({ items: [], nextCursor: null })]);
    const api = new AppNewArrivalsApi(client);
    await api.getFeed();
    // A daysAgo of 0 means no filter here and isn't sent. The wrapper has to drop it, since the
    // client's own serializer keeps zeros. The empty category disappears as well.
    await api.getFeed('next', { daysAgo: 0, category: '', marketplace: '十三行' });
    await api.getFeedPreview(5);
    await api.getMine();
    expect(requests.map(({ params }) => params)).toEqual([
      { limit: '20' },
      { limit: '20', cursor: 'next', marketplace: '十三行' },
      { limit: '5' },
      { limit: '20' },
    ]);
  });

  it('changes the setting of the tenant', async () => {
    // The server answers with the whole value, while the request holds just the changed field.
    const value = { visibleToPeers: false, canPublish: true };
    const patch = { visibleToPeers: false };
    const { client, requests } = recordedServer([success({ section: 'new-arrivals', value })]);
    expect(await new AppNewArrivalsApi(client).updateTenantSettings(patch)).toMatchObject(value);
    expect(requests[0]).toMatchObject({ data: { section: 'new-arrivals', patch } });
  });
});

describe('preorders', () => {
  it('belong to the shop that the caller names', async () => {
    const { client, requests } = recordedServer([success({ list: [], nextCursor: null })]);
    // The shop goes into the header, not into the parameters, and the limit of 50 is filled in
    // without being asked for.
    await new AppPreorderApi(client).list('shop', { includeCompleted: false });
    expect(requests[0]).toMatchObject({
      headers: { 'x-shop-id': 'shop' },
      params: { limit: '50', includeCompleted: 'false' },
    });
  });

  it('are not checked out without a key', async () => {
    const { client, requests } = recordedServer([success({})]);
    // The refusal comes before anything is sent, so the recorded list stays empty. The key is
    // checked before the input, which is why an empty object will do.
    await expect(new AppPreorderApi(client).checkout('shop', {} as never)).rejects.toThrow(
      'v2 command "preorder.checkout" requires an idempotencyKey',
    );
    expect(requests).toEqual([]);
  });
});

describe('the organisation', () => {
  it('gives what is known of a shop', async () => {
    // The numeric id 7 comes back as the text '7' and the unknown owner is dropped. The second
    // answer has no data, which must fail instead of giving a shop without fields.
    const { client } = recordedServer([success({ id: 7, name: '二号店', owner: 'x' }), success(undefined)]);
    const api = new AppOrgAdminApi(client);
    expect(await api.createShop({ name: '二号店' })).toEqual({ id: '7', name: '二号店' });
    await expect(api.updateShop(ID, { name: '三号店' })).rejects.toMatchObject({ name: 'ZodError' });
  });

  it('changes the staff member that was asked for, whatever the body says', async () => {
    const { client, requests } = recordedServer([success({})]);
    // The body names another member on purpose. The id given as an argument must win, or the
    // change would reach the wrong person.
    const body = { id: OTHER_ID, name: '小岚' };
    await new AppOrgAdminApi(client).updateStaff(ID, body);
    expect(requests[0]?.data).toEqual({ id: ID, name: '小岚' });
  });

  it('tells who was invited from who was added', async () => {
    const invited = { kind: 'invited', invitationId: ID, inviteePhone: '13800000000' };
    const { client, requests } = recordedServer([success(invited)]);
    const shopRoles = [{ shopId: ID, roleId: ID, isDefault: true }];
    const member = { phone: '13800000000', name: '小岚', shopRoles };
    const api = new AppOrgAdminApi(client);
    expect(await api.addStaff(member)).toEqual(invited);
    // The same member is added twice without a key from the caller. The wrapper makes a new one
    // for each call, so the second call counts as a submission of its own and not as a repeat of
    // the first.
    await api.addStaff(member);
    const [first, second] = requests.map(({ headers }) => headers['Idempotency-Key']);
    expect(first).toBeTruthy();
    expect(second).not.toBe(first);
  });
});

it('posts the ids of many pictures', async () => {
  const { client, requests } = recordedServer([success({ assets: [mediaAsset] })]);
  expect(await new AppMediaApi(client).batchGetAccessUrls([ID])).toEqual([mediaAsset]);
  // Though it only reads, this call is a POST, so the ids travel in the body and not in the
  // address.
  expect(requests[0]).toMatchObject({ method: 'POST', data: { assetIds: [ID] } });
});

it('refuses half a WeChat binding', async () => {
  const binding = { status: 'none', bindBlocked: true, qrImageUrl: null };
  // The second answer lacks bindBlocked. A null picture address is valid, but a missing flag is
  // not, and the wrapper rejects instead of passing on undefined.
  const { client } = recordedServer([success(binding), success({ ...binding, bindBlocked: undefined })]);
  const api = new AppWeChatMpCustomerApi(client);
  expect(await api.getBinding(ID)).toEqual(binding);
  await expect(api.getBinding(ID)).rejects.toMatchObject({ name: 'ZodError' });
});
