/*
 * Collects what goes along when a receipt, payment or expense is taken back. Ledger rows come from
 * the search by finance number. For the money itself its unsynced reversals are added, while for a
 * reversal the rows are narrowed to its own.
 */
import type { Database, Model } from '@marwinto/object-store';
import {
  buildExpenseReverseBillNo,
  financeDocumentBillNoAliases,
  isDeterministicReverseBillNo,
} from '@marwinto/shared/documents';
import { isMoneyTable } from '../aggregate/index.ts';
import { collectFinanceKeyedSideEffectsForRecords } from './collect.ts';
import { fetchUnsyncedRecords } from './records.ts';

/** The rows that a receipt or payment has written, with its reversals. Those of a reversal leave the money in place. */
export function collectRowsOfMoney(database: Database, row: Model): Model[] {
  const { collection, raw } = row;
  // An expense has no aliases in that search, so this is empty for it and just its reversal can
  // follow.
  const rows = collectFinanceKeyedSideEffectsForRecords(database, [row]);
  const [table, billNo] = [collection.table.name, String(raw.bill_no)];
  if (!isMoneyTable(table)) return rows;
  if (isDeterministicReverseBillNo(billNo)) {
    // The search by aliases can also bring rows of the money that was reversed. Allocations are
    // told apart by `action`, other rows by having the same `reference_type` as the reversal.
    return rows.filter((other) =>
      other.collection.table.name === 'settlement_allocations'
        ? other.raw.action !== 'allocate'
        : other.raw.reference_type === raw.reference_type,
    );
  }
  const numbers =
    table === 'expenses' ? [buildExpenseReverseBillNo(billNo)] : financeDocumentBillNoAliases(table, billNo);
  // The aliases can hold the plain number too, which would bring the money itself back as its own
  // reversal.
  const reversals = numbers
    .filter(isDeterministicReverseBillNo)
    .flatMap((number) => fetchUnsyncedRecords(database, table, 'bill_no', number, String(raw.tenant_id)));
  return [...rows, ...reversals];
}
