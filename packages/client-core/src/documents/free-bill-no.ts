import { type Database, eq } from '@marwinto/object-store';
import { generateBillNo } from '@marwinto/shared/documents';

/**
 * A number that no document has here. Whoever writes several documents within one second needs it: two that drew the same
 * number would be taken for one. `taken` holds the numbers that are not stored yet.
 */
export function generateFreeBillNo(
  database: Database,
  documentTable: string,
  prefix: string,
  taken: ReadonlySet<string> = new Set(),
): string {
  const documents = database.collectionNamed(documentTable);
  for (;;) {
    const billNo = generateBillNo(prefix);
    if (!taken.has(billNo) && !documents.query(eq('bill_no', billNo)).first()) return billNo;
  }
}
