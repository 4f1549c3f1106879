import { DatabaseSync } from 'node:sqlite';
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { toCents } from '../money/amount.ts';
import {
  allocatePurchaseReportAmounts,
  allocateSalesReportAmounts,
  type ReportAmountLine,
  ReportDataError,
  type ReportLine,
  reportSqlDocumentValidation,
  reportSqlHeaderNetCents,
} from './amount-allocation.ts';

const DOCUMENT = { tenantId: 'T', billNo: 'B' };
const NO_SALES = { orders: [], orderDetails: [], exchanges: [], outDetails: [], returnDetails: [] };

function lines(prefix: string, amounts: readonly number[]): ReportLine[] {
  return amounts.map((amount, index) => ({ ...DOCUMENT, lineBusinessId: `${prefix}${index}`, amount }));
}

function order(amounts: readonly number[], discountAmount: number, change: object = {}) {
  const total = amounts.reduce((sum, amount) => sum + toCents(amount), 0);
  const header = {
    ...DOCUMENT,
    totalAmount: total / 100,
    discountAmount,
    finalAmount: (total - toCents(discountAmount)) / 100,
    ...change,
  };
  return { ...NO_SALES, orders: [header], orderDetails: lines('d', amounts) };
}

function exchange(
  out: readonly number[],
  back: readonly number[],
  discountAmount: number,
  netAmount: number,
) {
  const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);
  const header = {
    ...DOCUMENT,
    outTotalAmount: sum(out),
    returnTotalAmount: sum(back),
    discountAmount,
    netAmount,
  };
  return {
    ...NO_SALES,
    exchanges: [header],
    outDetails: lines('x', out),
    returnDetails: lines('x', back),
  };
}

const amountsOf = (allocated: readonly ReportAmountLine[]) =>
  allocated.map(({ grossAmount, discountAmount, netAmount }) => [grossAmount, discountAmount, netAmount]);

describe('an order discount', () => {
  it.each([
    [[33.33, 33.33, 33.34], 10, [3.33, 3.33, 3.34]],
    [[10, 20, -5, 0], 0.07, [0.02, 0.05, 0, 0]],
    [[50, -50], 10, [10, 0]],
    [[10.005], 0, [0]],
    [[], 0, []],
  ])('of lines %j and %s is shared as %j', (amounts, discount, shares) => {
    const { orderDetails } = allocateSalesReportAmounts(order(amounts, discount));
    expect(orderDetails.map(({ discountAmount }) => discountAmount)).toEqual(shares);
  });

  it('gives the odd cent to the lower id and keeps the order of the lines', () => {
    const sale = order([50, 50], 0.01);
    const [first, second] = lines('', [50, 50]);
    const orderDetails = [
      { ...first, lineBusinessId: 'b' },
      { ...second, lineBusinessId: 'a' },
    ] as ReportLine[];
    const result = allocateSalesReportAmounts({ ...sale, orderDetails });
    expect(result.orderDetails.map(({ source }) => source)).toEqual(orderDetails);
    expect(result.orderDetails[0]?.source).toBe(orderDetails[0]);
    expect(result.orderDetails.map(({ discountAmount }) => discountAmount)).toEqual([0, 0.01]);
  });

  it('adds up to the cent, each share within a cent of its exact part', async () => {
    const cents = fc.integer({ min: -1_000_000, max: 100_000_000_000 });
    await fc.assert(
      fc.property(
        fc.array(cents, { minLength: 1, maxLength: 12 }),
        fc.double({ min: 0, max: 1, noNaN: true }),
        (all, part) => {
          const positive = all.reduce((sum, value) => sum + Math.max(0, value), 0);
          const discount = Math.floor(positive * part);
          const sale = order(
            all.map((value) => value / 100),
            discount / 100,
          );
          const { orderDetails, netAmount, discountAmount } = allocateSalesReportAmounts(sale);
          expect(toCents(discountAmount)).toBe(discount);
          expect(netAmount).toBe(sale.orders[0]?.finalAmount);
          orderDetails.forEach((line, index) => {
            const exact = positive && (Math.max(0, all[index] ?? 0) * discount) / positive;
            expect(Math.abs(toCents(line.discountAmount) - exact)).toBeLessThan(1.001);
          });
        },
      ),
    );
  });
});

it('lets the returned goods carry what the goods handed out cannot', () => {
  const { outDetails, returnDetails, netAmount } = allocateSalesReportAmounts(
    exchange([200], [50], 250, -100),
  );
  expect(amountsOf(outDetails)).toEqual([[200, 200, 0]]);
  expect(amountsOf(returnDetails)).toEqual([[-50, 50, -100]]);
  expect(netAmount).toBe(-100);
});

const supplier = { supplierId: 'S', supplierName: '供应商' };
const purchaseReturn = (totalAmount: number) => ({
  orders: [],
  orderDetails: [],
  returns: [{ ...DOCUMENT, ...supplier, totalAmount }],
  returnDetails: lines('r', [150, 50]),
});

it('counts purchase returns down', () => {
  const { returnDetails, netAmount } = allocatePurchaseReportAmounts(purchaseReturn(200));
  expect(amountsOf(returnDetails)).toEqual([
    [-150, 0, -150],
    [-50, 0, -50],
  ]);
  expect(netAmount).toBe(-200);
  expect(() => allocatePurchaseReportAmounts(purchaseReturn(199.99))).toThrow(
    'Report header/details mismatch: purchase return totalAmount',
  );
});

const SALE = order([10], 1);

it.each([
  ['Report requires complete header/detail slices', { ...SALE, orders: undefined }],
  ['Missing report document identity', { ...SALE, orders: [{ ...SALE.orders[0], billNo: ' ' }] }],
  ['Duplicate latest report header', { ...SALE, orders: [...SALE.orders, ...SALE.orders] }],
  ['Missing report line business identity', { ...SALE, orderDetails: [{ ...DOCUMENT, amount: 10 }] }],
  ['Duplicate latest report detail', { ...SALE, orderDetails: [...SALE.orderDetails, ...SALE.orderDetails] }],
  ['Report detail has no scoped header', { ...SALE, orders: [] }],
  [
    'Invalid report money: detail.amount',
    { ...SALE, orderDetails: [{ ...SALE.orderDetails[0], amount: '10' }] },
  ],
  ['Invalid report money: finalAmount', order([10], 1, { finalAmount: null })],
  ['Report header/details mismatch: totalAmount', order([10], 1, { totalAmount: 10.01 })],
  ['Report header/details mismatch: finalAmount', order([10], 1, { finalAmount: 10 })],
  ['Order discount exceeds positive line amounts', order([10, -5], 10.01)],
  ['Negative report discount', order([10], -1)],
  ['Negative exchange discount', exchange([10], [], -1, 11)],
  ['Report header/details mismatch: netAmount', exchange([10], [5], 0, 4)],
  ['Nonzero discount has no positive allocation basis', exchange([200], [], 250, -50)],
  ['Report money exceeds safe integer cents', order([9e13, 9e13], 0, { totalAmount: 9e13 })],
])('refuses: %s', (message, slices) => {
  const allocate = () =>
    allocateSalesReportAmounts(slices as Parameters<typeof allocateSalesReportAmounts>[0]);
  expect(allocate).toThrow(ReportDataError);
  expect(allocate).toThrow(message);
});

it('names the bill that does not add up, for the user too', () => {
  const wrong = order([10], 1, { totalAmount: 10.01 });
  expect(() => allocateSalesReportAmounts(wrong)).toThrow(
    expect.objectContaining({ billNo: 'B', userMessage: '单据 B 的合计与明细不一致，报表无法统计' }),
  );
});

describe('in SQL', () => {
  const database = new DatabaseSync(':memory:');
  const { orderInvalid, exchangeInvalid } = reportSqlDocumentValidation();
  const columns = (record: object) =>
    Object.entries(record)
      .map(
        ([name, value]) =>
          `${value ?? 'NULL'} AS ${name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)}`,
      )
      .join(', ');
  const sums = (alias: string, details: readonly ReportLine[]) => {
    const cents = details.map(({ amount }) => toCents(amount));
    const gross = cents.reduce((sum: number, value) => sum + value, 0);
    const positive = cents.reduce((sum: number, value) => sum + Math.max(0, value), 0);
    const where = details.length === 0 ? ' WHERE 0' : '';
    return ` LEFT JOIN (SELECT ${gross} AS gross, ${positive} AS positiveGross, 0 AS invalid${where}) ${alias} ON 1`;
  };
  const read = (header: object, expression: string, joins: string) => {
    const { tenantId, billNo, ...amounts } = { tenantId: '', billNo: '', ...header };
    return database
      .prepare(`SELECT ${expression} AS value FROM (SELECT ${columns(amounts)}) h ${joins}`)
      .get()?.value;
  };

  it.each([
    ['a discounted order', order([33.33, 66.67], 10)],
    ['an order without lines', order([], 0)],
    ['a missing total', order([10], 0, { totalAmount: null })],
    ['a wrong total', order([10], 0, { totalAmount: 9 })],
    ['a wrong final amount', order([10], 1, { finalAmount: 10 })],
    ['too large a discount', order([10, -5], 10.01)],
    ['a negative discount', order([10], -1)],
    ['an exchange', exchange([200], [50], 250, -100)],
    ['an exchange with nothing to discount', exchange([200], [], 250, -50)],
    ['an exchange discounted to nothing', exchange([200], [], 200, 0)],
    ['an exchange with a wrong net amount', exchange([200], [50], 0, 149)],
  ])('%s is judged as in memory', (_, slices) => {
    let valid = true;
    try {
      allocateSalesReportAmounts(slices);
    } catch {
      valid = false;
    }
    const [sale] = slices.orders;
    const [trade] = slices.exchanges;
    const invalid = sale
      ? read(sale, orderInvalid, sums('d', slices.orderDetails))
      : read(trade ?? {}, exchangeInvalid, sums('o', slices.outDetails) + sums('r', slices.returnDetails));
    expect(invalid).toBe(valid ? 0 : 1);
  });

  it('reads the revenue of a document in cents', () => {
    expect(read({ finalAmount: 19.99 }, reportSqlHeaderNetCents('order'), '')).toBe(1999);
    expect(read({ netAmount: -0.29 }, reportSqlHeaderNetCents('exchange'), '')).toBe(-29);
  });
});
