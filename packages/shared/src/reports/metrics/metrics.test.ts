import { describe, expect, it } from 'vitest';
import { summarizeFinanceOverviewRows } from './finance-overview.ts';
import { buildSalesOverviewFromCents } from './sales-overview.ts';

describe('the overview of sales', () => {
  const sums = {
    orderCount: 2,
    orderRevenueCents: 100_000,
    exchangeRevenueCents: -10_000,
    orderQuantityTicks: 100_000,
    outQuantityTicks: 20_000,
    returnQuantityTicks: 10_000,
    orderCogsCents: 50_000,
    outCogsCents: 12_000,
    returnCogsCents: 4_000,
  };

  it.each([
    ['takes off what came back', {}, { salesAmount: 900, totalQuantity: 11, profit: 320, profitRate: 35.56 }],
    [
      'shows a loss',
      { orderRevenueCents: 3000, exchangeRevenueCents: 0, orderCogsCents: 4000, outCogsCents: 4000 },
      { profit: -10, profitRate: -33.33 },
    ],
    [
      'has no rate without sales',
      { orderRevenueCents: 0 },
      { salesAmount: -100, profit: -680, profitRate: 0 },
    ],
  ])('%s', (_, change, expected) => {
    expect(buildSalesOverviewFromCents({ ...sums, ...change })).toMatchObject(expected);
  });
});

describe('the overview of money', () => {
  const summarize = (rows: Partial<Parameters<typeof summarizeFinanceOverviewRows>[0]>) =>
    summarizeFinanceOverviewRows({ receipts: [], payments: [], expenses: [], ...rows }, (source) => source);
  const sources = (rows: readonly { readonly source: string; readonly amount: number }[]) =>
    Object.fromEntries(rows.map(({ source, amount }) => [source, amount]));

  it('names where money came from and went to, without what stored value paid', () => {
    const overview = summarize({
      receipts: [
        { amount: 100, paymentMethod: 'balance', referenceType: 'sales' },
        { amount: 100.1, paymentMethod: 'wechat', referenceType: 'sales' },
        { amount: 50, paymentMethod: 'cash', receiptKind: 'stored_value_top_up', referenceType: 'deposit' },
        { amount: -30, paymentMethod: 'cash', referenceType: 'sales_exchange_in' },
        { amount: 0.2 },
      ],
      payments: [{ amount: 20 }, { amount: 7, paymentMethod: 'balance' }],
      expenses: [{ amount: 5 }],
    });
    expect(overview).toMatchObject({ totalIncome: 150.3, totalExpense: 55 });
    expect(sources(overview.incomeBySource)).toEqual({ sales: 100.1, stored_value_top_up: 50, other: 0.2 });
    expect(sources(overview.expenseBySource)).toEqual({ sales_exchange_in: 30, purchase: 20, expense: 5 });
    expect(overview.incomeByPaymentMethod).toEqual([
      { method: 'wechat', methodName: '微信', amount: 100.1 },
      { method: 'cash', methodName: '现金', amount: 50 },
      { method: 'other', methodName: '其他', amount: 0.2 },
    ]);
  });

  it('takes a cancellation back from where the cancelled row was counted', () => {
    const overview = summarize({
      receipts: [
        { amount: 100, referenceType: 'sales' },
        { amount: -30, referenceType: 'sales_exchange_in' },
        { amount: -100, referenceType: 'sales_cancellation' },
        { amount: 30, referenceType: 'sales_exchange_in_cancel' },
      ],
    });
    expect(overview).toEqual({
      totalIncome: 0,
      totalExpense: 0,
      incomeBySource: [],
      expenseBySource: [],
      incomeByPaymentMethod: [],
    });
  });
});
