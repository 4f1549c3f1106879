import { beforeEach, describe, expect, it } from 'vitest';
import { PartnerArFlow } from '../database/index.ts';
import { CUSTOMER, OTHER_SHOP, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { readPartnerBalances } from './account-balances.ts';
import { readDocumentDebt } from './document-debt.ts';

const customer = { tenantId: TENANT, partnerType: 'customer', partnerId: CUSTOMER } as const;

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
  it('has its opening balance at any time, and leaves out what was cancelled since', () => {
    const balancesOf = (start?: number, end?: number, shopId?: string) => {
      const startDate = start === undefined ? undefined : new Date(start);
      const endDate = end === undefined ? undefined : new Date(end);
      const balances = readPartnerBalances(database, { ...customer, shopId, startDate, endDate });
      return [balances.openingBalance, balances.closingBalance];
    };
    expect(balancesOf(100, 199, SHOP)).toEqual([1000, 1070]);
    expect(balancesOf(200, 305, SHOP)).toEqual([1070, 1075]);
    expect(balancesOf(305, 400, SHOP)).toEqual([1075, 1075]);
    expect(balancesOf(undefined, undefined, SHOP)).toEqual([1000, 1075]);
    expect(balancesOf(undefined, 200)).toEqual([1000, 1084]);
    expect(() => balancesOf(2, 1)).toThrow('after its end');
  });

  it('tells the debt before and after a document', () => {
    const debtOf = (request: object) =>
      readDocumentDebt(
        database,
        { tenantId: TENANT, shopId: SHOP, customerId: CUSTOMER },
        { kind: 'sales_order', billNo: 'SO-2', openingArDelta: 5, ...request },
      );
    expect(debtOf({})).toEqual({ previousDebt: 1070, totalDebt: 1075 });
    expect(debtOf({ billNo: 'SO-1', openingArDelta: 70 })).toEqual({ previousDebt: 1000, totalDebt: 1070 });
    expect(debtOf({ billNo: 'SO-9', fallbackCutoff: new Date(150) })).toEqual({
      previousDebt: 1070,
      totalDebt: 1075,
    });
  });
});
