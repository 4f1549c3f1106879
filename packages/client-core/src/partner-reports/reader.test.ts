import { beforeEach, describe, expect, it } from 'vitest';
import { PartnerArFlow } from '../database/index.ts';
import { CUSTOMER, OTHER_SHOP, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import {
  type PartnerBusinessScope,
  readDocumentDebt,
  readPartnerBalanceAt,
  readPartnerStatement,
} from './index.ts';

const scope: PartnerBusinessScope = {
  tenantId: TENANT,
  partnerId: CUSTOMER,
  partnerType: 'customer',
  shops: { kind: 'shop', shopId: SHOP },
};
const at = (time: number) => new Date(time);

let database: ReturnType<typeof openTestDatabase>;
beforeEach(async () => {
  database = openTestDatabase();
  const flow = { partner_id: CUSTOMER, partner_type: 'customer' as const, reference_type: 'sales' };
  await storeCurrentRows(
    database,
    PartnerArFlow,
    { ...flow, reference_type: 'opening_balance_correction', amount: 1000, occurred_at: 900 },
    { ...flow, reference_no: 'SO-1', amount: 100, flow_type: 'receivable', occurred_at: 100 },
    { ...flow, reference_no: 'SO-1', amount: -30, flow_type: 'receipt', occurred_at: 100 },
    { ...flow, reference_no: 'SO-2', amount: 5, flow_type: 'receivable', occurred_at: 200 },
    { ...flow, reference_no: 'SO-3', amount: 7, occurred_at: 300 },
    { ...flow, reference_no: 'SO-3', amount: -7, occurred_at: 310, reference_type: 'sales_cancellation' },
    { ...flow, reference_no: 'SO-4', amount: 9, occurred_at: 100, shop_id: OTHER_SHOP },
  );
});

describe('a partner account', () => {
  it('has its opening balance at any time, and leaves out what was cancelled', () => {
    const balanceAt = (time: number, shops = scope.shops) =>
      readPartnerBalanceAt(database, { ...scope, shops }, at(time));
    expect([99, 100, 200, 305].map((time) => balanceAt(time))).toEqual([1000, 1070, 1075, 1075]);
    expect(balanceAt(200, { kind: 'tenant' })).toBe(1084);
    expect(balanceAt(200, { kind: 'shops', shopIds: [OTHER_SHOP] })).toBe(9);
    expect(balanceAt(200, { kind: 'shops', shopIds: [] })).toBe(0);
    expect(() => balanceAt(200, { kind: 'shop', shopId: '' })).toThrow('Missing business shop');
  });

  it('is stated for a period with both of its ends', () => {
    const { period, periodFlows } = readPartnerStatement(database, scope, { start: at(100), end: at(200) });
    expect(period).toEqual({
      initialBalance: 1000,
      openingBalance: 1000,
      periodAccountIncrease: 105,
      periodAccountDecrease: 30,
      closingBalance: 1075,
    });
    expect(periodFlows.map(({ amount }) => amount).sort()).toEqual([-30, 100, 5]);
    expect(() => readPartnerStatement(database, scope, { start: at(2), end: at(1) })).toThrow(
      'after its end',
    );
  });

  it('tells the debt before and after a document', () => {
    const sale = { kind: 'sales_order', billNo: 'SO-2', openingArDelta: 5 } as const;
    expect(readDocumentDebt(database, scope, sale)).toEqual({ previousDebt: 1070, totalDebt: 1075 });
    const lost = { ...sale, billNo: 'SO-9', fallbackCutoff: at(150) };
    expect(readDocumentDebt(database, scope, lost)).toEqual({ previousDebt: 1070, totalDebt: 1075 });
  });
});
