/*
 * Checks the balances worked out from a partner's flows: the totals, the figures of a statement
 * period, and the reading of raw amounts and dates. The last part puts random flows into an SQLite
 * table in memory, sums them there with the generated conditions, and expects the balance that the
 * functions get from the same rows.
 */
import { DatabaseSync } from 'node:sqlite';
import * as fc from 'fast-check';
import { afterAll, describe, expect, it } from 'vitest';
import { buildOpeningBalanceSnapshot } from './opening-balance.ts';
import {
  buildPartnerArBalanceCentsSql,
  calculateBalanceFromFlows,
  calculateCustomerSettlementFromArFlows,
  calculatePartnerNetBalanceFromArFlows,
  calculateSupplierSettlementFromArFlows,
  partnerArBalanceFromCents,
  summarizePartnerStatementBalances,
  sumPositivePartnerBalances,
} from './partner-balance.ts';
import { buildPartnerFlowSelectionSql } from './partner-flow-sql.ts';
import {
  calculatePartnerPeriod,
  calculateRestatedPartnerBalance,
  type PartnerFlow,
  type PartnerFlowSelection,
  selectPartnerFlowRows,
  toDebtSnapshotDate,
  toDebtSnapshotNumber,
} from './partner-period.ts';

const at = (ms: number) => new Date(ms);

describe('the totals of a partner', () => {
  const flows = (...amounts: number[]) => amounts.map((amount) => ({ amount }));

  // Half a cent rounds away from zero, so -0.005 counts as a whole cent received. Amounts that
  // aren't finite add nothing.
  it.each([
    [[100, -30, 0.5], 100.5, 30, 70.5],
    [[], 0, 0, 0],
    [[0], 0, 0, 0],
    [[-0.005], 0, 0.01, -0.01],
    [[Number.NaN, Number.POSITIVE_INFINITY, 1], 1, 0, 1],
  ])('of %j are %d owed, %d received and %d open', (amounts, totalReceivable, totalReceived, balance) => {
    // Goes into every case, so a sum that took in deleted flows would be off by 1000.
    const deleted = { amount: 1000, isDeleted: true };
    const customer = calculateCustomerSettlementFromArFlows([...flows(...amounts), deleted]);
    expect(customer).toStrictEqual({ totalReceivable, totalReceived, balance });
    expect(calculateBalanceFromFlows([...flows(...amounts), deleted])).toBe(balance);
  });

  it('are signed the other way round for a supplier', () => {
    // The -200 is payable and 150 + 80 = 230 is paid, which leaves -30: the shop has paid 30 too
    // much.
    const supplier = calculateSupplierSettlementFromArFlows(flows(-200, 150, 80));
    expect(supplier).toStrictEqual({ totalPayable: 200, totalPaid: 230, balance: -30 });
    expect(
      summarizePartnerStatementBalances('supplier', {
        openingFlows: flows(-50),
        periodFlows: flows(-200, 150),
        closingFlows: flows(-50, -200, 150),
      }),
    ).toStrictEqual({
      openingBalance: 50,
      closingBalance: 100,
      periodAccountIncrease: 200,
      periodAccountDecrease: 150,
    });
  });

  // 10 + 2.5 = 12.5; the -5 doesn't reduce it, and NaN counts as nothing.
  it('count only debts towards what is owed in all', () => {
    expect(sumPositivePartnerBalances([10, -5, 0, 2.5, Number.NaN])).toBe(12.5);
  });
});

describe('the period of a statement', () => {
  // Dated after the periods from 10 to 20 below, yet it has to count as standing before them.
  const opening = { amount: 500, referenceType: 'adjustment', referenceNo: 'OPEN', occurredAt: at(50) };
  const flow = (amount: number, ms?: number): PartnerFlow => ({
    amount,
    referenceType: 'sales',
    ...(ms !== undefined && { occurredAt: at(ms) }),
  });
  // The figures are compared by position: initial, opening, increase, decrease, closing. They
  // depend on the order in which `calculatePartnerPeriod` lists its properties.
  const periodOf = (flows: readonly PartnerFlow[], start?: Date, end?: Date) =>
    Object.values(calculatePartnerPeriod(flows, 'customer', { start, end }));

  // In the third case the 70 at instant 9 lifts the opening balance to 570, and the 1 at instant
  // 21 falls after the end, so it appears nowhere.
  it.each([
    ['counts the opening balance before it', [flow(200, 10)], [500, 500, 200, 0, 700]],
    ['takes in both its ends', [flow(200, 10), flow(-150, 20)], [500, 500, 200, 150, 550]],
    ['begins with what was before it', [flow(70, 9), flow(1, 21)], [500, 570, 0, 0, 570]],
    ['leaves out what has no date', [flow(70)], [500, 500, 0, 0, 500]],
    ['leaves out what was deleted', [{ ...opening, isDeleted: true }], [500, 500, 0, 0, 500]],
  ])('%s', (_, flows, figures) => {
    expect(periodOf([opening, ...flows], at(10), at(20))).toEqual(figures);
  });

  // The undated flow of 3 stays out even when there are no bounds, so the closing balance is 500 +
  // 200 = 700.
  it('may have no bounds, or a single instant, but no end before its start', () => {
    const flows = [opening, flow(200, 10), flow(3)];
    expect(periodOf(flows)).toEqual([500, 500, 200, 0, 700]);
    expect(periodOf(flows, at(10), at(10))).toEqual([500, 500, 200, 0, 700]);
    expect(() => periodOf(flows, at(11), at(10))).toThrow('Business period starts after its end');
    expect(() => periodOf(flows, at(Number.NaN), at(10))).toThrow('Invalid business date');
  });

  // An invalid `before` throws in a dated selection, but `openingOnly` drops it before it is
  // checked. Only the 500 is left, which is -500 for a supplier.
  it('doesn’t bind a balance that is the opening one', () => {
    const options = { openingOnly: true, before: at(Number.NaN) };
    expect(calculateRestatedPartnerBalance([opening, flow(200, 10)], 'supplier', options)).toBe(-500);
  });
});

it('reads the amounts and dates of a row as they come', () => {
  expect([undefined, null, '12.5', 'abc', Number.NaN, 3].map(toDebtSnapshotNumber)).toEqual([
    0, 0, 12.5, 0, 0, 3,
  ]);
  // The number 0 is a real instant here and must not be lost as a falsy value. The last five
  // values give no date.
  const dates = [at(7), 7, 0, '1970-01-01T00:00:00.007Z', undefined, null, 'abc', '', at(Number.NaN)];
  expect(dates.map((date) => toDebtSnapshotDate(date)?.getTime())).toEqual([7, 7, 0, 7, ...Array(5)]);
});

/** Balances are summed in memory and by the database. Here both sum the same random flows. */
describe('the database', () => {
  const database = new DatabaseSync(':memory:');
  database.exec(`CREATE TABLE partner_ar_flows (
    id TEXT, tenant_id TEXT, shop_id TEXT, partner_type TEXT, partner_id TEXT, amount REAL,
    reference_type TEXT, reference_no TEXT, occurred_at INTEGER, is_deleted INTEGER
  )`);
  const insert = database.prepare('INSERT INTO partner_ar_flows VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)');
  afterAll(() => database.close());

  // Flows and bounds share the few instants from 0 to 5, so flows often fall exactly on a bound,
  // where `<` and `<=` differ. Null is a flow without a date.
  const instant = fc.option(fc.integer({ min: 0, max: 5 }), { freq: 5 });
  const bound = fc.option(fc.integer({ min: 0, max: 5 }).map(at), { nil: undefined });
  const flows = fc.array(
    fc.record({
      id: fc.uuid(),
      tenantId: fc.constant('t'),
      shopId: fc.constantFrom('s1', 's2'),
      partnerType: fc.constant('customer'),
      partnerId: fc.constantFrom('p1', 'p2'),
      amount: fc.integer({ min: -999_999_999_999, max: 999_999_999_999 }).map((cents) => cents / 100),
      referenceType: fc.constantFrom('opening_balance_correction', 'adjustment', 'sales', null),
      referenceNo: fc.constantFrom('OPEN', 'open', 'SO-1', null),
      occurredAt: instant,
      isDeleted: fc.boolean(),
    }),
    { maxLength: 30, size: 'max' },
  );
  // Periods that end before they start are filtered out, because both sides throw on them.
  const selections: fc.Arbitrary<PartnerFlowSelection> = fc.oneof(
    fc.constant({ kind: 'initial' } as const),
    fc.record({ kind: fc.constant('balance' as const), before: bound, through: bound }),
    fc
      .record({ kind: fc.constant('period' as const), start: bound, end: bound })
      .filter(({ start, end }) => !start || !end || start <= end),
  );

  function sumCents(condition: string): number {
    const sum = buildPartnerArBalanceCentsSql('f.amount');
    // The generated conditions don't look at deleted rows, so the query has to leave them out
    // itself.
    const query = `SELECT ${sum} AS cents FROM partner_ar_flows f WHERE f.is_deleted = 0 AND ${condition}`;
    // SUM over no rows is NULL, which stands for a balance of zero.
    return Number(database.prepare(query).get()?.cents ?? 0);
  }

  it('sums every selection of flows to the same balance', async () => {
    // The partner type is drawn apart from the rows, which all say `customer`: it only decides the
    // sign of the result.
    await fc.assert(
      fc.property(flows, selections, fc.constantFrom('customer', 'supplier'), (rows, selection, type) => {
        database.exec('DELETE FROM partner_ar_flows');
        // The values are bound by position, so the fields of the record must keep the order of the
        // table's columns. `isDeleted` is taken out and added last as 0 or 1, since `node:sqlite`
        // doesn't bind booleans.
        for (const { isDeleted, ...row } of rows) insert.run(...Object.values(row), Number(isDeleted));
        const selected = selectPartnerFlowRows(rows, selection);
        const summed = sumCents(buildPartnerFlowSelectionSql('f', selection, 'sqlite'));
        const balance = calculatePartnerNetBalanceFromArFlows(selected, type);
        // `toBe` tells 0 from -0, so a supplier without any selected flows must get the same zero
        // from both sides.
        expect(partnerArBalanceFromCents(summed, type)).toBe(balance);

        const isOpening = buildPartnerFlowSelectionSql('f', { kind: 'initial' }, 'sqlite');
        // The snapshot narrows the flows to one shop and partner, which the generated condition
        // knows nothing of, so both are added here.
        const ofPartner = `${isOpening} AND f.shop_id = 's1' AND f.partner_id = 'p1'`;
        const scope = { tenantId: 't', shopId: 's1', partnerType: 'customer', partnerId: 'p1' } as const;
        const { openingBalance } = buildOpeningBalanceSnapshot(scope, rows);
        expect(openingBalance).toBe(partnerArBalanceFromCents(sumCents(ofPartner), 'customer'));
      }),
    );
  });
});
