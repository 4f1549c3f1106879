/*
 * Holds the SQL conditions against the in-memory projection, using a SQLite database that lives
 * only for this run. For each table, random rows are inserted, read back through both paths and
 * compared. The in-memory path fetches its evidence through loadEvidence, as a caller would, while
 * the SQL path is a single query. Fixed cases then cover what random rows can't show: the Postgres
 * wording, refused names, the chosen index and the bill number of a reversal.
 */
import { DatabaseSync } from 'node:sqlite';
import * as fc from 'fast-check';
import { afterAll, beforeEach, describe, expect, it } from 'vitest';
import {
  getDetailTablesForHeader,
  getHeaderTableForDetail,
  getReversedFlowVoidedRule,
} from '../tables/manifest.ts';
import { buildReverseFlowBillNo } from './bill-number.ts';
import { buildEffectiveBusinessSql, businessReverseBillNoSql } from './validity-sql.ts';
import {
  type BusinessEvidenceLoader,
  businessEffectSources,
  collectBusinessValidity,
  EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE,
  projectDetailRowsByEffectiveHeaders,
  projectEffectiveRows,
} from './voided-effects.ts';

/**
 * Which rows count is decided twice, in memory and by the database. Here both judge the same random rows. There are
 * so few bills, shops and partners that most rows have something to do with each other.
 */

const HEADERS = [
  'sales_orders',
  'sales_exchanges',
  'purchase_orders',
  'purchase_returns',
  'inventory_checks',
];
const DETAILS = HEADERS.flatMap((table) =>
  getDetailTablesForHeader(table).map(({ detailTable }) => detailTable),
);
const FINANCIAL = ['receipts', 'payments', 'expenses'];
const LEDGERS = ['stock_movements', 'partner_ar_flows', 'partner_wallet_flows', 'customer_asset_flows'];
/**
 * A table that a rule consults must be in this list as well, since only these are created and an
 * insert into another would fail.
 */
const TABLES = [...HEADERS, 'inventory_transfers', ...DETAILS, ...FINANCIAL, ...LEDGERS];

/**
 * One set of columns serves all the tables, whether a rule reads them or not. The keys are the
 * field names of the in-memory rows. Their order counts, because insert fills the columns by
 * position.
 */
const COLUMNS = {
  id: 'id',
  tenantId: 'tenant_id',
  shopId: 'shop_id',
  skuBusinessId: 'sku_business_id',
  customerId: 'customer_id',
  partnerType: 'partner_type',
  partnerId: 'partner_id',
  referenceType: 'reference_type',
  referenceNo: 'reference_no',
  billNo: 'bill_no',
  status: 'status',
  cancelledAt: 'cancelled_at',
  isDeleted: 'is_deleted',
  isLatest: 'is_latest',
  occurredAt: 'occurred_at',
} as const;
const SELECTED = Object.entries(COLUMNS).map(([field, column]) => `${column} AS ${field}`);
/**
 * The apostrophe makes each generated condition depend on correct quoting.
 */
const TENANT = "o'tenant";

interface StoredRow {
  readonly id: number;
  readonly tenantId: string;
  readonly shopId: string;
  readonly skuBusinessId: string;
  readonly customerId: string | null;
  readonly partnerType: string;
  readonly partnerId: string;
  readonly referenceType: string | null;
  readonly referenceNo: string | null;
  readonly billNo: string;
  readonly status: string | null;
  readonly cancelledAt: number | null;
  readonly isDeleted: boolean;
  readonly isLatest: boolean;
  readonly occurredAt: number | null;
}

const database = new DatabaseSync(':memory:');
// The columns have no type, so SQLite stores the values as they are given.
for (const table of TABLES) database.exec(`CREATE TABLE ${table} (${Object.values(COLUMNS).join(', ')})`);
afterAll(() => database.close());
beforeEach(clear);

function clear(): void {
  for (const table of TABLES) database.exec(`DELETE FROM ${table}`);
}

function insert(table: string, row: StoredRow): void {
  const names = Object.keys(COLUMNS) as (keyof StoredRow)[];
  // SQLite has no boolean values to bind, so they go in as 1 and 0, and select turns them back.
  const values = names.map((name) => (typeof row[name] === 'boolean' ? Number(row[name]) : row[name]));
  database.prepare(`INSERT INTO ${table} VALUES (${names.map(() => '?').join(', ')})`).run(...values);
}

function select(table: string, condition: string, values: readonly string[] = []): StoredRow[] {
  const query = `SELECT ${SELECTED.join(', ')} FROM ${table} r WHERE ${condition} ORDER BY id`;
  const rows = database.prepare(query).all(...values) as unknown as StoredRow[];
  return rows.map((row) => ({ ...row, isDeleted: !!row.isDeleted, isLatest: !!row.isLatest }));
}

/**
 * The SQL under test filters by tenant itself; this does the same for the in-memory path. The
 * condition is joined with AND, so an OR in it would need its own parentheses.
 */
const ofTenant = (condition = '1') => `r.tenant_id <> 'other' AND ${condition}`;

/**
 * Searches the tenant's whole table, including the odd ids that the judged read leaves out.
 * Deleted rows are no evidence, and old versions are none where only the latest is asked for.
 */
const loadEvidence: BusinessEvidenceLoader = async ({ table, field, latestOnly, values }) => {
  const isWanted = `r.is_deleted = 0 AND r.${field} IN (${values.map(() => '?').join(', ')})`;
  return select(table, ofTenant(latestOnly ? `${isWanted} AND r.is_latest = 1` : isWanted), values);
};

async function project(table: string, rows: readonly StoredRow[]) {
  // Even and odd row counts take turns, so the random runs cover both ways of loading.
  const validity = await collectBusinessValidity(table, rows, loadEvidence, {
    parallel: rows.length % 2 === 0,
  });
  return projectEffectiveRows({ table, rows, validity });
}

/** A read judges a part of the table: what voids its rows may well lie outside it. */
const IS_READ = 'r.id % 2 = 0';

async function effectiveInMemory(table: string): Promise<readonly StoredRow[]> {
  const headerTable = getHeaderTableForDetail(table);
  if (!headerTable) return project(table, select(table, ofTenant(IS_READ)));
  // Headers are read without the limit to even ids, because a detail row that is read may belong
  // to a header with an odd one. Both reads ask for the latest version only, as the SQL does for a
  // detail and its header.
  const headers = await project(headerTable, select(headerTable, ofTenant('r.is_latest = 1')));
  return projectDetailRowsByEffectiveHeaders(
    select(table, ofTenant(`${IS_READ} AND r.is_latest = 1`)),
    headers,
  );
}

function effectiveInSql(table: string): readonly StoredRow[] {
  const options = { table, alias: 'r', dialect: 'sqlite', tenantId: TENANT } as const;
  // IS_READ stands outside the built condition, so the subqueries still see the whole table.
  return select(table, `${IS_READ} AND ${buildEffectiveBusinessSql(options)}`);
}

/**
 * True for one value in six, so most rows are neither deleted, cancelled nor outdated and the
 * other rules get something to decide.
 */
const seldom = fc.integer({ min: 0, max: 5 }).map((n) => n === 0);
const billNo = fc.constantFrom('SO-1', 'SO-2');
/**
 * Six prefixes on two bills give only twelve numbers, few enough for rows and their reversals to
 * meet.
 */
const financialBillNo = fc
  .tuple(fc.constantFrom('', 'RCT-', 'RCT-CAN-', 'PMT-', 'PMT-CAN-', 'REV-'), billNo)
  .map(([prefix, source]) => prefix + source);

/** The types that the table's rules know, a spelling of their own for two of them, and one that no rule knows. */
function referenceTypesOf(table: string): readonly (string | null)[] {
  const families = businessEffectSources(table).flatMap((source) => source.families);
  const markerTypes = EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE.get(table) ?? [];
  // The null checks rows without a type, where a careless SQL comparison yields NULL and drops the
  // row.
  return [...families, ...markerTypes, 'sale', 'purchase_order', 'adjustment', null];
}

/**
 * Three of the four tenant entries are the judged one. Rows of the other reuse the same bills and
 * must have no effect. Ledger rows refer to prefixed numbers too, because receipts and payments
 * are among the things that void them. The id is left out, as it is given on insertion.
 */
const storedRow = (table: string): fc.Arbitrary<Omit<StoredRow, 'id'>> =>
  fc.record({
    tenantId: fc.constantFrom(TENANT, TENANT, TENANT, 'other'),
    shopId: fc.constantFrom('s1', 's2'),
    skuBusinessId: fc.constantFrom('k1', 'k2'),
    customerId: fc.constantFrom('c1', 'c2', null),
    partnerType: fc.constantFrom('customer', 'supplier'),
    partnerId: fc.constantFrom('p1', 'p2'),
    referenceType: fc.constantFrom(...referenceTypesOf(table)),
    referenceNo: LEDGERS.includes(table)
      ? fc.option(financialBillNo, { freq: 9 })
      : fc.option(billNo, { freq: 9 }),
    billNo: FINANCIAL.includes(table) ? financialBillNo : billNo,
    status: fc.constantFrom('confirmed', 'completed', 'completed', 'cancelled', null),
    cancelledAt: seldom.map((isCancelled) => (isCancelled ? 1_700_000_000_000 : null)),
    isDeleted: seldom,
    isLatest: seldom.map((isOld) => !isOld),
    occurredAt: fc.constantFrom(null, 10, 20, 30),
  });

describe('which rows count', () => {
  it.each(TABLES)('is the same in memory and in the database for %s', async (table) => {
    const sources = businessEffectSources(table).map((source) => source.table);
    // The table stands in for a missing header table, and the Set removes the repetition.
    const involved = [...new Set([table, getHeaderTableForDetail(table) ?? table, ...sources])];
    // The judged table is listed once more, so it is drawn more often than each table that merely
    // voids its rows.
    const entries = fc.array(
      fc.constantFrom(table, ...involved).chain((name) => fc.tuple(fc.constant(name), storedRow(name))),
      { minLength: 12, maxLength: 40, size: 'max' },
    );
    // Two paths that keep everything or drop everything would also agree. The counts prove that
    // the runs contained both outcomes.
    let dropped = 0;
    let kept = 0;
    await fc.assert(
      fc.asyncProperty(entries, async (rows) => {
        // beforeEach runs once per test, not once per random run, and the ids start at 0 again in
        // each run.
        clear();
        rows.forEach(([name, row], id) => {
          insert(name, { id, ...row });
        });
        const effective = effectiveInSql(table);
        expect(effective).toEqual(await effectiveInMemory(table));
        kept += effective.length;
        // Deleted rows and those of the other tenant are left out, so a drop counts only when
        // another rule caused it.
        dropped += select(table, ofTenant(`${IS_READ} AND r.is_deleted = 0`)).length - effective.length;
      }),
      { numRuns: 200 },
    );
    expect(kept).toBeGreaterThan(0);
    expect(dropped).toBeGreaterThan(0);
  });

  // No Postgres runs here, so only the text is checked: false instead of 0, the cast of a key
  // column, and no plus.
  it('is asked of another database in its own words', () => {
    const options = { table: 'stock_movements', alias: 'r', dialect: 'postgres', tenantId: TENANT } as const;
    const condition = buildEffectiveBusinessSql(options);
    expect(condition).toContain("(r.tenant_id = 'o''tenant') AND (r.is_deleted = false)");
    expect(condition).toContain('r.shop_id::text');
    expect(condition).not.toContain('+');
  });

  // A capital, a hyphen, a leading digit and a second statement are each refused before any SQL is
  // built.
  it.each([
    ['Sales_orders', 'd'],
    ['sales-orders', 'd'],
    ['sales_orders', '1d'],
    ['sales_orders', 'd; --'],
  ])('refuses %s as %s', (table, alias) => {
    expect(() => buildEffectiveBusinessSql({ table, alias, dialect: 'sqlite', tenantId: TENANT })).toThrow(
      'Invalid business SQL identifier',
    );
  });

  it('looks the source of a row up by its bill number, not among all rows of the tenant', () => {
    // The first index is the tempting wrong choice, as nearly all rows share its values. The plus
    // before those columns rules it out and leaves the one on the bill number. Both indexes remain
    // afterwards, since clear deletes rows only.
    database.exec(`
      CREATE INDEX receipts_tenant ON receipts (tenant_id, is_deleted);
      CREATE INDEX receipts_bill ON receipts (bill_no);
    `);
    const options = { table: 'receipts', alias: 'r', dialect: 'sqlite', tenantId: TENANT } as const;
    const query = `SELECT 1 FROM receipts r WHERE ${buildEffectiveBusinessSql(options)}`;
    const plan = database.prepare(`EXPLAIN QUERY PLAN ${query}`).all();
    expect(plan.map(({ detail }) => detail)).toContain(
      'SEARCH bv_reverse USING INDEX receipts_bill (bill_no=?)',
    );
  });
});

it('makes the bill number of a reversal as the finance commands do', () => {
  // Covers a bare number, one prefix, a number that already is a reversal, and stacked prefixes,
  // where the order of removal shows.
  const sources = ['SO-1', 'RCT-SO-1', 'RCT-CAN-SO-1', 'PMT-SO-1', 'PMT-CAN-SO-1', 'RCT-CAN-RCT-SO-1'];
  for (const table of ['receipts', 'payments']) {
    const rule = getReversedFlowVoidedRule(table);
    if (!rule) throw new Error(`${table} has no reversal`);
    // The expression repeats its argument many times. The numbered placeholder lets one bound
    // value fill each place.
    const query = database.prepare(`SELECT ${businessReverseBillNoSql(table, '?1')} AS billNo`);
    const made = sources.map((source) => query.get(source)?.billNo);
    expect(made).toEqual(sources.map((source) => buildReverseFlowBillNo(rule, source)));
  }
  // A table without a reversal rule must throw, rather than yield a number that matches nothing.
  expect(() => businessReverseBillNoSql('sales_orders', 'r.bill_no')).toThrow(
    'No financial reversal rule for sales_orders',
  );
});
