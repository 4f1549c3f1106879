import type { AnyRow, ChangeSet } from '@marwinto/object-store';
import {
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  parseCommaSeparatedBillNos,
} from '@marwinto/shared/documents';
import { isNonBlankText } from '@marwinto/shared/text';

export interface PendingRow {
  readonly table: string;
  readonly row: AnyRow;
}

/** Rows that reach the server together or not at all: a bill with all that it moves, and the bills that it is tied to. */
export type LinkedRows = readonly PendingRow[];

/** Groups pending rows by the bills that they name. A row that names none stands alone. */
export function groupRowsByBills(changes: ChangeSet): LinkedRows[] {
  const rows = Object.entries(changes).flatMap(([table, { created, updated }]) =>
    [...created, ...updated].map((row) => ({ table, row })),
  );
  const links = new Links();
  for (const { table, row } of rows) links.join([row.id, ...namesIn(table, row)]);
  return [...Map.groupBy(rows, ({ row }) => links.find(row.id)).values()];
}

function namesIn(table: string, row: AnyRow): string[] {
  const { bill_no, reference_no, order_bill_no, source_bill_no, original_order_id, resource_id } = row;
  // The log of an adjustment names its flow.
  const logged = table === 'operation_logs' ? resource_id : null;
  const billNos = [
    bill_no,
    order_bill_no,
    source_bill_no,
    ...parseCommaSeparatedBillNos(textOf(reference_no)),
  ];
  return [...billNos.map(sourceBillNo), original_order_id, logged].filter(isNonBlankText);
}

/** A receipt that a sale has written itself is a part of the sale. */
function sourceBillNo(billNo: unknown): string {
  return normalizePaymentSourceBillNo(normalizeReceiptSourceBillNo(textOf(billNo)));
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Sets of names that are joined step by step; each has one of its names as representative. */
class Links {
  private readonly parents = new Map<string, string>();

  find(name: string): string {
    let root = name;
    for (let parent = this.parents.get(root); parent !== undefined; parent = this.parents.get(root))
      root = parent;
    if (root !== name) this.parents.set(name, root);
    return root;
  }

  join([first = '', ...others]: readonly string[]): void {
    for (const name of others) {
      const root = this.find(name);
      if (root !== this.find(first)) this.parents.set(root, this.find(first));
    }
  }
}
