import { type Database, eq } from '@marwinto/object-store';
import { generateBillNo } from '@marwinto/shared/documents';

export interface NumberedDocuments {
  readonly table: string;
  readonly tenantId: string;
  readonly prefix: string;
}

export interface FreeBillNoOptions {
  /** Numbers of documents that are not stored yet. */
  readonly taken?: ReadonlySet<string>;
  /** Turns a document's number into the one that its row carries. */
  readonly toRow?: (billNo: string) => string;
}

/** A number that no document on this device has: two documents with the same number would be taken for one. */
export function generateFreeBillNo(
  database: Database,
  { table, tenantId, prefix }: NumberedDocuments,
  { taken, toRow = (billNo) => billNo }: FreeBillNoOptions = {},
): string {
  const documents = database.collectionNamed(table);
  for (;;) {
    const billNo = generateBillNo(prefix);
    const holder = documents.query(eq('tenant_id', tenantId), eq('bill_no', toRow(billNo))).first();
    if (!holder && !taken?.has(billNo)) return billNo;
  }
}
