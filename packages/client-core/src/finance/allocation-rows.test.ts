/*
 * Checks how settlement allocation rows are keyed, refused and limited to what a document owes.
 * The first group prepares single rows from one valid parameter set and changes it case by case.
 * The second spreads one receipt over several documents and looks at the rows, the applied lines
 * and the warnings together. The last cases go the other way and put several sources on one
 * document, where each source sees what the earlier ones have paid.
 */
import { afterAll, describe, expect, it, vi } from 'vitest';
import { SalesOrder } from '../database/index.ts';
import { openTemporaryDatabase, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import {
  type AllocationTarget,
  buildChainedOrderAllocationOps,
  buildSettlementAllocationOpsWithFacts,
  prepareSettlementAllocationRow,
  type SettlementAllocationParams,
} from './allocation-rows.ts';

/**
 * Opened while the module loads, not in a hook, because the refusal table below calls headerOf
 * while tests are still being collected, before any hook runs.
 */
const { database, close } = openTemporaryDatabase();
afterAll(close);

/**
 * Valid as it stands, so that each refusal below comes from the one field it changes. The spaces
 * around the source bill number are deliberate: the row must hold it trimmed.
 */
const params: SettlementAllocationParams = {
  database,
  tenantId: TENANT,
  shopId: SHOP,
  orderTable: 'sales_orders',
  orderBillNo: 'SO-1',
  action: 'allocate',
  amount: 30,
  sourceBillNo: ' RCT-R1 ',
  operationId: 'op',
};
const headerOf = (raw: Partial<SalesOrder['raw']>) =>
  database.collection(SalesOrder).prepareCreateFromRaw(raw);

describe('an allocation', () => {
  it('is tied to its command, or to one version of its document', () => {
    // Without an orderEvent the key carries the operation id and the action, and both order
    // columns stay null.
    expect(prepareSettlementAllocationRow(params).raw).toMatchObject({
      direction: 'receipt',
      source_type: 'receipt',
      source_bill_no: 'RCT-R1',
      order_sequence: null,
      order_event_id: null,
      allocation_key: 'v3:op:receipt:R1:sales_orders:SO-1:allocate',
      origin: 'client',
    });
    // With a header the key is made of table, bill number and sequence alone, so the operation id
    // 'op' no longer appears in it.
    const orderEvent = headerOf({ sequence: 2, bill_no: 'SO-1', event_id: 'event' });
    expect(prepareSettlementAllocationRow({ ...params, orderEvent }).raw).toMatchObject({
      order_sequence: 2,
      order_event_id: 'event',
      allocation_key: 'legacy:sales_orders:SO-1:2',
    });
  });

  it.each<[Partial<SettlementAllocationParams>, string]>([
    [{ orderTable: 'purchase_returns' }, 'purchase_returns does not carry linked settlement allocations'],
    [{ amount: 0 }, 'allocate amount must be positive, got 0'],
    [{ action: 'cancel' }, 'cancel amount must be negative, got 30'],
    [{ sourceBillNo: ' ' }, 'sourceBillNo is required for SO-1'],
    [{ orderEvent: headerOf({ bill_no: 'SO-1' }) }, 'header event for SO-1 has no valid sequence'],
    [
      { orderEvent: headerOf({ sequence: 1, bill_no: 'SO-2' }) },
      'header event bill SO-2 does not match SO-1',
    ],
  ])('is refused with %o', (change, message) => {
    // A string given to toThrow has to occur in the message, so the table prefix is checked along
    // with the reason.
    expect(() => prepareSettlementAllocationRow({ ...params, ...change })).toThrow(
      `[settlement_allocations] ${message}`,
    );
  });
});

const order = (billNo: string, paidAmount: number, status = 'partial'): AllocationTarget => ({
  billNo,
  tenantId: TENANT,
  shopId: SHOP,
  paidAmount,
  status,
});
const request = (billNo: string, allocatedAmount: number) => ({ id: billNo, billNo, allocatedAmount });

describe('one receipt for several documents', () => {
  // Makes a new logger for each call, so the warnings of one build can't be counted in another. No
  // operationId is passed, which leaves the builder to generate one.
  const build = (states: Parameters<typeof buildSettlementAllocationOpsWithFacts>[0]['states']) => {
    const logger = { warn: vi.fn() };
    const { ops, applied } = buildSettlementAllocationOpsWithFacts({
      database,
      logger,
      orderTable: 'sales_orders',
      states,
      // Every document totals 100, so what it owes depends only on the paid amount in its state.
      getTotalAmount: () => 100,
      operatedBy: SELLER,
      sourceBillNo: 'R1',
    });
    return { rows: ops.map(({ raw }) => raw), applied, logger };
  };

  it('gives none more than it owes', () => {
    // SO-1 owes 100 - 70 = 30, because the effective amount wins over the stored 0, and its
    // request for 50 is cut to 30. SO-2 is overpaid by 20 and gets no row. SO-3 takes its 50 in
    // full and causes no warning.
    const { rows, applied, logger } = build([
      { allocation: request('SO-1', 50), currentState: order('SO-1', 0), effectivePaidAmount: 70 },
      { allocation: request('SO-2', 50), currentState: order('SO-2', 120) },
      { allocation: request('SO-3', 50), currentState: order('SO-3', 0) },
    ]);
    expect(rows.map((row) => [row.order_bill_no, row.amount])).toEqual([
      ['SO-1', 30],
      ['SO-3', 50],
    ]);
    // The second part of the key is the operation id, and it has to be the same in all rows of one
    // command.
    const operations = rows.map((row) => row.allocation_key.split(':')[1]);
    expect(new Set(operations).size).toBe(1);
    // SO-2 is reported although it got no row, with its debt shown as 0 rather than -20.
    expect(applied).toEqual([
      { billNo: 'SO-1', unpaidBefore: 30, allocatedAmount: 30, unpaidAfter: 0 },
      { billNo: 'SO-2', unpaidBefore: 0, allocatedAmount: 0, unpaidAfter: 0 },
      { billNo: 'SO-3', unpaidBefore: 100, allocatedAmount: 50, unpaidAfter: 50 },
    ]);
    expect(logger.warn.mock.calls.map(([message]) => message)).toEqual([
      '分配金额被 clamp',
      '订单已无欠款，跳过分配',
    ]);
  });

  it('is refused when one is cancelled, unless it gets nothing', () => {
    const cancelled = order('SO-2', 0, 'cancelled');
    const first = { allocation: request('SO-1', 50), currentState: order('SO-1', 0) };
    expect(() => build([first, { allocation: request('SO-2', 1), currentState: cancelled }])).toThrow(
      '关联单据 SO-2 已作废，请返回重新选择单据后再提交。',
    );
    // A request for 0 passes the cancellation check and is then skipped, which leaves the row of
    // SO-1 alone.
    expect(build([first, { allocation: request('SO-2', 0), currentState: cancelled }]).rows).toHaveLength(1);
  });
});

it.each([
  [
    [60, 60],
    [60, 40],
  ],
  [[-5, 10], [10]],
  [[0], []],
])('sources of %o give one document %o', (amounts, expected) => {
  // The document owes 120 - 20 = 100. Of two sources of 60, the first brings the paid amount to 80
  // and leaves 40 for the second. A source of -5 is skipped and doesn't enlarge the room for the
  // next one.
  const ops = buildChainedOrderAllocationOps({
    database,
    orderTable: 'sales_orders',
    currentState: order('SO-1', 20),
    totalOrderAmount: 120,
    steps: amounts.map((amount, index) => ({ sourceBillNo: `R${index}`, amount })),
    operatedBy: SELLER,
  });
  expect(ops.map(({ amount }) => amount)).toEqual(expected);
});
