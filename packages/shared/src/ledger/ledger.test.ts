/*
 * Checks rules that must hold for any document, on randomly drawn sales, exchanges and receipts.
 * The generators derive discounts and payments from the drawn lines so that the compilers accept
 * the result. `effectOf` condenses ledgers into one sum per kind of effect, which is compared with
 * the totals or, after a cancellation, with the state before. Further helpers check that reports
 * agree, whether they add up every row or skip voided ones. Two fixed examples at the end cover
 * shared stock cost and a voided top-up.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  type BusinessEffectRow,
  createInMemoryBusinessValidity,
  projectEffectiveRows,
} from '../documents/voided-effects.ts';
import { calculateMaxRedeemablePoints } from '../finance/points-earning.ts';
import { safeAdd, safeSubtract, sumLineAmounts } from '../money/amount.ts';
import { normalizeZero } from '../money/decimal.ts';
import { addQuantities } from '../money/quantity.ts';
import { calculateBatchInOutStock } from '../stock/movement-sign.ts';
import type { LedgerLineItem } from './detail-rows.ts';
import { compileCancelExchangeLedger, compileExchangeLedger, type ExchangeLedgerInput } from './exchange.ts';
import { compileCancelReceiptLedger, compileLinkedReceiptLedger, compileTopUpLedger } from './receipt.ts';
import type { CompiledLedger } from './rows.ts';
import { compileCancelSaleLedger, compileSaleLedger, type SaleLedgerInput } from './sale.ts';
import { exchange, line, pointsRules, sale } from './testing/documents.ts';

/**
 * Partial, because receipt ledgers and the asset-only baseline lack some of the lists; `effectOf`
 * takes a missing list as empty.
 */
type Ledger = Partial<CompiledLedger>;

/** The combined effect of several ledgers on goods, money and points. */
function effectOf(...ledgers: readonly Ledger[]) {
  const movements = ledgers.flatMap(({ stockMovements = [] }) => stockMovements);
  const assetFlows = ledgers.flatMap(({ assetFlows: flows = [] }) => flows);
  const amountsOf = (rows: 'arFlows' | 'receipts' | 'allocations') =>
    ledgers.flatMap((ledger) => (ledger[rows] ?? []).map(({ amount }) => amount));
  // Stored value and points share one list of flows but are different units, so they're summed
  // apart.
  const deltasOf = (asset: string) =>
    assetFlows.filter(({ assetType }) => assetType === asset).map(({ delta }) => delta);
  return {
    goods: addQuantities(...movements.map(({ quantity }) => quantity)),
    cost: safeAdd(...movements.map(({ totalCost }) => totalCost)),
    owed: safeAdd(...amountsOf('arFlows')),
    received: safeAdd(...amountsOf('receipts')),
    allocated: safeAdd(...amountsOf('allocations')),
    storedValue: safeAdd(...deltasOf('stored_value')),
    points: safeAdd(...deltasOf('points')),
  };
}

/**
 * The effect of no ledgers at all, with 0 in every field.
 */
const nothing = effectOf();

/** A stored-value payment and its points, booked for the customer before the document under test. */
const { assetFlows: earlierAssets } = compileSaleLedger(
  sale({
    billNo: 'SO-0',
    paymentMethod: 'balance',
    retailEnabled: true,
    storedValueBalance: 100,
    paidAmount: 100,
    effectivePointsEnabled: true,
  }),
);
/**
 * The baseline that a cancelled sale or exchange has to return to. Starting from existing assets
 * shows that skipping the flows of one document leaves those of another alone.
 */
const earlier = effectOf({ assetFlows: earlierAssets });

/** What is left of a document and its cancellation, with the stored value and points that the customer then has. */
function effectOfCancelled(table: string, billNo: string, ...ledgers: readonly Ledger[]) {
  // The earlier flows go through the same projection as those under test, so one that is wrongly
  // dropped shows up as a difference from `earlier`.
  const rows = [earlierAssets, ...ledgers.map(({ assetFlows = [] }) => assetFlows)].flat();
  // The cancelled status is what takes the asset flows out of effect, as the compilers write no
  // reversing ones.
  const header = { tenantId: 't1', billNo, status: 'cancelled' };
  const validity = createInMemoryBusinessValidity(new Map([[table, [header]]]));
  const assetFlows = projectEffectiveRows({ table: 'customer_asset_flows', rows, validity });
  // The raw asset flows are emptied and the projected ones added as a ledger of their own;
  // otherwise they would count twice. Stock, money and allocations keep every row and have to
  // cancel out by their sums.
  return effectOf(...ledgers.map((ledger) => ({ ...ledger, assetFlows: [] })), { assetFlows });
}

function expectStockUntouched(...ledgers: readonly Ledger[]): void {
  const movements = ledgers.flatMap(({ stockMovements = [] }) => stockMovements);
  const skus = movements.map(({ skuBusinessId }) => skuBusinessId);
  // Checks incoming and outgoing totals as well as the balance: a reversal counted as a fresh
  // movement would leave the balance at 0 but inflate both totals.
  for (const stock of calculateBatchInOutStock(movements, skus).values()) {
    expect(stock).toStrictEqual({ totalIn: 0, totalOut: 0, current: 0 });
  }
}

/** Some reports add up every row, others skip voided ones: both must find nothing after a cancellation. */
function expectNoneEffective(...ledgers: readonly Ledger[]): void {
  // Asset flows are missing here because they depend on the status of their document, which
  // `effectOfCancelled` covers.
  const rowsByTable = {
    stock_movements: ledgers.flatMap(({ stockMovements = [] }) => stockMovements),
    partner_ar_flows: ledgers.flatMap(({ arFlows = [] }) => arFlows),
    receipts: ledgers.flatMap(({ receipts = [] }) => receipts),
  };
  // No document headers are given, so the originals have to drop out on account of the cancelling
  // rows alone.
  const validity = createInMemoryBusinessValidity(new Map());
  for (const [table, rows] of Object.entries(rowsByTable)) {
    expect(projectEffectiveRows<BusinessEffectRow>({ table, rows, validity })).toStrictEqual([]);
  }
}

function deepFreeze<Value>(value: Value): Value {
  // Skipping what is already frozen saves work on shared objects and ends the recursion on cycles.
  // It also means that an object frozen beforehand isn't searched for unfrozen parts.
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(deepFreeze);
  }
  return value;
}

/** A ledger depends on its input alone and leaves it as it was. */
function compile<Input, Compiled>(compiler: (input: Input) => Compiled, input: Input): Compiled {
  // Freezing makes a write to the input throw, since modules run in strict mode. The second run on
  // the same input has to give an equal ledger, which rules out state kept between calls.
  const ledger = compiler(deepFreeze(input));
  expect(compiler(input)).toStrictEqual(ledger);
  return ledger;
}

const percent = fc.integer({ min: 0, max: 100 });
/**
 * Rounds down to whole cents so that a part can't exceed its amount: half of 10.01 is 500.5 cents
 * and gives 5.00, and a share of 100 gives the full 10.01.
 */
const partOf = (amount: number, share: number) => Math.floor(Math.round(amount * 100) * (share / 100)) / 100;

/**
 * Counted goods come in whole numbers and may be priced by the pack, with or without a pack ratio.
 */
const pieces = fc.record({
  measureUnit: fc.constant(null),
  quantity: fc.integer({ min: 1, max: 500 }),
  isPackPrice: fc.boolean(),
  packRatio: fc.constantFrom(null, 12),
});
/**
 * Weighed goods have up to four decimals: 12345 ticks are 1.2345 kg, and the range runs from
 * 0.0001 to 1000.
 */
const measured = fc.record({
  measureUnit: fc.constant('kg'),
  quantity: fc.integer({ min: 1, max: 1e7 }).map((ticks) => ticks / 1e4),
});
/**
 * From 0 to 500 with up to eight decimals, so line amounts often need rounding, and goods given
 * away for nothing are covered too.
 */
const price = fc.integer({ min: 0, max: 5e10 }).map((ticks) => ticks / 1e8);
/**
 * With three SKUs for up to 12 lines, repeats are common, and with four or more lines certain;
 * that exercises the cost shared between lines of one SKU.
 */
const items: fc.Arbitrary<LedgerLineItem[]> = fc.array(
  fc
    .tuple(
      fc.oneof(pieces, measured),
      fc.record({
        skuBusinessId: fc.constantFrom('a', 'b', 'c'),
        unitPrice: price,
        costPrice: price,
        preciseCost: fc.option(fc.constant({ inventoryValue: 1234.56, inventoryQty: 77.7 }), {
          nil: undefined,
        }),
      }),
    )
    .map(([goods, fields]) => line({ ...fields, ...goods })),
  { minLength: 1, maxLength: 12 },
);

/**
 * The amounts are worked out in order, each from the one before: total, manual discount, points,
 * final amount, payment. Drawing them independently would mostly give sales that the settlement
 * check refuses.
 */
const sales: fc.Arbitrary<SaleLedgerInput> = fc
  .record({
    items,
    settlement: fc.constantFrom('account', 'cash', 'balance'),
    discount: percent,
    points: percent,
    paid: percent,
  })
  .map((drawn) => {
    const totalAmount = sumLineAmounts(drawn.items);
    const discountAmount = partOf(totalAmount, drawn.discount);
    const postManualDiscountAmount = safeSubtract(totalAmount, discountAmount);
    // Far more than a sale can use, so the amount due is meant to limit redemption, not the
    // customer's points.
    const availablePoints = 1e6;
    const { maxGroups } = calculateMaxRedeemablePoints({
      postManualDiscountAmount,
      availablePoints,
      rules: pointsRules,
    });
    // Takes a share of the permitted groups, rounded down because points are redeemed in whole
    // groups: 50 percent of 7 groups gives 3.
    const groups = Math.floor((maxGroups * drawn.points) / 100);
    // Each redeemed group takes 1 off the price.
    const finalAmount = safeSubtract(postManualDiscountAmount, groups);
    // Just a sale on account may be paid in part. The other two are retail sales, which have to be
    // settled in full.
    const onAccount = drawn.settlement === 'account';
    // The stored balance equals the final amount, so a payment by `balance` sits right at the
    // limit of what is allowed.
    return sale({
      items: drawn.items,
      retailEnabled: !onAccount,
      paymentMethod: onAccount ? 'wechat' : drawn.settlement,
      discountAmount,
      paidAmount: onAccount ? partOf(finalAmount, drawn.paid) : finalAmount,
      storedValueBalance: finalAmount,
      effectivePointsEnabled: true,
      availablePointsBefore: availablePoints,
      requestedPointsUsed: groups * pointsRules.redeemPoints,
    });
  });

describe('any sale', () => {
  it('adds up to its totals to the cent', async () => {
    await fc.assert(
      fc.property(sales, (input) => {
        const ledger = compile(compileSaleLedger, input);
        const { totals, details } = ledger;
        const { finalAmount, paidAmount } = totals;
        const usesStoredValue = input.paymentMethod === 'balance';
        expect(safeAdd(...details.map(({ amount }) => amount))).toBe(totals.totalAmount);
        expect(safeSubtract(totals.totalAmount, totals.discountAmount)).toBe(finalAmount);
        // With stored value the sale touches neither account nor receipts; otherwise the account
        // keeps what is unpaid, such as 30 after paying 70 of 100. `safeSubtract(0, …)` stands in
        // for a minus sign because negating 0 gives -0, which strict equality tells apart from 0.
        expect(effectOf(ledger)).toStrictEqual({
          goods: -totals.totalQuantity,
          cost: safeSubtract(0, safeAdd(...details.map(({ totalCost }) => totalCost))),
          owed: usesStoredValue ? 0 : safeSubtract(finalAmount, paidAmount),
          received: usesStoredValue ? 0 : paidAmount,
          allocated: 0,
          storedValue: usesStoredValue ? safeSubtract(0, finalAmount) : 0,
          points: totals.pointsEarned - totals.pointsUsed,
        });
      }),
    );
  });

  it('leaves nothing behind when it is cancelled', async () => {
    await fc.assert(
      fc.property(sales, (input) => {
        const ledger = compileSaleLedger(input);
        // Puts together what a stored sale would supply: the totals are spread after the input so
        // that the booked amounts win over the requested ones, and the details are those compiled
        // before.
        const cancellation = compile(compileCancelSaleLedger, {
          ...input,
          ...ledger.totals,
          embeddedPaidAmount: ledger.totals.paidAmount,
          details: ledger.details,
          cancelledBy: 'u2',
          cancelledAt: new Date('2024-03-07T02:00:00Z'),
        });
        const left = effectOfCancelled('sales_orders', input.billNo, ledger, cancellation);
        // Compared with `earlier` and not with `nothing`, as the customer's earlier stored value
        // and points have to survive.
        expect(left).toStrictEqual(earlier);
        expectStockUntouched(ledger, cancellation);
        expectNoneEffective(ledger, cancellation);
      }),
    );
  });
});

/**
 * Each drawn exchange is settled in one of two ways: by stored value in full, or by a partial
 * payment or refund with the rest of a debt given as credit. An empty outgoing side makes it a
 * plain return.
 */
const exchanges: fc.Arbitrary<ExchangeLedgerInput> = fc
  .record({
    returnItems: items,
    outItems: fc.oneof(items, fc.constant([])),
    discount: percent,
    paid: percent,
    usesStoredValue: fc.boolean(),
    points: fc.integer({ min: 0, max: 500 }),
  })
  .map(({ returnItems, outItems, usesStoredValue, points, ...shares }) => {
    const totalOut = sumLineAmounts(outItems);
    // The discount is a share of the outgoing goods alone, so it can't exceed what the customer
    // takes away.
    const discountAmount = partOf(totalOut, shares.discount);
    const netAmount = safeSubtract(totalOut, safeAdd(sumLineAmounts(returnItems), discountAmount));
    // The share is taken from the absolute amount, as rounding a negative one down would
    // overshoot: a net of -100 at 30 percent gives -30. `normalizeZero` turns the -0 of a negative
    // net with nothing paid into 0.
    const settled = normalizeZero(Math.sign(netAmount) * partOf(Math.abs(netAmount), shares.paid));
    // What the shop owes and doesn't pay out: -30 - (-100) = 70. If the customer owes, the
    // difference is zero or below and the credit is 0.
    const credit = Math.max(0, safeSubtract(settled, netAmount));
    const orders = { orderTable: 'sales_orders', orderBillNo: 'SO-1' };
    // The shifts halve and quarter the points, rounding down: 5 gives 2 clawed back and 1 earned.
    // The stored balance equals the size of the net, enough to pay it and, when it was refunded,
    // to take it back on cancellation.
    return exchange({
      returnItems,
      outItems,
      discountAmount,
      paidAmount: usesStoredValue ? netAmount : settled,
      pointsRefunded: points,
      pointsClawback: points >> 1,
      pointsEarned: points >> 2,
      ...(usesStoredValue
        ? { retailEnabled: true, paymentMethod: 'balance', storedValueBalance: Math.abs(netAmount) }
        : { returnCreditAllocations: [{ ...orders, allocatedAmount: credit }] }),
    });
  });

describe('any exchange', () => {
  it('adds up to its totals to the cent', async () => {
    await fc.assert(
      fc.property(exchanges, (input) => {
        const ledger = compile(compileExchangeLedger, input);
        const { netAmount, paidAmount, totalOutAmount, totalReturnAmount, discountAmount } = ledger.totals;
        const usesStoredValue = input.paymentMethod === 'balance';
        const quantityOf = (lines: readonly LedgerLineItem[]) =>
          addQuantities(...lines.map(({ quantity }) => quantity));
        // The cost is set aside because the exchange's totals hold no figure to compare it with.
        const { cost, allocated, ...effect } = effectOf(ledger);
        expect(safeSubtract(totalOutAmount, safeAdd(totalReturnAmount, discountAmount))).toBe(netAmount);
        // Credit is expected just for a debt not settled by stored value: paid -30 on a net of
        // -100 gives 70.
        expect(allocated).toBe(usesStoredValue || netAmount >= 0 ? 0 : safeSubtract(paidAmount, netAmount));
        // Goods are seen from the shop, so returned lines add and outgoing ones subtract. Whatever
        // isn't paid stays on the account, with the sign of the net amount.
        expect(effect).toStrictEqual({
          goods: addQuantities(quantityOf(input.returnItems), -quantityOf(input.outItems)),
          owed: usesStoredValue ? 0 : safeSubtract(netAmount, paidAmount),
          received: usesStoredValue ? 0 : paidAmount,
          storedValue: usesStoredValue ? safeSubtract(0, netAmount) : 0,
          points: input.pointsRefunded - input.pointsClawback + input.pointsEarned,
        });
      }),
    );
  });

  it('leaves nothing behind when it is cancelled', async () => {
    await fc.assert(
      fc.property(exchanges, (input) => {
        const ledger = compileExchangeLedger(input);
        // The ledger, spread over the input, supplies the compiled details and the payment method.
        // The net amount has to be lifted out of the totals, where the cancellation wouldn't find
        // it. The credits are handed back in full, as if none had been released in between.
        const cancellation = compile(compileCancelExchangeLedger, {
          ...input,
          ...ledger,
          netAmount: ledger.totals.netAmount,
          returnCreditDeallocations: input.returnCreditAllocations,
          cancelledBy: 'u2',
          cancelledAt: new Date('2024-03-07T02:00:00Z'),
        });
        const left = effectOfCancelled('sales_exchanges', input.billNo, ledger, cancellation);
        expect(left).toStrictEqual(earlier);
        expectStockUntouched(ledger, cancellation);
        expectNoneEffective(ledger, cancellation);
      }),
    );
  });
});

// The orders' final and paid amounts are drawn apart from each other, so overpaid orders occur as
// well, and the list may be empty.
it('any receipt for open documents pays none beyond what it owes and leaves nothing behind when voided', async () => {
  const cents = fc.integer({ min: 0, max: 1e7 }).map((value) => value / 100);
  const orders = fc.array(fc.tuple(cents, cents), { maxLength: 8 });
  await fc.assert(
    fc.property(orders, cents, (open, amount) => {
      // Skips draws with an amount of 0, as a receipt needs something to receive.
      fc.pre(amount > 0);
      const linkedOrders = open.map(([finalAmount, effectivePaidAmount], index) => ({
        id: `id${index}`,
        orderTable: 'sales_orders',
        billNo: `SO-${index}`,
        finalAmount,
        effectivePaidAmount,
      }));
      const event = { ...sale(), billNo: 'RC-1', amount };
      const ledger = compile(compileLinkedReceiptLedger, { ...event, linkedOrders });
      // An overpaid order counts as owing 0; a negative amount here would lower the expected sum.
      const unpaid = open.map(([final, paid]) => Math.max(0, safeSubtract(final, paid)));
      // The receipt spreads up to its own amount and stops at what is owed: with 30 and 50 unpaid,
      // 60 is allocated whole, but of 100 just 80.
      expect(effectOf(ledger).allocated).toBe(Math.min(amount, safeAdd(...unpaid)));
      for (const { paidAmount, id } of ledger.allocationSummaries) {
        // For an id that isn't among the orders the limit falls to 0, so an allocation to a
        // foreign order fails.
        expect(paidAmount).toBeLessThanOrEqual(
          linkedOrders.find((order) => order.id === id)?.finalAmount ?? 0,
        );
      }

      // The allocation rows are turned back into input by handing their amounts over as positive
      // `allocatedAmount` values; the compiler does the reversing.
      const voiding = compile(compileCancelReceiptLedger, {
        ...event,
        sourceBillNo: 'RC-1',
        deallocations: ledger.allocations.map((row) => ({ ...row, allocatedAmount: row.amount })),
      });
      // These compilers return a single receipt each, where `effectOf` and `expectNoneEffective`
      // read a list, so both are put into one.
      const receipts = [ledger.receipt, voiding.receipt];
      expect(effectOf({ ...ledger, receipts }, voiding)).toStrictEqual(nothing);
      expectNoneEffective({ ...ledger, receipts }, voiding);
    }),
  );
});

it('the goods of one SKU that a document hands out cost what their stock is worth', () => {
  const items = Array.from({ length: 3 }, () =>
    line({ preciseCost: { inventoryValue: 10, inventoryQty: 3 } }),
  );
  const sold = compileSaleLedger(sale({ items })).details;
  const exchanged = compileExchangeLedger(exchange({ outItems: items })).outDetails;
  for (const details of [sold, exchanged]) {
    expect(details.map(({ lineIndex, totalCost }) => [lineIndex, totalCost])).toStrictEqual([
      [1, 3.33],
      [2, 3.34],
      [3, 3.33],
    ]);
  }
});

it('a voided top-up takes its stored value back', () => {
  const event = { ...sale({ billNo: 'RC-1' }), amount: 100 };
  const { assetFlow } = compile(compileTopUpLedger, event);
  const voiding = { ...event, sourceBillNo: 'RC-1', receiptKind: 'stored_value_top_up', deallocations: [] };
  // The balance of 100 is just what the top-up added, so taking it back leaves 0.
  const { receipt } = compile(compileCancelReceiptLedger, { ...voiding, storedValueBalance: 100 });
  // Shows which stored-value flows still count, given the receipts known. The flow of the top-up
  // is the same both times; adding the voiding receipt is what puts it out of effect.
  const remaining = (receipts: readonly BusinessEffectRow[]) => {
    const validity = createInMemoryBusinessValidity(new Map([['receipts', receipts]]));
    return projectEffectiveRows({ table: 'customer_asset_flows', rows: [assetFlow], validity });
  };
  expect([remaining([]), remaining([receipt])]).toStrictEqual([[assetFlow], []]);
});
