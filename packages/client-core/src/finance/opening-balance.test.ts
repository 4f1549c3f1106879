/*
 * Exercises the opening balance service on a test desk with a real sequence of read, adjust and
 * synchronise. The cases cover the sign for customers and suppliers, the wait for synchronisation,
 * two corrections from one baseline, the refusals and the retail rule. Each case opens its own
 * desk, so no flow carries over to the next. The exact messages are asserted, so changing a text
 * in the service or the shared code means changing it here.
 */
import { describe, expect, it } from 'vitest';
import { OperationLog, PartnerArFlow, User } from '../database/index.ts';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { WALK_IN } from '../sales/testing/counter.ts';
import { OpeningBalanceAdjustmentService } from './opening-balance.ts';
import { TestDesk } from './testing/desk.ts';

/**
 * The scope most cases use; others spread it and replace the partner. `as const` keeps 'customer'
 * a literal, as the scope's type needs.
 */
const customer = { tenantId: TENANT, shopId: SHOP, partnerType: 'customer', partnerId: CUSTOMER } as const;

/**
 * Opens a fresh desk, in retail mode if asked, with the service working on the same database and
 * offline policy as the desk.
 */
async function open(retail = false) {
  const desk = await TestDesk.open({ retail });
  const balances = new OpeningBalanceAdjustmentService(desk.database, desk.money.offlineWrites);
  // Stores a flow that counts towards the opening balance. It is marked as synced because an
  // unsynced one would block every adjustment.
  const store = (partnerType: 'customer' | 'supplier', partnerId: string, amount: number) =>
    storeCurrentRows(desk.database, PartnerArFlow, {
      partner_type: partnerType,
      partner_id: partnerId,
      amount,
      reference_type: 'adjustment',
      reference_no: 'OPEN',
      _status: 'synced',
    });
  return { desk, balances, store };
}

describe('an opening balance', () => {
  it('moves by what is missing, and says so', async () => {
    const { desk, balances, store } = await open();
    const [opening] = await store('customer', CUSTOMER, 300);
    await storeCurrentRows(desk.database, User, { id: SELLER, name: '小李' });
    const baseline = await balances.read(customer);
    expect(baseline).toMatchObject({
      partnerName: '张三',
      hasUnsyncedSources: false,
      snapshot: { openingBalance: 300, flowIds: [opening?.id] },
    });

    // Going from 300 to 250 books a single flow of -50; the stored 300 stays as it is. The flow's
    // id also serves as its reference number.
    const id = await balances.create(baseline, 250, SELLER, ['customer.edit']);
    expect(desk.counter.rows(PartnerArFlow)).toContainEqual(
      expect.objectContaining({ id, amount: -50, reference_no: id, flow_type: 'adjust' }),
    );
    // The new flow is itself an unsynced source, so it blocks the next adjustment, even for a user
    // with all permissions.
    await expect(balances.read(customer)).resolves.toMatchObject({ pendingId: id, hasUnsyncedSources: true });
    await expect(balances.submissionStatus(customer, id)).resolves.toBe('pending');
    const next = balances.create(await balances.read(customer), 200, SELLER, ['*']);
    await expect(next).rejects.toThrow('期初调整待同步，请先完成同步后再修改');

    // After synchronising, both the flow and its log entry count as synced, which makes the status
    // 'accepted'. The seller's id belongs to no flow, so asking for it gives 'rejected'.
    desk.synchronise();
    await expect(balances.submissionStatus(customer, id)).resolves.toBe('accepted');
    await expect(balances.submissionStatus(customer, SELLER)).resolves.toBe('rejected');
    await expect(balances.detail(customer, id)).resolves.toMatchObject({
      before: 300,
      after: 250,
      operatorName: '小李',
    });
  });

  // A supplier's flows have the opposite sign: a stored -400 reads as 400 owed, and raising that
  // to 450 adds -50.
  it('grows with negative flows for a supplier', async () => {
    const { desk, balances, store } = await open();
    const partnerId = await desk.addPartner('supplier');
    await store('supplier', partnerId, -400);
    const baseline = await balances.read({ ...customer, partnerType: 'supplier', partnerId });
    expect(baseline.snapshot.openingBalance).toBe(400);
    await balances.create(baseline, 450, SELLER, ['goods.purchase.manage_supplier']);
    expect(desk.balance('supplier', partnerId)).toBe(450);
  });

  // Both calls hold the same baseline, and the second meets the first one's unsynced flow. Once
  // that is synchronised, the baseline is refused as outdated instead. The single log entry shows
  // that refused attempts leave no trace.
  it('is corrected by one of two who do it at once', async () => {
    const { desk, balances } = await open();
    const baseline = await balances.read(customer);
    const results = await Promise.allSettled([
      balances.create(baseline, 10, SELLER, ['*']),
      balances.create(baseline, 20, SELLER, ['*']),
    ]);
    expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
    desk.synchronise();
    const late = balances.create(baseline, 30, SELLER, ['*']);
    await expect(late).rejects.toThrow('期初已被其他设备修改，本次调整未保存，请重新修改');
    expect(desk.counter.rows(OperationLog)).toHaveLength(1);
  });

  // No flow is stored, so the balance starts at 0 and a target of 0 changes nothing.
  it('is refused with the reason', async () => {
    const { balances } = await open();
    const baseline = await balances.read(customer);
    // The defaults would let an adjustment through, so each case spoils one thing only.
    const adjust = (target: number, permissions = ['*'], canCommit = () => true) =>
      balances.create(baseline, target, SELLER, permissions, canCommit);
    await expect(adjust(0)).rejects.toThrow('期初金额没有变化');
    await expect(adjust(1.005)).rejects.toThrow('金额最多保留两位小数');
    await expect(adjust(1, ['customer.view'])).rejects.toThrow('无权限操作：期初调整需要 customer.edit 权限');
    await expect(adjust(1, ['*'], () => false)).rejects.toThrow('门店或操作权限已变化，请重新打开期初调整');
    await expect(balances.read({ ...customer, partnerId: WALK_IN })).rejects.toThrow(
      '「散户」是系统预置客户',
    );
    await expect(balances.read({ ...customer, partnerId: SELLER })).rejects.toThrow('往来单位不存在或已删除');
  });

  it('gives nobody stored value', async () => {
    const { balances } = await open(true);
    const baseline = await balances.read(customer);
    // Lowering 0 to -1 would leave the shop owing the customer, which amounts to stored value.
    // Raising it to 1 from the same baseline then works, so the refusal wrote nothing.
    const lower = balances.create(baseline, -1, SELLER, ['*']);
    await expect(lower).rejects.toThrow('零售模式下不可通过期初调整增加储值，请使用客户充值');
    await expect(balances.create(baseline, 1, SELLER, ['*'])).resolves.toBeTruthy();
  });
});
