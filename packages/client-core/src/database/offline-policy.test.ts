import { describe, expect, it } from 'vitest';
import {
  createOfflineWritePolicy,
  OfflineWriteBlockedError,
  type OfflineWritePolicyPorts,
  PostLoginSyncPendingError,
} from './offline-policy.ts';
import type { OfflineWriteOperation } from './offline-rules.ts';
import {
  assertValidDbWriteAuthority,
  authorizeCancelSyncWrite,
  authorizeSystemSyncWrite,
  authorizeUserSyncWrite,
  type DbWriteAuthority,
  withUserWriteAuthorityShopId,
} from './write-authority.ts';

const context = { tenantId: 'tenant', userId: 'user', permissions: [] };

/** A shop whose connection and login can change at any time. */
function createShop(ports: Partial<OfflineWritePolicyPorts> = {}) {
  const state = { isOffline: false, isPending: false, command: 1 };
  const policy = createOfflineWritePolicy({
    salesOnly: true,
    pending: () => state.isPending,
    isOffline: async () => state.isOffline,
    generation: () => state.command,
    ...ports,
  });
  return { state, policy };
}

describe('the offline policy', () => {
  describe('who is offline', () => {
    it.each<[OfflineWriteOperation, boolean, 'offline' | undefined]>([
      ['sales.order.create', true, undefined],
      ['purchase.order.create', true, 'offline'],
      ['purchase.order.create', false, undefined],
    ])('%s, sales only %s: %s', async (operation, salesOnly, reason) => {
      const { state, policy } = createShop({ salesOnly });
      state.isOffline = true;
      const permit = policy.assertOfflineWriteAllowed(operation);
      if (reason) await expect(permit).rejects.toThrow(OfflineWriteBlockedError);
      else expect(await permit).toEqual({ operation });
      expect(await policy.getOfflineWriteBlockReason(operation)).toBe(reason);
      expect(await policy.isOfflineSalesOnlyPolicyActive()).toBe(salesOnly);
      expect(policy.shouldDisableOfflineCatalogExpansion(true, 'sales')).toBe(salesOnly);
      expect(policy.shouldDisableOfflineCatalogExpansion(true, 'purchase')).toBe(false);
    });
  });

  it('nobody writes before the first synchronisation', async () => {
    const { state, policy } = createShop();
    Object.assign(state, { isPending: true, isOffline: true });
    await expect(policy.assertOfflineWriteAllowed('sales.order.create')).rejects.toThrow(
      PostLoginSyncPendingError,
    );
    expect(await policy.getOfflineWriteBlockReason('purchase.order.create')).toBe('post_login_sync');
  });

  it('a write that needs the latest state synchronises first', async () => {
    const { state, policy } = createShop();
    const synchronised: string[] = [];
    const remove = policy.registerPreWriteSyncHookCallback(async (operation) => {
      synchronised.push(operation);
      state.isOffline = true;
      throw new Error('connection lost');
    });
    await policy.assertOfflineWriteAllowed('sales.draft.delete');
    expect(synchronised).toEqual([]);
    await expect(policy.assertOfflineWriteAllowed('product.update')).rejects.toThrow(
      '当前处于离线模式，仅支持销售开单。请恢复网络后再试。',
    );
    expect(synchronised).toEqual(['product.update']);

    state.isOffline = false;
    policy.registerPreWriteSyncHookCallback(async (operation) => synchronised.push(`new ${operation}`));
    remove();
    await policy.assertOfflineWriteAllowed('product.update');
    expect(synchronised.at(-1)).toBe('new product.update');

    policy.registerPreWriteSyncHookCallback(() => {
      throw new Error('not ready');
    });
    await policy.assertOfflineWriteAllowed('product.update');
  });

  describe('an authority', () => {
    it('ends with the command that got its permit', async () => {
      const { state, policy } = createShop({
        isOffline: async () => {
          if (state.command === 2) state.command = 3;
          return false;
        },
      });
      const permit = await policy.assertOfflineWriteAllowed('sales.order.cancel');
      const authority = authorizeCancelSyncWrite(permit, context);
      const inShop = withUserWriteAuthorityShopId(authority, 'A');
      assertValidDbWriteAuthority(inShop);
      state.command = 2;
      for (const expired of [authority, inShop]) {
        expect(() => assertValidDbWriteAuthority(expired)).toThrow(PostLoginSyncPendingError);
      }
      await expect(policy.assertOfflineWriteAllowed('sales.order.cancel')).rejects.toThrow(
        PostLoginSyncPendingError,
      );
    });

    it('keeps its shop and takes one that it lacks', async () => {
      const permit = await createShop().policy.assertOfflineWriteAllowed('sales.order.cancel');
      const open = authorizeCancelSyncWrite(permit, context);
      const inShop = withUserWriteAuthorityShopId(open, 'A');
      expect(inShop.syncContext).toEqual({ ...context, shopId: 'A' });
      expect(withUserWriteAuthorityShopId(inShop, 'B').syncContext.shopId).toBe('A');
      expect(() => withUserWriteAuthorityShopId(authorizeSystemSyncWrite('sync_replay'), 'A')).toThrow(
        'Expected UserWriteAuthority when deriving shopId',
      );
    });

    it('cannot be made up or changed', async () => {
      const permit = await createShop().policy.assertOfflineWriteAllowed('sales.order.create');
      const authority = authorizeUserSyncWrite(permit, context);
      expect(() => Object.assign(authority, { mode: 'localOnly' })).toThrow(TypeError);
      expect(() => Object.assign(authority.syncContext, { tenantId: 'other' })).toThrow(TypeError);
      const forged: DbWriteAuthority = { ...authority };
      expect(() => assertValidDbWriteAuthority(forged)).toThrow('Missing or forged DbWriteAuthority');
      expect(() => authorizeUserSyncWrite({ ...permit }, context)).toThrow(
        'Missing or forged OfflineWritePermit',
      );
      expect(() => authorizeUserSyncWrite(permit, { ...context, tenantId: '' })).toThrow('names its tenant');
    });
  });
});
