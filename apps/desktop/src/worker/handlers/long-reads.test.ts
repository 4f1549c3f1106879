import { Customer, MOBILE_MODEL_CLASSES } from '@marwinto/client-core/database';
import { MANAGER, StockRoom, SUPPLIER } from '@marwinto/client-core/inventory/testing';
import { OperationLogService } from '@marwinto/client-core/master-data';
import { PartnerReportService } from '@marwinto/client-core/partner-reports';
import { Database, Storage } from '@marwinto/object-store';
import type { ActionArguments, CatalogScope, LongReadName } from '@marwinto/shared/bridge';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createLongReads } from './long-reads.ts';

let room: StockRoom;
let customerId: string;
let purchase: string;
let sale: string;
/** On a connection that can't write, beside the one that does. */
let reads: ReturnType<typeof createLongReads>;

beforeEach(async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 10, 12), toFake: ['Date'] });
  room = await StockRoom.open();
  customerId = room.rows(Customer)[0]?.id ?? '';
  const bag = await room.catalogue.addProduct('B1');
  purchase = await room.buy([{ productBusinessId: bag, quantity: 3, unitPrice: 10 }]);
  sale = await room.sell([{ productBusinessId: bag, quantity: 2, unitPrice: 20 }]);
  const { storage } = room.database;
  const file = storage.first<{ file: string }>('pragma database_list')?.file ?? '';
  const reader = new Storage({ file, schema: storage.schema, isReadOnly: true });
  onTestFinished(() => reader.close());
  const database = new Database(reader, MOBILE_MODEL_CLASSES);
  const runtime = {
    log: new OperationLogService(database, room.runtime.offlineWrites),
    partnerReports: new PartnerReportService(database),
    inventory: { ensureProjectionReadyForTenant: async () => undefined },
  };
  reads = createLongReads({ database, runtime });
});
afterEach(() => void vi.useRealTimers());

const as = (...permissions: readonly string[]): CatalogScope => ({ ...MANAGER, permissions });
const range = { startDay: '2026-03-10', endDay: '2026-03-10' };
const search = (keyword: string) => ({ keyword, hideVoided: true, offset: 0 });

const REQUESTS: { readonly [Name in LongReadName]: ActionArguments<Name> } = {
  listDocumentTimeline: [search('B1')],
  listOperationLogs: [{}],
  listOperatorNames: [],
  readBusinessReports: [range],
  readSellerRanking: [range],
  figureDocuments: [{ ...range, figure: 'sold' }],
  purchaseBreakdown: [range],
  accountFlows: [range],
  staffDocuments: [{ ...range, staffId: MANAGER.userId }],
  productDocuments: [{ ...range, productBusinessId: 'P' }],
  slowSellerDocuments: [{ productBusinessId: 'P', arrivalDaysMin: 15, arrivalDaysMax: 60 }],
  readPartnerStatement: ['supplier', SUPPLIER],
  readPartnerProductRanking: ['supplier', SUPPLIER, { sortBy: 'quantity' }],
  rankedProductBills: [
    { partnerType: 'supplier', partnerId: SUPPLIER, productBusinessId: 'P', productCode: 'B1' },
  ],
  matchPurchaseImage: [{ supplierId: SUPPLIER, rows: [{ code: 'B1', unitPrice: 10, rawQuantity: 3 }] }],
};

it.each(Object.entries(REQUESTS))('%s writes nothing', async (name, args) => {
  const read = reads[name as LongReadName] as (...given: readonly unknown[]) => unknown;
  expect(await read(MANAGER, ...args)).toBeTruthy();
});

it('finds documents by goods that were never sold before the last search', async () => {
  const find = async (keyword: string) => (await reads.listDocumentTimeline(MANAGER, search(keyword))).rows;
  expect((await find('B1')).map(({ id }) => id)).toEqual(
    expect.arrayContaining([`sales:${sale}`, `purchase:${purchase}`]),
  );
  const hat = await room.catalogue.addProduct('H7');
  const latest = await room.sell([{ productBusinessId: hat, quantity: 1, unitPrice: 5 }]);
  expect((await find('H7')).map(({ id }) => id)).toContain(`sales:${latest}`);
});

it('tells who has bought, sold and traded what', async () => {
  expect(await reads.purchaseBreakdown(MANAGER, range)).toMatchObject({ orders: [{ billNo: purchase }] });
  expect(await reads.accountFlows(MANAGER, range)).toEqual({ items: [], total: 0, nextCursor: null });
  const ofSeller = { ...range, staffId: MANAGER.userId };
  expect(await reads.staffDocuments(MANAGER, ofSeller)).toMatchObject([{ billNo: sale }]);

  const state = (scope: CatalogScope, days = {}) =>
    reads.readPartnerStatement(scope, 'customer', customerId, days);
  expect(await state(MANAGER)).toMatchObject({
    openingBalance: 0,
    balance: 40,
    flows: [{ referenceNo: sale, lines: [{ productCode: 'B1', quantity: 2 }] }],
  });
  const lastYear = { startDay: '2001-01-01', endDay: '2001-12-31' };
  expect(await state(MANAGER, lastYear)).toMatchObject({ balance: 0, flows: [] });
  await expect(state(as('sales.view'))).rejects.toThrow('当前账号无权查看客户往来流水');

  const rank = (scope: CatalogScope, limit?: number) =>
    reads.readPartnerProductRanking(scope, 'customer', customerId, { sortBy: 'amount', limit });
  expect(await rank(MANAGER)).toMatchObject({
    totalCount: 1,
    items: [{ productCode: 'B1', amount: 40, quantityText: '2 件' }],
  });
  expect(await rank(MANAGER, 0)).toMatchObject({ totalCount: 1, items: [] });
  await expect(rank(as('sales.create'))).rejects.toThrow('无权');
});
