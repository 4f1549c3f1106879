/*
 * Books sales, purchases, returns and payments in a test shop and checks the figures that the
 * partner reports draw from them. Most bookings go through the stock room or a finance command;
 * returns by customers, adjustments and old documents are written straight as rows. Most tests
 * share the room opened before them with one bag and one cloth, while the check over many accounts
 * opens a larger shop of its own. Expected lists run from the newest to the oldest unless they are
 * rankings, and toMatchObject also checks the length of a list, so an extra event makes a test
 * fail.
 */
import type { StatementOptions } from '@marwinto/shared/bridge';
import { safeAdd } from '@marwinto/shared/money';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { openShop } from '@marwinto/tools/shop';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import {
  PartnerArFlow,
  ProductSku,
  SalesExchange,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
} from '../database/index.ts';
import { CUSTOMER, SHOP, TENANT } from '../database/testing/shop.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { executeFinanceWriteCommand } from '../finance/index.ts';
import { MANAGER, StockRoom, SUPPLIER } from '../inventory/testing/index.ts';
import { PartnerStatements, readRankedProductBills } from './finance-partners.ts';
import { PartnerReportService } from './service.ts';

const customer = { tenantId: TENANT, shopId: SHOP, partnerType: 'customer', partnerId: CUSTOMER } as const;
/**
 * Takes over tenant and shop from the customer and replaces the type and the id together, as one
 * without the other would name no partner.
 */
const supplier = { ...customer, partnerType: 'supplier', partnerId: SUPPLIER } as const;

interface Account {
  readonly partnerType: PartnerType;
  readonly partnerId: string;
  readonly shopId: string;
  /**
   * The mean time of the account's flows, used to cut its history into two periods.
   */
  readonly middle: number;
}

let room: StockRoom;
let bag: string;
let cloth: string;

// The figures below are totals of whole accounts, so bookings left over from another test would
// change them.
beforeEach(async () => {
  room = await StockRoom.open();
  bag = await room.catalogue.addProduct('B1', { costPrice: 10 });
  // Sold by the metre, which allows quantities such as 2.5 and a text with the unit.
  cloth = await room.catalogue.addProduct('C1', { measureUnit: 'm' });
});

/**
 * Goes through the finance command instead of storing rows, because the first test checks how the
 * receipt is spread over what was open.
 */
const receive = (amount: number) =>
  executeFinanceWriteCommand(
    room.database,
    MANAGER,
    { kind: 'createReceipt', input: { customerId: CUSTOMER, amount, paymentMethod: 'cash' } },
    room.runtime,
  );
const pay = (amount: number) =>
  executeFinanceWriteCommand(
    room.database,
    MANAGER,
    { kind: 'createPayment', input: { supplierId: SUPPLIER, amount, paymentMethod: 'cash' } },
    room.runtime,
  );

/** Goods that came back for credit. */
async function giveBack(billNo: string, amount: number) {
  const exchange = { bill_no: billNo, customer_id: CUSTOMER, bill_date: Date.now(), status: 'confirmed' };
  await storeCurrentRows(room.database, SalesExchange, {
    ...exchange,
    event_type: 'created',
    net_amount: -amount,
    return_total_amount: amount,
  });
  await storeCurrentRows(room.database, SalesExchangeReturnDetail, {
    bill_no: billNo,
    line_business_id: billNo,
    product_code: 'B1',
    quantity: 1,
    product_business_id: bag,
    sku_business_id: room.skuOf(bag),
    unit_price: amount,
    amount,
    color_name: '均色',
    size_name: '均码',
  });
}

describe('the statement of a customer', () => {
  it('follows the account from sale to receipt', async () => {
    // A debt of 3 that is older than the sales: its time is 5 milliseconds after the epoch, so the
    // end date of 10 further down includes this event and nothing else.
    await storeCurrentRows(room.database, PartnerArFlow, {
      partner_id: CUSTOMER,
      partner_type: 'customer',
      flow_type: 'adjust',
      amount: 3,
      occurred_at: 5,
      reference_type: 'balance_adjust',
      reference_no: 'ADJ-1',
    });
    await room.buy([{ productBusinessId: bag, quantity: 9, unitPrice: 10 }]);
    const sale = await room.sell([{ productBusinessId: bag, quantity: 2, unitPrice: 20 }]);
    // An odd price of 99 would show at once if the voided sale still counted in any total.
    const voided = await room.sell([{ productBusinessId: bag, quantity: 1, unitPrice: 99 }]);
    await room.void(voided);
    await receive(30);

    const { partnerReports } = room.runtime;
    const summary = await partnerReports.getStatementSummary(customer);
    // The adjustment of 3 and the sale of 40 make an increase of 43, and 43 - 30 leaves 13. The
    // receipt covers the 3 first, so 27 goes to the sale, and 40 - 27 is the 13 that it still
    // awaits. The voided sale is not in the list.
    expect(summary).toMatchObject({
      openingBalance: 0,
      closingBalance: 13,
      periodAccountIncrease: 43,
      periodAccountDecrease: 30,
      periodMoneyIn: 30,
      periodItems: [
        { eventType: 'receipt', linkedDocuments: [{ billNo: sale, amount: 27 }] },
        { eventNo: sale, description: '待收 ¥13', settlementStatus: 'partial', arDelta: 40 },
        { eventNo: 'ADJ-1', arDelta: 3 },
      ],
    });
    expect(summary).not.toHaveProperty('storedValueSummary');
    const before = { ...customer, endDate: new Date(10) };
    // The empty object stands for exactly one event of whatever content.
    expect(await partnerReports.getStatementSummary(before)).toMatchObject({
      closingBalance: 3,
      periodItems: [{}],
    });
  });

  it('is read bit by bit, whatever happens meanwhile', async () => {
    const adjustment = { partner_id: CUSTOMER, partner_type: 'customer', flow_type: 'adjust' } as const;
    // The amount is also the time and the number of the booking, so 5 is the newest and the
    // amounts alone show the order.
    const adjust = (...amounts: readonly number[]) =>
      storeCurrentRows(
        room.database,
        PartnerArFlow,
        ...amounts.map((amount) => ({
          ...adjustment,
          amount,
          reference_no: `ADJ-${amount}`,
          occurred_at: amount,
        })),
      );
    await adjust(1, 2, 3, 4, 5);
    // A new instance has no statement remembered, as after a restart.
    const open = () => new PartnerStatements(room.database, room.runtime.partnerReports);
    // `last` is the final flow of the part, ready to be passed as `after` for the next one.
    const read = async (statements: PartnerStatements, options: StatementOptions) => {
      const { flows, ...view } = await statements.read(MANAGER, customer, options);
      const { periodAccountIncrease: sum, hasMore = false } = view;
      return { amounts: flows.map(({ arDelta }) => arDelta), sum, hasMore, last: flows.at(-1) };
    };
    const statements = open();
    const { last: after, ...newest } = await read(statements, { limit: 2 });
    expect(newest).toEqual({ amounts: [5, 4], sum: 15, hasMore: true });
    // Booked between two parts of the same reading. It must neither shift the older events nor
    // change the sum, which stays 1 + 2 + 3 + 4 + 5 = 15.
    await adjust(6);
    const older = { amounts: [3, 2], sum: 15, hasMore: true };
    expect(await read(statements, { after, limit: 2 })).toMatchObject(older);
    // A process that has started since doesn't know the first part.
    const all = { amounts: [3, 2, 1], sum: 21, hasMore: false };
    // The new instance has to read again, so the sum is now 21 with the 6 included, yet the list
    // still goes on behind the 4.
    expect(await read(open(), { after, limit: 3 })).toMatchObject(all);
    // No event has this id, so the place is found by time: the first event older than 3 is 2.
    const voided = { id: 'voided since', occurredAt: 3 };
    expect(await read(open(), { after: voided })).toMatchObject({ amounts: [2, 1] });
    // Without `after` the reading starts over, and the 6 shows up even in the instance that
    // remembered the old statement.
    expect(await read(statements, { limit: 1 })).toMatchObject({ amounts: [6], sum: 21 });
  });

  it('merges the lines of a document that are the same goods', async () => {
    const piece = { productBusinessId: bag, quantity: 1, unitPrice: 20 };
    const sale = await room.sell([piece, { ...piece, quantity: 2 }]);
    await giveBack('EX-1', 20);
    const { partnerReports } = room.runtime;
    // The two lines of 1 and 2 pieces at the same price become one of 3 pieces, and 3 × 20 gives
    // 60.
    expect(await partnerReports.getCustomerDocumentLines(TENANT, sale, 'sales_order')).toMatchObject([
      { productCode: 'B1', quantity: 3, amount: 60, lineText: '3 × ¥20.00 = ¥60.00' },
    ]);
    // 'EX-2' was never stored. It still gets an entry with an empty list.
    const exchanged = ['EX-1', 'EX-2'];
    const lines = await partnerReports.getCustomerDocumentLinesForBills(TENANT, exchanged, 'sales_exchange');
    expect([...lines]).toMatchObject([
      ['EX-1', [{ side: 'return', quantity: 1 }]],
      ['EX-2', []],
    ]);
  });
});

it('states the account of a supplier', async () => {
  const order = await room.buy([{ productBusinessId: cloth, quantity: 2.5, unitPrice: 40 }], {
    paidAmount: 30,
  });
  const back = await room.sendBack([{ productBusinessId: cloth, quantity: 0.5, unitPrice: 40 }]);
  await pay(25);
  const { partnerReports } = room.runtime;
  // The order is 2.5 × 40 = 100. Against it stand 30 paid at once, 0.5 × 40 = 20 sent back and 25
  // paid later, together 75, which leaves 25. Only the 30 and the 25 are money, hence 55 paid out.
  expect(await partnerReports.getStatementSummary(supplier)).toMatchObject({
    closingBalance: 25,
    periodAccountIncrease: 100,
    periodAccountDecrease: 75,
    periodMoneyOut: 55,
  });
  const [bought] = await partnerReports.getStatements({
    ...supplier,
    filters: { eventTypes: ['purchase_order'] },
  });
  expect(bought).toMatchObject({
    eventNo: order,
    moneyImpact: { amount: 30 },
    goodsImpact: { quantity: 2.5, weighedQuantityText: '2.5 m' },
  });
  // Both numbers are asked for under either type, and the answer must hold just the bill of that
  // type.
  for (const [eventType, billNo, quantity] of [
    ['purchase_order', order, 2.5],
    ['purchase_return', back, 0.5],
  ] as const) {
    const lines = await partnerReports.getSupplierDocumentLinesForBills(TENANT, [order, back], eventType);
    // The second argument of `expect` names the event type in the message if the comparison fails.
    expect([...lines], eventType).toMatchObject([[billNo, [{ productCode: 'C1', quantity }]]]);
  }
  const readLedger = (minAmount: number, searchText?: string) =>
    partnerReports.getLedger({ ...supplier, filters: { minAmount }, searchText });
  // The other entries are 30, 25 and 20, so a lower bound of 31 leaves the purchase alone.
  expect(await readLedger(31)).toMatchObject([
    { title: '进货挂账', categoryLabel: '进货', amountLabel: '欠款增加', displayAmount: 100 },
  ]);
  // The blank in front and the number in lower case must not keep the search from finding the
  // payment made with the order.
  expect(await readLedger(0, ` 订单付款 ${order.toLowerCase()}`)).toMatchObject([
    { categoryLabel: '付款', amountLabel: '欠款减少', amountTone: 'success', rawAmount: 30 },
  ]);
});

it('lists all that moved the accounts of a shop', async () => {
  const { database, tenantId, close } = openShop({ skus: 500, movements: 10_000 });
  // Closes the shop when the test ends, even if an expectation fails before.
  onTestFinished(close);
  const reports = new PartnerReportService(database);
  // Small accounts are left out, so that each one tested has more than 20 flows to divide. The
  // numbers after `group by` refer to the first three columns.
  const accounts = database.storage.all<Account>(
    `select partner_type as partnerType, partner_id as partnerId, shop_id as shopId, avg(occurred_at) as middle
    from partner_ar_flows group by 1, 2, 3 having count(*) > 20`,
    [],
  );
  // Without this, a shop with no such accounts would let the loop below pass without checking
  // anything.
  expect(accounts.length).toBeGreaterThan(10);
  for (const { middle, ...account } of accounts) {
    // An average may have a fraction, which `Date` cuts off. From 10.5 the first period ends at 10
    // and the second begins at 11, so no millisecond is missed or counted twice.
    const [before, since] = [{ endDate: new Date(middle) }, { startDate: new Date(middle + 1) }];
    let balance = 0;
    for (const period of [before, since]) {
      const statement = await reports.getStatementSummary({ tenantId, ...account, ...period });
      const listed = statement.periodItems.map(({ arDelta }) => arDelta);
      // If an event that moved the account were missing from the list or listed twice, the opening
      // balance plus the events would no longer reach the closing balance.
      expect(safeAdd(statement.openingBalance, ...listed)).toBe(statement.closingBalance);
      // The second period has to open with the balance that the first one closed with.
      if (period === since) expect(statement.openingBalance).toBe(balance);
      balance = statement.closingBalance;
    }
  }
});

describe('the trade with a partner', () => {
  it('is ranked by product', async () => {
    // A discount on the whole order: the bags cost 10 × 10 - 10 = 90.
    const order = { discountAmount: 10 };
    await room.buy([{ productBusinessId: bag, quantity: 10, unitPrice: 10 }], order);
    await room.buy([{ productBusinessId: cloth, quantity: 2, unitPrice: 50 }]);
    await room.sendBack([{ productBusinessId: cloth, quantity: 1, unitPrice: 50 }]);
    const { partnerReports } = room.runtime;
    // The type takes the parameters of getProductRanking without the first one, so the helper
    // always asks for the supplier and follows later changes of the signature.
    const codes = async (
      ...options: Parameters<typeof partnerReports.getProductRanking> extends [unknown, ...infer Rest]
        ? Rest
        : never
    ) => (await partnerReports.getProductRanking(supplier, ...options)).map(({ productCode }) => productCode);
    // Ranked by amount unless told otherwise. The cloth counts 2 - 1 = 1 metre and 100 - 50 = 50,
    // and its return is a second document.
    expect(await partnerReports.getProductRanking(supplier)).toMatchObject([
      { productCode: 'B1', quantity: 10, amount: 90, documentCount: 1 },
      { productCode: 'C1', quantity: 1, amount: 50, documentCount: 2 },
    ]);
    expect(await codes('quantity', 1)).toEqual(['B1']);
    // The keyword is found in spite of its blanks and its lower case, and narrows the ranking to
    // the cloth.
    expect(await codes('amount', undefined, ' c1 ')).toEqual(['C1']);
    // The gross amount is 100 + 100 = 200; less the discount of 10 and the return of 50, it leaves
    // 140.
    expect(await partnerReports.getSupplierTradeSummary({ tenantId: TENANT, supplierId: SUPPLIER })).toEqual({
      purchaseQuantity: 12,
      purchaseAmount: 140,
      grossPurchaseAmount: 200,
      discountAmount: 10,
      returnQuantity: 1,
      returnAmount: 50,
      netAmount: 140,
    });
    // The return of 50 is set against the older order, which still awaits 90 - 50 = 40, while the
    // order of the cloth awaits its full 100.
    expect(await partnerReports.getBusinessDocs(supplier)).toMatchObject([
      { title: '采购退货单', subtitle: '冲减应付 ¥50', balanceAmount: 0 },
      { title: '进货单', subtitle: '待付 ¥100', productBusinessIds: [cloth] },
      { title: '进货单', subtitle: '待付 ¥40', primaryQuantity: 10 },
    ]);
  });

  it('counts what a customer gave back', async () => {
    await room.sell([{ productBusinessId: bag, quantity: 3, unitPrice: 20 }]);
    await giveBack('EX-1', 20);
    const { partnerReports, customerSalesReports } = room.runtime;
    // The net amount is 3 × 20 - 20 = 40. The return is counted by its pieces but not as an order.
    expect(await partnerReports.getGoodsSummary(customer)).toMatchObject({
      primaryQuantity: 3,
      returnQuantity: 1,
      netAmount: 40,
      orderCount: 1,
    });
    // Here the returned piece is deducted, 3 - 1 = 2, and the return does count as a document.
    expect(await partnerReports.getProductRanking(customer)).toMatchObject([
      { productBusinessId: bag, quantity: 2, amount: 40, skuCount: 1, documentCount: 2 },
    ]);
    expect(await partnerReports.getBusinessDocs(customer)).toMatchObject([
      { title: '销售退换货', subtitle: '退货', balanceAmount: -20, exchangePieces: { returnQuantity: 1 } },
      { title: '销售单', subtitle: '待收 ¥60' },
    ]);
    // Old lines name their SKU alone, which may be gone.
    await storeCurrentRows(room.database, ProductSku, {
      business_id: 'gone',
      product_business_id: bag,
      is_deleted: true,
    });
    const header = { bill_no: 'old', bill_date: Date.now(), customer_id: CUSTOMER, status: 'confirmed' };
    await storeCurrentRows(room.database, SalesOrder, { ...header, total_amount: 5, final_amount: 5 });
    // The line has neither a product id nor a code, only the SKU that was stored as deleted above.
    await storeCurrentRows(room.database, SalesOrderDetail, {
      bill_no: 'old',
      line_business_id: 'old',
      sku_business_id: 'gone',
      quantity: 1,
      amount: 5,
    });
    // The deleted SKU isn't traced back to the bag. Its own id stands in for the product, so the
    // line is still ranked, with an entry of its own.
    expect(await partnerReports.getProductRanking(customer)).toMatchObject([
      { productBusinessId: bag },
      { productBusinessId: 'gone', documentCount: 1 },
    ]);
    const product = { customerId: CUSTOMER, productBusinessId: bag };
    // The breakdown of the bag stays at 2 pieces and 40, without the 5 of the old line.
    expect(await customerSalesReports.getPartnerSkuBreakdown(TENANT, product)).toMatchObject([
      { quantity: 2, salesAmount: 40 },
    ]);
  });

  it('is opened down to the bills of a product', async () => {
    // Holds two products, of which only the line of 3 bags may remain in the answer.
    const sale = await room.sell([
      { productBusinessId: bag, quantity: 3, unitPrice: 20 },
      { productBusinessId: cloth, quantity: 1, unitPrice: 50 },
    ]);
    // A bill without the bag, which must not appear at all.
    await room.sell([{ productBusinessId: cloth, quantity: 1, unitPrice: 50 }]);
    await giveBack('EX-1', 20);
    // Very old lines name their code alone.
    const old = { bill_no: 'old', bill_date: Date.now(), customer_id: CUSTOMER, status: 'confirmed' };
    await storeCurrentRows(room.database, SalesOrder, { ...old, event_type: 'created', final_amount: 5 });
    // Neither a product id nor a SKU id is given, so the line can be matched to the bag only by
    // its code.
    await storeCurrentRows(room.database, SalesOrderDetail, {
      bill_no: 'old',
      line_business_id: 'old',
      product_code: 'B1',
      quantity: 7,
      amount: 5,
    });
    const { partnerReports } = room.runtime;
    const product = { productBusinessId: bag, productCode: 'B1' };
    const bills = await readRankedProductBills(room.database, MANAGER, partnerReports, {
      ...product,
      partnerType: 'customer',
      partnerId: CUSTOMER,
    });
    // Pairs of bill number and quantities, turned into an object below so that the order of the
    // bills doesn't matter.
    const quantities = bills.map(({ referenceNo, lines = [] }) => [
      referenceNo,
      lines.map(({ quantity }) => quantity),
    ]);
    // toEqual allows no further keys, which proves that the sale of cloth alone was left out.
    expect(Object.fromEntries(quantities)).toEqual({ [sale]: [3], 'EX-1': [1], old: [7] });
  });
});
