import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { safeAdd } from '../money/amount.ts';
import {
  buildSettlementBreakdownFromLedger,
  buildSettlementBreakdownsFromRows,
  netLinkedAllocationFromLedger,
  resolveExclusiveReceiptSale,
  type SettlementLedgerRow,
  sumHeaderBakedLinked,
  sumHeaderBakedLinkedByOrder,
} from './allocation-ledger.ts';
import { embeddedFinancialSourceTable } from './embedded-sources.ts';
import {
  type DocumentSettlementFactsInput,
  deriveDocumentSettlementFacts,
  derivePurchaseOrderStatementFacts,
  deriveSalesExchangeStatementFacts,
  deriveSalesOrderStatementFacts,
} from './settlement-facts.ts';

const row = (fields: Partial<SettlementLedgerRow> = {}): SettlementLedgerRow => ({
  sourceBillNo: 'R1',
  orderTable: 'sales_orders',
  orderBillNo: 'SO-1',
  direction: 'receipt',
  amount: 50,
  orderSequence: null,
  ...fields,
});

describe('the allocations of a document', () => {
  it('are listed by source, those in no header first', () => {
    const rows = [row({ amount: 40, orderSequence: 2 }), row({ sourceBillNo: 'R2', amount: '30' })];
    const r2 = { sourceBillNo: 'R2', amount: 30, kind: 'receipt', decoupledAmount: 30, orderSequence: null };
    const cancelledSources = new Set(['R1']);
    expect(sumHeaderBakedLinked(rows, 'receipt')).toBe(40);
    expect(buildSettlementBreakdownFromLedger(rows, 'receipt')).toStrictEqual({
      linkedAllocations: [r2, { sourceBillNo: 'R1', amount: 40, kind: 'receipt' }],
      linkedTotal: 70,
    });
    expect(buildSettlementBreakdownFromLedger(rows, 'receipt', { cancelledSources })).toStrictEqual({
      linkedAllocations: [r2],
      linkedTotal: 30,
    });
  });

  it.each([
    [[row({ amount: 100 }), row({ amount: -100 })], []],
    [[row({ amount: 100 }), row({ amount: -40 })], [60]],
    [[row({ amount: 20, orderSequence: 1 }), row({ amount: 10 })], [30]],
    [[row({ isDeleted: true }), row({ direction: 'payment' })], []],
    [[row({ direction: null }), row({ amount: 'x' }), row({ amount: null })], [50]],
  ])('add up for each source (%#)', (rows, amounts) => {
    const { linkedAllocations } = buildSettlementBreakdownFromLedger(rows, 'receipt');
    expect(linkedAllocations.map(({ amount }) => amount)).toEqual(amounts);
  });

  it('take the type of a source from the first row that has one', () => {
    const typeOf = (...types: (string | null)[]) =>
      buildSettlementBreakdownFromLedger(
        types.map((sourceType) => row({ sourceType })),
        'receipt',
      ).linkedAllocations[0]?.sourceType;
    expect([typeOf(null, 'receipt'), typeOf('', 'receipt')]).toEqual(['receipt', undefined]);
  });

  it('are told for every document of the ledger', () => {
    const ledgerRows = [row({ orderSequence: 1 }), row({ orderBillNo: 'SO-2', isDeleted: true })];
    expect(sumHeaderBakedLinkedByOrder({ ledgerRows, kind: 'receipt' })).toEqual(
      new Map([
        ['SO-1', 50],
        ['SO-2', 0],
      ]),
    );
    const breakdowns = buildSettlementBreakdownsFromRows({ ledgerRows, kind: 'receipt' });
    expect(breakdowns.get('SO-1')?.linkedTotal).toBe(50);
    expect(breakdowns.get('SO-2')).toEqual({ linkedAllocations: [], linkedTotal: 0 });
  });
});

describe('a receipt', () => {
  it('never has less than nothing allocated', () => {
    const rows = [row(), row({ amount: -60, direction: 'payment' }), row({ sourceBillNo: 'R2' })];
    expect(['R1', 'R2', 'R3'].map((source) => netLinkedAllocationFromLedger(rows, source))).toEqual([
      0, 50, 0,
    ]);
  });

  it.each([
    [[row()], 'SO-1'],
    [[row(), row({ orderBillNo: 'SO-2' })], undefined],
    [[row(), row({ amount: -50 })], undefined],
    [[row(), row({ amount: -50 }), row({ orderBillNo: 'SO-2' })], undefined],
    [[row({ orderTable: 'sales_exchanges' })], undefined],
    [[row({ direction: null })], undefined],
    [[row(), row({ orderBillNo: 'SO-2', isDeleted: true })], 'SO-1'],
  ])('belongs to one sale alone or to none (%#)', (rows, billNo) => {
    expect(resolveExclusiveReceiptSale(rows, 'R1')).toBe(billNo);
  });
});

describe('how a document was settled', () => {
  const sale = {
    kind: 'sales_order',
    documentAmount: 100,
    currentPaidAmount: 60,
    headerBakedLinked: 40,
    embeddedCashRows: [{ amount: 20 }, { amount: 5, isDeleted: true }],
  } as const;
  const linked = (...amounts: number[]) =>
    amounts.map((amount, index) => ({ sourceBillNo: `RC-${index}`, amount }));
  const MISALIGNED = '关联收款金额方向与单据方向不一致，已按单据方向归一';
  const TRUNCATED = '随单收款超出单据金额，已按单据金额截断';
  const LEGACY = '未找到随单收款，按 paidAmount - linked 回退老数据';
  const UNEXPLAINED = '非余额单的已结清标签与真钱合计不一致';

  it('counts money with it, money linked to it and what its header leaves out', () => {
    expect(deriveDocumentSettlementFacts({ ...sale, linkedAllocations: linked(40, 30) })).toStrictEqual({
      settled: 90,
      embeddedCash: 20,
      linkedCash: 70,
      linkedReturnCredit: 0,
      cashSettled: 90,
      balanceSettled: 0,
      netArDelta: 80,
      cashSource: 'receipts',
      warnings: [],
    });
  });

  it.each<[string, Partial<DocumentSettlementFactsInput>, object]>([
    [
      'a reversed receipt',
      { linkedAllocations: linked(30) },
      { settled: 50, cashSettled: 50, netArDelta: 80 },
    ],
    [
      'stored value',
      { paymentMethod: 'balance', currentPaidAmount: 100, headerBakedLinked: 0 },
      {
        settled: 100,
        balanceSettled: 100,
        netArDelta: 0,
        warnings: ['余额单不应有随单收款，已忽略 receipt'],
      },
    ],
    [
      'an old sale without a receipt',
      { currentPaidAmount: 100, headerBakedLinked: 0, embeddedCashRows: [] },
      { embeddedCash: 100, cashSource: 'paid-minus-linked-legacy', netArDelta: 0, warnings: [LEGACY] },
    ],
    [
      'more cash than the sale',
      { currentPaidAmount: 100, headerBakedLinked: 0, embeddedCashRows: [{ amount: 120 }] },
      { embeddedCash: 100, balanceSettled: 0, warnings: [TRUNCATED] },
    ],
    [
      'a header that says more than was received',
      { currentPaidAmount: 100, headerBakedLinked: 0, embeddedCashRows: [{ amount: 80 }] },
      { settled: 100, cashSettled: 80, balanceSettled: 20, warnings: [UNEXPLAINED] },
    ],
    [
      'a refund with a receipt linked to it',
      {
        kind: 'sales_exchange',
        documentAmount: -50,
        currentPaidAmount: 0,
        headerBakedLinked: 0,
        embeddedCashRows: [],
        linkedAllocations: linked(30),
      },
      { linkedCash: -30, settled: -30, netArDelta: -50, warnings: [MISALIGNED] },
    ],
    [
      'an even exchange',
      { kind: 'sales_exchange', documentAmount: 0, linkedAllocations: linked(30) },
      { linkedCash: 30, embeddedCash: 0, warnings: [TRUNCATED, UNEXPLAINED] },
    ],
    [
      'amounts that need rounding',
      { documentAmount: '10.005', currentPaidAmount: 'x', embeddedCashRows: [], headerBakedLinked: 0 },
      { netArDelta: 10.01, settled: 0, cashSource: 'none' },
    ],
  ])('by %s', (_, change, facts) => {
    expect(deriveDocumentSettlementFacts({ ...sale, ...change })).toMatchObject(facts);
  });

  it.each([
    ['sales_order', { sourceBillNo: 'RC-1', sourceType: 'sales_exchange_return' }, true],
    ['sales_order', { sourceBillNo: 'EX-1' }, true],
    ['sales_order', { sourceBillNo: 'EX-1', sourceType: 'receipt' }, false],
    ['sales_order', { sourceBillNo: '', sourceType: 'sales_exchange_return' }, false],
    ['purchase_order', { sourceBillNo: 'PR-1' }, true],
    ['purchase_order', { sourceBillNo: 'EX-1', kind: 'receipt' }, true],
    ['purchase_order', { sourceBillNo: 'EX-1' }, false],
  ] as const)('of a %s tells %j for return credit: %s', (kind, source, isCredit) => {
    const linkedAllocations = [{ ...source, amount: 10 }];
    const facts = deriveDocumentSettlementFacts({ ...sale, kind, linkedAllocations });
    expect([facts.linkedCash, facts.linkedReturnCredit]).toEqual(isCredit ? [0, 10] : [10, 0]);
    expect(facts.settled).toBe(30);
  });

  it('always adds up, with no more cash in a document than its amount', async () => {
    const yuan = fc.integer({ min: -100_000, max: 100_000 }).map((cents) => cents / 100);
    const inputs = fc.record({
      kind: fc.constantFrom('sales_order', 'sales_exchange', 'purchase_order'),
      documentAmount: yuan,
      currentPaidAmount: yuan,
      headerBakedLinked: yuan,
      paymentMethod: fc.constantFrom('cash', 'balance'),
      linkedAllocations: fc.array(fc.record({ sourceBillNo: fc.constantFrom('RC-1', 'EX-1'), amount: yuan })),
      embeddedCashRows: fc.array(fc.record({ amount: yuan })),
    });
    await fc.assert(
      fc.property(inputs, (input) => {
        const facts = deriveDocumentSettlementFacts(input);
        const { embeddedCash, linkedCash, linkedReturnCredit, balanceSettled } = facts;
        expect(safeAdd(embeddedCash, linkedCash, linkedReturnCredit, balanceSettled)).toBe(facts.settled);
        expect(embeddedCash * input.documentAmount).toBeGreaterThanOrEqual(0);
        expect(Math.abs(embeddedCash)).toBeLessThanOrEqual(Math.abs(input.documentAmount));
      }),
    );
  });

  it('is told of a statement by the version that made the document', () => {
    const current = { eventType: 'modified', paidAmount: 60 };
    const created = { eventType: 'created', paidAmount: 20, finalAmount: 100, netAmount: -30 };
    const known = deriveSalesOrderStatementFacts({ created, current }, { headerBakedLinked: 30 });
    expect(known).toMatchObject({ embeddedCash: 20, netArDelta: 80 });
    const older = { ...created, eventType: 'modified', paymentMethod: 'balance' };
    const unknown = derivePurchaseOrderStatementFacts(
      { created: { ...older, paymentMethod: null }, current },
      { headerBakedLinked: 30 },
    );
    expect(unknown.embeddedCash).toBe(30);
    expect(deriveSalesOrderStatementFacts({ created: older, current }).balanceSettled).toBe(60);
    const refund = deriveSalesExchangeStatementFacts({ created: { ...created, paidAmount: -10 }, current });
    expect(refund).toMatchObject({ embeddedCash: -10, netArDelta: -20 });
  });
});

describe('a receipt or payment written with a document', () => {
  it.each([
    ['receipts', 'sales', 'sales_orders'],
    ['receipts', 'sales_cancellation', 'sales_orders'],
    ['receipts', 'sale', 'sales_orders'],
    ['receipts', 'sales_return', null],
    ['receipts', 'sales_exchange_in', 'sales_exchanges'],
    ['receipts', 'sales_exchange_out_cancel', 'sales_exchanges'],
    ['receipts', 'purchase', null],
    ['payments', 'purchase_order', 'purchase_orders'],
    ['payments', 'sales', null],
    ['receipts', '', null],
    ['receipts', undefined, null],
  ])('of %s with the type %s belongs to %s', (table, referenceType, sourceTable) => {
    expect(embeddedFinancialSourceTable(table, referenceType)).toBe(sourceTable);
  });
});
