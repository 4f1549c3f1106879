import type { Database } from '@marwinto/object-store';
import type { CatalogScope } from '@marwinto/shared/bridge';
import { beforeEach, expect, it } from 'vitest';
import { Customer, Product, Supplier } from '../database/index.ts';
import { SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import {
  type PartnerReports,
  PartnerStatements,
  type ReportedDocumentLine,
  readPartnerProductRanking,
} from './finance-partners.ts';

const as = (...permissions: string[]): CatalogScope => ({
  online: true,
  tenantId: TENANT,
  shopId: SHOP,
  userId: SELLER,
  permissions,
});
const customer = { partnerType: 'customer', partnerId: '张三' } as const;
const supplier = { partnerType: 'supplier', partnerId: '甲' } as const;

const LINE: ReportedDocumentLine = {
  productCode: 'A1',
  quantity: 2,
  unitPrice: 10,
  amount: 20,
  quantityText: '2 件',
  lineText: '2 件 × ¥10 = ¥20',
};

/** Reports on documents that all carry the number 1, and on a receipt. */
const reports: PartnerReports = {
  withConsistentRead: (work) => work(reports),
  async getStatementSummary({ partnerType }) {
    const documents = partnerType === 'customer' ? ['sales_order', 'sales_exchange'] : ['purchase_order'];
    const totals = {
      periodAccountIncrease: 1,
      periodAccountDecrease: 2,
      periodMoneyIn: 3,
      periodMoneyOut: 4,
    };
    return {
      ...totals,
      openingBalance: 0,
      closingBalance: -120,
      periodItems: [...documents, 'receipt'].map((eventType) => ({
        id: eventType,
        title: `${eventType} 1`,
        dominantAmount: 20,
        eventType,
        eventNo: '1',
        eventDate: new Date(5),
        description: '已结',
        accountImpact: { label: '', amount: 20, direction: 'increase', tone: 'danger' },
        moneyImpact: { label: '', amount: 5, direction: 'decrease', tone: 'success' },
      })),
    };
  },
  getCustomerDocumentLinesForBills: async (_, billNos, eventType) =>
    new Map(billNos.map((billNo) => [billNo, [{ ...LINE, productCode: eventType }]])),
  getSupplierDocumentLinesForBills: async (_, billNos) => new Map(billNos.map((billNo) => [billNo, [LINE]])),
  getProductRanking: async ({ startDate, endDate }, sortBy) =>
    ['米', 'A1'].map((productBusinessId) => ({
      productBusinessId,
      productCode: `${sortBy} ${startDate?.getDate()} ${endDate}`,
      quantity: 2.5,
      amount: 1,
      skuCount: 1,
      documentCount: 1,
    })),
};

let database: Database;
beforeEach(async () => {
  database = openTestDatabase();
  await storeCurrentRows(database, Customer, { id: '张三', name: '张三' });
  await storeCurrentRows(database, Supplier, { id: '甲', name: '甲' });
  await storeCurrentRows(database, Product, { business_id: '米', measure_unit: 'kg' });
});

it('gives each document of a statement its own lines', async () => {
  const range = { startDay: ' 2026-01-02 ', endDay: ' ' };
  const statement = await new PartnerStatements(database, reports).read(
    as('sales.final_payment'),
    customer,
    range,
  );
  expect(statement).toMatchObject({
    partnerName: '张三',
    balance: -120,
    balanceLabel: '本店储值余额 120',
    startDay: '2026-01-02',
    flows: [
      {
        flowType: 'sales_order 1',
        accountDelta: 20,
        moneyDelta: -5,
        occurredAt: 5,
        lines: [{ productCode: 'sales_order', unitPrice: 10 }],
      },
      { remark: '已结', lines: [{ productCode: 'sales_exchange', lineText: LINE.lineText }] },
      { referenceType: 'receipt' },
    ],
  });
  expect(statement).not.toHaveProperty('endDay');
  expect(statement.flows[2]).not.toHaveProperty('lines');
});

it('hides what goods cost from those who only buy', async () => {
  const read = (...permissions: string[]) =>
    new PartnerStatements(database, reports).read(as(...permissions), supplier);
  const { flows, ...statement } = await read('goods.purchase.create');
  expect(statement).not.toHaveProperty('balanceLabel');
  expect(flows[0]?.lines).toEqual([
    { productCode: 'A1', quantity: 2, unitPrice: null, amount: null, lineText: '2 件' },
  ]);
  const [full] = (await read('goods.purchase.create', 'sensitive.price.purchase')).flows;
  expect(full?.lines).toMatchObject([{ unitPrice: 10, amount: 20 }]);
  await expect(read('sales.create')).rejects.toThrow('当前账号无权查看供应商往来流水');
});

it('ranks what a supplier delivers by quantity for those who may not see what it cost', async () => {
  const rank = (...permissions: string[]) =>
    readPartnerProductRanking(database, as(...permissions), supplier, reports, { sortBy: 'amount' });
  expect(await rank('goods.purchase.create')).toMatchObject({
    sortBy: 'quantity',
    items: [{ amount: null }, {}],
  });
  const all = await rank('goods.purchase.create', 'sensitive.price.purchase');
  expect(all).toMatchObject({ sortBy: 'amount', items: [{ amount: 1 }, {}] });
});

it('ranks products in their own units', async () => {
  const options = { startDay: '2026-01-02', sortBy: 'quantity' } as const;
  const ranking = await readPartnerProductRanking(database, as('*'), customer, reports, options);
  expect(ranking).toMatchObject({
    sortBy: 'quantity',
    totalCount: 2,
    items: [{ quantityText: '2.5 kg', productCode: 'quantity 2 undefined' }, { quantityText: '2.5 件' }],
  });
  const gone = { ...customer, partnerId: '李四' };
  await expect(readPartnerProductRanking(database, as('*'), gone, reports)).rejects.toThrow(
    '未找到该客户档案',
  );
  await expect(
    readPartnerProductRanking(database, as('*'), customer, reports, { startDay: '2026-02-30' }),
  ).rejects.toThrow('日期无效');
});
