/*
 * Checks how money is spread over open documents: settlements, return credits, the backfill of
 * unallocated sources, and payments over orders. Worked examples with small round numbers come
 * first, then properties that fast-check tries on generated documents. The settlement examples
 * share two documents, and most of them use a balance that leaves some opening debt beside those.
 * The properties compare in cents and test what has to hold for any input: no document takes more
 * than it has open, and no money appears or disappears between the parts of a plan.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { toCents } from '../money/amount.ts';
import {
  isAllocatableManualSettlement,
  planAutoSettlementAllocation,
  planSelectedSettlementAllocation,
  resolveDefaultSettlementAllocationMode,
  type SettlementAllocationPlan,
  type SettlementCandidate,
  settlementCandidateKey,
} from './allocation-planner.ts';
import {
  buildPartnerBalanceReconciliationSummary,
  planBackfillSettlementAllocations,
  planReturnCreditAllocation,
  type SettlementSource,
} from './credit-planner.ts';
import { allocatePaymentToOrders, clampAllocationAmount } from './payment-allocation.ts';

/**
 * Both dates are the same, so two orders of one day are told apart by bill number alone.
 */
function order(billNo: string, billDate: string, unpaidAmount: number): SettlementCandidate {
  return {
    id: `id-${billNo}`,
    billNo,
    orderTable: 'sales_orders',
    billDate,
    createdAt: billDate,
    unpaidAmount,
  };
}

/**
 * Together they have 350 open, so a partner balance of 500 leaves an opening debt of 150. A is the
 * older one.
 */
const A = order('A', '2026-01-01', 100);
const B = order('B', '2026-01-02', 250);

/** Short rows read better than whole plans. */
function linesOf(plan: Pick<SettlementAllocationPlan, 'allocations'>) {
  return plan.allocations.map((line) => [line.billNo, line.allocatedAmount, line.unpaidAfter]);
}

describe('an automatic settlement', () => {
  it('covers the opening debt, then the oldest documents', () => {
    // The candidates are passed newest first to show that the planner sorts them. Of the 300, 150
    // goes to the opening debt, 100 settles A, and the last 50 leaves 200 open on B.
    const plan = planAutoSettlementAllocation({ amount: 300, partnerBalance: 500, candidates: [B, A] });
    expect(linesOf(plan)).toEqual([
      ['A', 100, 0],
      ['B', 50, 200],
    ]);
    expect(plan).toMatchObject({
      openingDebtRemaining: 150,
      coveredOpeningDebt: 150,
      allocatedDocsTotal: 150,
      fullySettledCount: 1,
      partiallySettledCount: 1,
      unallocatedExcess: 0,
      projectedPartnerBalance: 200,
    });
  });

  // Each row gives the balance, the amount and the fields to compare, with A's 100 as the only
  // open document. They cover an overpayment of 50, a partner already in advance, a negative
  // amount that counts as 0, and half a cent that rounds up and leaves 0.01 over.
  it.each([
    [100, 150, { unallocatedExcess: 50, projectedPartnerBalance: -50, coveredOpeningDebt: 0 }],
    [-20, 10, { unallocatedExcess: 0, projectedPartnerBalance: -30, allocatedDocsTotal: 10 }],
    [100, -5, { amount: 0, allocations: [], projectedPartnerBalance: 100 }],
    [100, 100.005, { amount: 100.01, unallocatedExcess: 0.01 }],
  ])('with a balance of %d and an amount of %d', (partnerBalance, amount, expected) => {
    expect(planAutoSettlementAllocation({ amount, partnerBalance, candidates: [A] })).toMatchObject(expected);
  });

  it('takes documents of one moment by bill number, and undated ones first', () => {
    // The amount of 9 exceeds the 3 that is open, so each document gets a line and the lines show
    // the whole order.
    const candidates = [order('3', '2026-01-01', 1), order('2', '2026-01-01', 1), order('9', '', 1)];
    const plan = planAutoSettlementAllocation({ amount: 9, partnerBalance: 0, candidates });
    expect(plan.allocations.map(({ billNo }) => billNo)).toEqual(['9', '2', '3']);
  });
});

describe('a settlement of selected documents', () => {
  // The partner's balance stays at 500, so the 150 of opening debt is there in each case and
  // counts towards the selection only when asked for.
  const select = (amount: number, orders: readonly SettlementCandidate[], includeOpeningDebt = false) =>
    planSelectedSettlementAllocation({
      amount,
      partnerBalance: 500,
      candidates: [A, B],
      selection: { orderKeys: orders.map(settlementCandidateKey), includeOpeningDebt },
    });

  it('leaves what was not selected alone, and asks for more when the selection falls short', () => {
    // B can take 250 of the 300. The other 50 is both the excess and what is still to be selected,
    // as A remains open.
    const plan = select(300, [B]);
    expect(linesOf(plan)).toEqual([['B', 250, 0]]);
    expect(plan).toMatchObject({
      unallocatedExcess: 50,
      missingAmount: 50,
      canSubmit: false,
      error: '所选未结金额不足，还需选择 ¥50.00',
    });
  });

  it('asks for what else is open, the opening debt included', () => {
    // A and the opening debt make 250, which is 50 short of 300.
    expect(select(300, [A], true).error).toBe('所选未结金额不足，还需选择 ¥50.00');
    // Both documents are selected, but the opening debt isn't, so the selection is incomplete: 600
    // less 350 leaves 250 to ask for.
    expect(select(600, [A, B]).error).toBe('所选未结金额不足，还需选择 ¥250.00');
  });

  it('keeps an excess as an advance once everything is selected', () => {
    // Everything open comes to 500, so there is nothing more to ask for and 100 of the 600 stays
    // over.
    expect(select(600, [A, B], true)).toMatchObject({
      canSubmit: true,
      allSelected: true,
      unallocatedExcess: 100,
    });
  });

  it('names the documents that the amount did not reach', () => {
    // B comes first in the selection, yet A is older and uses up the 100. An empty document
    // doesn't block submitting.
    expect(select(100, [B, A])).toMatchObject({ canSubmit: true, zeroAllocationKeys: ['sales_orders:B'] });
  });

  // In the first two rows the amount is valid and the keys are at fault: one repeated, one
  // matching no candidate. In the last two the selection is valid and the amount is at fault.
  it.each([
    ['a document selected twice', 100, [A, A], '所选单据已变化，请重新选单'],
    ['a document that is gone', 100, [A, order('C', '', 1)], '所选单据已变化，请重新选单'],
    ['no amount', 0, [A], '请先填写有效收付款金额'],
    ['an amount that is no number', Number.NaN, [A], '请先填写有效收付款金额'],
  ])('refuses %s', (_, amount, orders, error) => {
    expect(select(amount, orders)).toMatchObject({ canSubmit: false, error });
  });
});

it('allocates only what a user received or paid by hand', () => {
  const receipt = {
    direction: 'receipt',
    referenceType: 'manual_receipt',
    amount: 50,
    isCancelled: false,
  } as const;
  // The empty change proves that the base receipt is accepted; the others alter one field each, so
  // each refusal has one cause. The payment fails because its reference type is still that of a
  // receipt.
  const changes = [
    {},
    { receiptKind: 'stored_value_top_up' },
    { amount: 0 },
    { referenceType: 'sales' },
    { direction: 'payment' as const },
    { isCancelled: true },
  ];
  expect(changes.map((change) => isAllocatableManualSettlement({ ...receipt, ...change }))).toEqual([
    true,
    false,
    false,
    false,
    false,
    false,
  ]);
  // Leaving retailMode out also covers the case where the flag is undefined.
  const mode = (direction: 'receipt' | 'payment', retailMode?: boolean, hasHandoffOrders = false) =>
    resolveDefaultSettlementAllocationMode({ direction, retailMode, hasHandoffOrders });
  expect([
    mode('receipt'),
    mode('receipt', true),
    mode('payment', true),
    mode('payment', false, true),
  ]).toEqual(['auto', 'manual', 'auto', 'manual']);
});

describe('the credit of a return', () => {
  // Each row gives the credit, the preferred bill, the expected lines and the excess. The spaces
  // around B are ignored, so it takes 50 before the older A takes 70. Without a preference, or
  // with one that matches no document, the oldest comes first. A negative credit allocates
  // nothing.
  it.each([
    [
      120,
      ' B ',
      [
        ['B', 50, 0],
        ['A', 70, 30],
      ],
      0,
    ],
    [
      200,
      undefined,
      [
        ['A', 100, 0],
        ['B', 50, 0],
      ],
      50,
    ],
    [30, 'gone', [['A', 30, 70]], 0],
    [-5, 'B', [], 0],
  ])('of %d with the preferred bill %s', (creditAmount, preferredOrderBillNo, lines, excess) => {
    const candidates = [order('B', '2026-01-02', 50), A];
    const plan = planReturnCreditAllocation({ creditAmount, preferredOrderBillNo, candidates });
    expect(linesOf(plan)).toEqual(lines);
    expect(plan.unallocatedExcess).toBe(excess);
  });
});

describe('the backfill of unallocated money', () => {
  function source(billNo: string, billDate: string, amount: number, more: Partial<SettlementSource> = {}) {
    return {
      billNo,
      sourceBillNo: billNo,
      billDate,
      createdAt: billDate,
      amount,
      allocatedAmount: 0,
      ...more,
    };
  }
  // These have 500 open in total, and A is again the older one although it is listed second.
  const candidates = [order('B', '2026-01-03', 300), order('A', '2026-01-01', 200)];
  const stepsOf = (sources: readonly SettlementSource[], partnerBalance = 300) => {
    const plan = planBackfillSettlementAllocations({ partnerBalance, sources, candidates });
    return plan.steps.map((step) => [step.sourceBillNo, step.orderBillNo, step.amount, step.fullySettled]);
  };

  it('links the oldest money to the oldest documents, never below what the partner owes', () => {
    // R2 has 80 left and R1 has 150, which makes 230; the stored-value top-up is left out despite
    // being the oldest and largest. Of the 500 unpaid, the partner owes 300, so the cap is 200: R1
    // gives its 150 to A, and R2 adds the 50 that settles it.
    const sources = [
      source('R2', '2026-01-04', 100, { allocatedAmount: 20 }),
      source('R1', '2026-01-02', 150),
      source('TOP', '2026-01-01', 999, { receiptKind: 'stored_value_top_up' }),
    ];
    expect(planBackfillSettlementAllocations({ partnerBalance: 300, sources, candidates })).toMatchObject({
      cap: 200,
      totalUnallocatedSources: 230,
      totalUnpaidDocs: 500,
      totalAllocated: 200,
      settledOrderCount: 1,
    });
    expect(stepsOf(sources)).toEqual([
      ['R1', 'A', 150, false],
      ['R2', 'A', 50, true],
    ]);
    // With 500 owed against 500 unpaid, there is nothing to link, whatever the sources still hold.
    expect(stepsOf(sources, 500)).toEqual([]);
  });

  it('settles the document that a return was made against first', () => {
    // The balance of 0 keeps the cap out of the way. B takes its 300 first although A is older,
    // and A gets the 50 that is left.
    const sources = [source('X', '2026-01-04', 350, { preferredOrderBillNo: 'B' })];
    expect(stepsOf(sources, 0)).toEqual([
      ['X', 'B', 300, true],
      ['X', 'A', 50, false],
    ]);
  });

  // Each row gives the balance, the unpaid total and the unallocated sources. The gap is the
  // balance less the unpaid total: a positive one is opening debt, a negative one is explained by
  // the sources first and by other credit for the rest. In the third row, sources of 250 explain
  // part of a gap of -300 and leave 50, while 200 can be reconciled, as much as is unpaid.
  it.each([
    [
      300,
      500,
      230,
      { gapAmount: -200, unallocatedSourcePart: 200, otherCreditOrReturnPart: 0, reconcilableAmount: 200 },
    ],
    [
      500,
      350,
      100,
      { gapAmount: 150, openingDebtPart: 150, unallocatedSourcePart: 0, reconcilableAmount: 0 },
    ],
    [
      -100,
      200,
      250,
      { gapAmount: -300, unallocatedSourcePart: 250, otherCreditOrReturnPart: 50, reconcilableAmount: 200 },
    ],
    [80, 80, 10, { hasGap: false, gapAmount: 0, unallocatedSourcePart: 0, reconcilableAmount: 0 }],
  ])(
    'explains a balance of %d against %d unpaid',
    (partnerBalance, totalUnpaidDocs, totalUnallocatedSources, parts) => {
      expect(
        buildPartnerBalanceReconciliationSummary({
          partnerBalance,
          totalUnpaidDocs,
          totalUnallocatedSources,
        }),
      ).toMatchObject(parts);
    },
  );
});

describe('whatever the documents and their order', () => {
  // The bounds are in cents, so 5000 means 50.00. Drawing whole cents keeps amounts with fractions
  // of a cent out of the properties.
  const yuan = (min: number, max: number) => fc.integer({ min, max }).map((cents) => cents / 100);
  // Five days for up to eight documents make equal dates common, which puts the order by bill
  // number to the test.
  const day = fc.integer({ min: 1, max: 5 }).map((date) => `2026-01-0${date}`);
  // Unpaid amounts may be negative, and the index keeps bill numbers unique, which the lookups by
  // bill number rely on.
  const anyOrders = fc
    .array(fc.tuple(day, yuan(-500, 5000)), { maxLength: 8 })
    .map((rows) => rows.map(([date, unpaid], index) => order(`O${index}`, date, unpaid)));
  const amount = yuan(-100, 20_000);
  const balance = yuan(-10_000, 30_000);

  // Adding in cents avoids the drift of decimal fractions, where 0.1 and 0.2 don't make exactly
  // 0.3.
  const total = (amounts: readonly number[]) => amounts.reduce((sum, each) => sum + toCents(each), 0);
  // An unknown bill has 0 open, so any allocation to it fails the check below.
  const openOf = (orders: readonly SettlementCandidate[], billNo: string) =>
    Math.max(0, toCents(orders.find((each) => each.billNo === billNo)?.unpaidAmount ?? 0));

  function expectWithinOpenAmounts(
    orders: readonly SettlementCandidate[],
    allocated: readonly { readonly billNo: string; readonly amount: number }[],
  ) {
    // Grouped by document because a backfill can pay one document from several sources, each part
    // of which would pass alone while the sum is too much.
    for (const [billNo, lines] of Map.groupBy(allocated, (line) => line.billNo)) {
      const cents = total(lines.map((line) => line.amount));
      expect(cents).toBeGreaterThan(0);
      expect(cents).toBeLessThanOrEqual(openOf(orders, billNo));
    }
  }
  const amountsOf = ({ allocations }: Pick<SettlementAllocationPlan, 'allocations'>) =>
    allocations.map(({ billNo, allocatedAmount }) => ({ billNo, amount: allocatedAmount }));

  it('a settlement accounts for its whole amount', async () => {
    // Both arrays come from the same orders: the first is a part of them in any order, the second
    // all of them rearranged.
    const scenario = anyOrders.chain((orders) =>
      fc.tuple(
        fc.constant(orders),
        fc.shuffledSubarray(orders),
        fc.shuffledSubarray(orders, { minLength: orders.length }),
      ),
    );
    await fc.assert(
      fc.property(
        scenario,
        amount,
        balance,
        fc.boolean(),
        ([candidates, chosen, shuffled], paid, owed, opening) => {
          const params = { amount: paid, partnerBalance: owed, candidates };
          const selection = { orderKeys: chosen.map(settlementCandidateKey), includeOpeningDebt: opening };
          const auto = planAutoSettlementAllocation(params);
          // The selection may hold documents with nothing open, which makes it stale. The plan
          // still carries its allocations then, and those are what is checked here, not whether it
          // can be submitted.
          const selected = planSelectedSettlementAllocation({ ...params, selection });
          for (const plan of [auto, selected]) {
            expectWithinOpenAmounts(candidates, amountsOf(plan));
            const allocated = total(amountsOf(plan).map((line) => line.amount));
            expect(toCents(plan.allocatedDocsTotal)).toBe(allocated);
            expect(toCents(plan.amount)).toBe(
              toCents(plan.coveredOpeningDebt) + allocated + toCents(plan.unallocatedExcess),
            );
            expect(plan.coveredOpeningDebt).toBeLessThanOrEqual(plan.openingDebtRemaining);
          }
          expect(
            selected.allocations.every((line) => selection.orderKeys.includes(settlementCandidateKey(line))),
          ).toBe(true);
          // The same documents in another order must give an identical plan. That holds because
          // unique bill numbers leave no ties in the sort.
          expect(planAutoSettlementAllocation({ ...params, candidates: shuffled })).toEqual(auto);
        },
      ),
    );
  });

  it('a return credit accounts for its whole amount', async () => {
    // The preferred number goes up to 8 while the orders end at O7 at the latest, so a preference
    // without a document comes up too.
    await fc.assert(
      fc.property(anyOrders, amount, fc.nat(8), (candidates, creditAmount, preferred) => {
        const plan = planReturnCreditAllocation({
          creditAmount,
          preferredOrderBillNo: `O${preferred}`,
          candidates,
        });
        expectWithinOpenAmounts(candidates, amountsOf(plan));
        expect(total([plan.allocatedDocsTotal, plan.unallocatedExcess])).toBe(toCents(plan.creditAmount));
      }),
    );
  });

  it('a backfill takes no more than a source has, a document has open, or the cap allows', async () => {
    // The allocated part may be negative or larger than the source's amount.
    const anySources = fc
      .array(fc.tuple(day, yuan(0, 5000), yuan(-100, 3000), fc.nat(8)), { maxLength: 8 })
      .map((rows) =>
        rows.map(([billDate, sourceAmount, allocatedAmount, preferred], index) => ({
          billNo: `R${index}`,
          sourceBillNo: `R${index}`,
          billDate,
          createdAt: billDate,
          amount: sourceAmount,
          allocatedAmount,
          preferredOrderBillNo: `O${preferred}`,
        })),
      );
    await fc.assert(
      fc.property(anyOrders, anySources, balance, (candidates, sources, partnerBalance) => {
        const plan = planBackfillSettlementAllocations({ partnerBalance, sources, candidates });
        expectWithinOpenAmounts(
          candidates,
          plan.steps.map((step) => ({ billNo: step.orderBillNo, amount: step.amount })),
        );
        for (const [billNo, steps] of Map.groupBy(plan.steps, (step) => step.sourceBillNo)) {
          const used = sources.find((each) => each.billNo === billNo);
          // A negative allocated part counts as 0, so it doesn't add to what the source can give.
          const left = toCents(used?.amount ?? 0) - Math.max(0, toCents(used?.allocatedAmount ?? 0));
          expect(total(steps.map((step) => step.amount))).toBeLessThanOrEqual(left);
        }
        // An equality rather than an upper limit, so a backfill that stops too early fails as
        // well.
        expect(plan.totalAllocated).toBe(Math.min(plan.cap, plan.totalUnallocatedSources));
        expect(total(plan.steps.map((step) => step.amount))).toBe(toCents(plan.totalAllocated));
      }),
    );
  });

  it('a payment spread over orders stops at what they owe, and what is paid', async () => {
    await fc.assert(
      fc.property(anyOrders, amount, (orders, payment) => {
        const lines = allocatePaymentToOrders(orders, payment);
        // Orders that get nothing keep their line, and the lines stay in the order passed in,
        // unlike the settlement plans, which sort and leave empty ones out.
        expect(lines.map(({ id }) => id)).toEqual(orders.map(({ id }) => id));
        for (const line of lines)
          expect(toCents(line.allocatedAmount)).toBeLessThanOrEqual(openOf(orders, line.billNo));
        const owed = orders.reduce((sum, { billNo }) => sum + openOf(orders, billNo), 0);
        // The total must reach the smaller of the payment and what is owed; a negative payment
        // counts as 0.
        expect(total(lines.map((line) => line.allocatedAmount))).toBe(
          Math.min(Math.max(0, toCents(payment)), owed),
        );
      }),
    );
  });

  it('allocations chained onto one document never pay it more than once', async () => {
    await fc.assert(
      fc.property(yuan(0, 5000), fc.array(yuan(-100, 3000)), (finalAmount, requests) => {
        // Each result feeds the next call, as when several sources pay one document in turn.
        // Starting from 0, the clamped amounts must add up to the final paid amount, negative
        // requests included.
        let paid = 0;
        const allocated = requests.map((request) => {
          const result = clampAllocationAmount(request, paid, finalAmount);
          paid = result.newPaidAmount;
          return result.clampedAmount;
        });
        expect(total(allocated)).toBe(toCents(paid));
        expect(paid).toBeLessThanOrEqual(finalAmount);
      }),
    );
  });
});
