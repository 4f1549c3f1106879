import type { AnyRow, Database } from '@marwinto/object-store';
import { countChanges, ensureTableChanges, type PulledChanges } from '../helpers/index.ts';
import { groupRowsByBills } from '../push/bills.ts';

/** This many rows are stored within a few milliseconds. */
const ROWS_AT_ONCE = 200;

/**
 * Parts of a pull that can be stored one after the other: a bill never comes without its lines, its goods or its money.
 * Rows that bills refer to come first. Each part is only made when it is its turn.
 */
export function* slicePulledChanges(database: Database, changes: PulledChanges): Generator<PulledChanges> {
  const tables = Object.keys(changes);
  const ofBills = tables.filter((table) => namesBills(database, table));
  // A deleted row may have to make room for any other one, so all are stored together.
  const takesAway = ofBills.some((table) => (changes[table]?.deleted.length ?? 0) > 0);
  if (takesAway || countChanges(changes).total <= ROWS_AT_ONCE) {
    yield changes;
    return;
  }
  const others = tables.filter((table) => !ofBills.includes(table));
  if (others.length > 0) yield pick(changes, others);

  const created = new Set(ofBills.flatMap((table) => changes[table]?.created ?? []));
  let slice: PulledChanges = {};
  let rows = 0;
  for (const bill of groupRowsByBills(pick(changes, ofBills) as Parameters<typeof groupRowsByBills>[0])) {
    if (rows > 0 && rows + bill.length > ROWS_AT_ONCE) {
      yield slice;
      slice = {};
      rows = 0;
    }
    for (const { table, row } of bill) {
      ensureTableChanges(slice, table)[created.has(row) ? 'created' : 'updated'].push(row);
    }
    rows += bill.length;
  }
  if (rows > 0) yield slice;
}

const NAMES_OF_BILLS: readonly (keyof AnyRow)[] = ['bill_no', 'reference_no', 'order_bill_no', 'resource_id'];

function namesBills(database: Database, table: string): boolean {
  const { columns } = database.collectionNamed(table).table;
  return NAMES_OF_BILLS.some((column) => column in columns);
}

function pick(changes: PulledChanges, tables: readonly string[]): PulledChanges {
  return Object.fromEntries(Object.entries(changes).filter(([table]) => tables.includes(table)));
}
