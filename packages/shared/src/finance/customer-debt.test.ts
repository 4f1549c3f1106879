/*
 * Checks the debt stated around a sale, a receipt or an exchange, then the labels of signed
 * balances, the last line of a sale's payment and the walk-in phone. The debt cases share a fixed
 * set of other flows and add the document's own to it, so an expected amount shows which flows
 * were counted. Times are small millisecond values, where only their order matters.
 */
import { describe, expect, it, vi } from 'vitest';
import {
  calculateDocumentDebt,
  type DebtFlow,
  type DocumentDebtRequest,
  findReceiptAnchor,
  isSalesOrderOwnDocumentFlow,
  isWalkInCustomerPhone,
  resolveSalesOrderPrintSettlement,
} from './customer-debt.ts';
import {
  describeSalesExchangeCurrentBalancePrint,
  resolveSignedArBalanceDisplay,
  resolveSignedArDebtPrint,
  SIGNED_AR_BALANCE_LABELS,
} from './signed-balance.ts';

const at = (ms: number) => new Date(ms);
/**
 * Without `ms` the key is left out altogether, which makes an undated flow.
 */
const flow = (referenceType: string, referenceNo: string, amount: number, ms?: number): DebtFlow => ({
  referenceType,
  referenceNo,
  amount,
  ...(ms !== undefined && { occurredAt: at(ms) }),
});

describe('what a customer owed before a document', () => {
  const sale = { kind: 'sales_order', billNo: 'SO-1', openingArDelta: 30 } as const;
  // With a cutoff of 10, SO-0 at 9 counts and SO-2 at exactly 10 doesn't. The opening adjustment
  // counts although it is dated 99, so the debt before is 500 + 7 = 507.
  const others = [
    flow('adjustment', 'OPEN', 500, 99),
    flow('sales', 'SO-0', 7, 9),
    flow('sales', 'SO-2', 1000, 10),
  ];
  // Duplicates become the list of reported counts, and missing the number of calls, so both can be
  // compared as plain values.
  const debtOf = (flows: readonly DebtFlow[], request: DocumentDebtRequest = sale) => {
    const onDuplicate = vi.fn();
    const onMissing = vi.fn();
    const debt = calculateDocumentDebt([...others, ...flows], request, { onDuplicate, onMissing });
    return { ...debt, duplicates: onDuplicate.mock.calls.flat(), missing: onMissing.mock.calls.length };
  };

  // The last column overrides the default of no diagnostics. In the last row the sale's flow
  // exists but is undated: the fallback supplies the time, yet nothing is reported missing.
  it.each([
    ['ends where the sale begins', [flow('sales', 'SO-1', 100, 10)], undefined, {}],
    [
      'leaves out all that the sale did later',
      [flow('sales', 'SO-1', 100, 10), flow('sales_cancellation', 'SO-1', -100, 5)],
      undefined,
      {},
    ],
    [
      'ends at the first of several beginnings',
      [flow('sales', 'SO-1', 60, 12), flow('sales', 'SO-1', 40, 10)],
      undefined,
      { duplicates: [2] },
    ],
    [
      'ends at another time where only a cancellation is left',
      [flow('sales_cancellation', 'SO-1', -100, 5)],
      at(10),
      { missing: 1 },
    ],
    ['ends at another time where the beginning has none', [flow('sales', 'SO-1', 100)], at(10), {}],
  ])('%s', (_, flows, fallbackCutoff, diagnostics) => {
    // The sale adds its `openingArDelta` of 30, not the 100 of its flow: 507 + 30 = 537.
    expect(debtOf(flows, { ...sale, fallbackCutoff })).toStrictEqual({
      previousDebt: 507,
      totalDebt: 537,
      duplicates: [],
      missing: 0,
      ...diagnostics,
    });
  });

  it('needs a time to end at', () => {
    expect(() => debtOf([])).toThrow('Missing document balance cutoff');
    // An invalid Date is still an object and passes the check for a missing cutoff, hence the
    // other error.
    expect(() => debtOf([], { ...sale, fallbackCutoff: at(Number.NaN) })).toThrow('Invalid business date');
  });

  it('is lowered by a receipt, under whatever number its flows name it', () => {
    // Both numbers belong to RC-1. The cancellation at 3 is the earlier flow and sets the cutoff,
    // so SO-0 at 9 drops out and 500 remains.
    const flows = [
      flow('manual_receipt', 'RCT-RC-1', -50, 10),
      flow('auto_receipt_cancellation', 'RCT-CAN-RC-1', 50, 3),
    ];
    const receipt = { kind: 'receipt', billNo: 'RC-1', amount: 50 } as const;
    expect(debtOf(flows, receipt)).toMatchObject({ previousDebt: 500, totalDebt: 450, duplicates: [2] });
    expect(findReceiptAnchor([flow('manual_receipt', 'RC-2', 1, 1)], 'RC-1')).toBeUndefined();
  });

  it.each([
    ['cash', 532],
    ['balance', 512],
  ])('is moved by an exchange paid by %s to %d', (paymentMethod, totalDebt) => {
    // EX-0 is another exchange and counts: 500 + 7 + 5 = 512. Paid in cash, the open 50 - 30 = 20
    // is added to the debt; paid by balance, nothing is, though `currentBalance` is 20 in both
    // cases.
    const flows = [
      flow('sales_exchange_in', 'EX-0', 5, 4),
      flow('sales_exchange_in', 'EX-1', 50, 10),
      flow('sales_exchange_in_cancel', 'EX-1', -50, 20),
    ];
    const exchange = { kind: 'sales_exchange', billNo: 'EX-1', netAmount: '50', paidAmount: 30 } as const;
    expect(debtOf(flows, { ...exchange, paymentMethod })).toMatchObject({
      previousDebt: 512,
      currentBalance: 20,
      totalDebt,
    });
  });

  it('doesn’t take a return for its sale', () => {
    const types = ['sales', 'sale', 'sales_cancellation', 'sales_return', null];
    const own = types.map((referenceType) =>
      isSalesOrderOwnDocumentFlow({ referenceType, referenceNo: 'SO-1' }, 'SO-1'),
    );
    expect(own).toEqual([true, true, true, false, false]);
  });
});

describe('a signed balance', () => {
  const { cumulative, previous } = SIGNED_AR_BALANCE_LABELS;

  it.each([
    [30, 'debt', '累计欠款', 30],
    [-30, 'stored_value', '本店储值余额', 30],
    [0, 'settled', '本店储值余额', 0],
    ['-0', 'settled', '本店储值余额', 0],
    [undefined, 'settled', '本店储值余额', 0],
  ])('of %s is %s: %s %d', (balance, kind, label, displayAmount) => {
    // Zero takes its label from `settled`: the stored-value label with this override, the debt
    // label with the unchanged set.
    const labels = { ...cumulative, settled: 'storedValue' } as const;
    expect(resolveSignedArBalanceDisplay(balance, labels)).toMatchObject({ kind, label, displayAmount });
    expect(resolveSignedArBalanceDisplay(0, cumulative).label).toBe('累计欠款');
  });

  it.each([
    [-30, true, '上次欠款', -30, '本次结余', 30],
    [-30, false, '上次余额', 30, '本次余额', 30],
    [0, true, '上次欠款', 0, '本次结余', 0],
    [0, undefined, '上次欠款', 0, '本次余额', 0],
    [30, true, '上次欠款', 30, '本次欠款', 30],
  ])(
    'of %d prints (legacy %s) as %s %d, an exchange’s own as %s %d',
    (balance, legacySignedDebt, ...lines) => {
      // Each row's last four values are the label and amount of the previous debt, then those of
      // the exchange. The legacy option keeps -30 as a negative debt in the first pair, while the
      // second pair shows 30 either way.
      const options = { legacySignedDebt };
      const printed = [
        resolveSignedArDebtPrint(balance, previous, options),
        describeSalesExchangeCurrentBalancePrint(balance, options),
      ];
      expect(printed.flatMap(({ label, displayAmount }) => [label, displayAmount])).toEqual(lines);
    },
  );
});

// Change needs a total above 0, so 10 paid on a total of 0 ends as a debt of -10.
it.each([
  [100, 120, { changeDue: 20 }],
  [100, 30, { debtAmount: 70 }],
  [100, 100, {}],
  [0, 10, { debtAmount: -10 }],
])('a sale of %d paid with %d ends in %j', (finalAmount, paidAmount, settlement) => {
  const orderUnpaid = finalAmount - paidAmount;
  expect(resolveSalesOrderPrintSettlement({ finalAmount, paidAmount, orderUnpaid })).toEqual(settlement);
});

it('knows the walk-in customer by the exact phone', () => {
  const phones = ['13900000000', ' 13900000000', '', null, undefined];
  expect(phones.map(isWalkInCustomerPhone)).toEqual([true, false, false, false, false]);
});
