/*
 * Runs one compiled ledger, with rows in each of its five lists, through
 * `applyCompiledLedgerToWdb` and checks the prepared rows as raw column values. The expected array
 * fixes the order of the groups as well as their contents, so moving a group in the writer fails
 * the test. The fixtures build on one another by spreading, and each copy changes only what its
 * case needs.
 */
import type { LedgerAllocationRow, LedgerAssetFlowRow } from '@marwinto/shared/ledger';
import { expect, it } from 'vitest';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { applyCompiledLedgerToWdb } from './ledger-writer.ts';

/**
 * The two dates are a day apart so that the assertions can tell which of them ended up in
 * `operated_at`.
 */
const billDate = new Date(2026, 0, 1);
const operatedAt = new Date(2026, 0, 2);
const flow = {
  tenantId: TENANT,
  shopId: SHOP,
  referenceType: 'sales',
  referenceNo: 'SO-1',
  operatedBy: SELLER,
  occurredAt: billDate,
  operatedAt: billDate,
  remark: '',
};
/**
 * The fraction makes the truncation visible: as points 12.7 is stored as 12, while the stored
 * value copied from this row keeps 12.7.
 */
const points: LedgerAssetFlowRow = {
  ...flow,
  customerId: CUSTOMER,
  assetType: 'points',
  flowType: 'grant',
  delta: 12.7,
};
const storedValue: LedgerAssetFlowRow = { ...points, assetType: 'stored_value' };
const allocation: LedgerAllocationRow = {
  tenantId: TENANT,
  shopId: SHOP,
  orderTable: 'sales_orders',
  orderBillNo: 'SO-1',
  action: 'create',
  sourceBillNo: 'R1',
  amount: 30,
  operatedBy: SELLER,
};

it('writes what was compiled, group after group', () => {
  const rows = applyCompiledLedgerToWdb(
    openTestDatabase(),
    {
      allocations: [allocation, { ...allocation, action: 'cancel', amount: -30 }],
      assetFlows: [points, storedValue],
      arFlows: [{ ...flow, partnerType: 'customer', partnerId: CUSTOMER, flowType: 'receipt', amount: -5 }],
      receipts: [
        {
          ...flow,
          billNo: 'RCT-SO-1',
          customerId: CUSTOMER,
          customerName: '张三',
          receiptDate: billDate,
          amount: 5,
          paymentMethod: '',
          createdBy: SELLER,
        },
      ],
      stockMovements: [
        {
          ...flow,
          skuBusinessId: 'sku',
          sku: 'A1',
          type: 'sale',
          absQuantity: 2,
          quantity: -2,
          totalCost: -8,
        },
      ],
    },
    { operatedAt, operationId: 'op' },
  );
  // Only the listed columns are compared, but the array's length must match. The empty payment
  // method comes out as cash, and 'create' turns into 'allocate' with a key that carries the
  // operation id, which the cancelled allocation's key does not.
  expect(rows.map(({ raw, collection }) => ({ table: collection.table.name, ...raw }))).toMatchObject([
    { table: 'stock_movements', quantity: -2, total_cost: -8, operated_at: operatedAt.getTime() },
    { table: 'receipts', bill_no: 'RCT-SO-1', payment_method: 'cash', receipt_kind: null },
    {
      table: 'partner_ar_flows',
      amount: -5,
      occurred_at: billDate.getTime(),
      operated_at: operatedAt.getTime(),
    },
    { table: 'customer_asset_flows', delta: 12, operated_at: operatedAt.getTime() },
    { table: 'customer_asset_flows', delta: 12.7 },
    { table: 'settlement_allocations', action: 'allocate', allocation_key: expect.stringMatching(/^v3:op:/) },
    { table: 'settlement_allocations', action: 'cancel', allocation_key: expect.stringMatching(/^v2:/) },
  ]);
});
