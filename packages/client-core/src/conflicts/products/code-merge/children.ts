import { type Database, eq, type Model } from '@marwinto/object-store';
import { buildSkuSupplierIdentityKey, readSyncRecordField, type SyncRecord } from '@marwinto/shared/sync';
import { fetchUnsyncedRecords } from '../../orders/side-effects/index.ts';
import type { CodeMergeBinding } from '../references/index.ts';

/** The children of a duplicate product, told apart by whether the product that stays has them too. */
export interface ChildMatches {
  readonly matched: readonly { readonly row: Model; readonly canonicalBusinessId: string }[];
  readonly unmatched: readonly Model[];
}

/** The two products that are merged, with what is decided already. */
export interface CodeMerge {
  readonly fromProductBusinessId: string;
  readonly toProductBusinessId: string;
  /** The children that the server has sent with its product. */
  readonly serverHeads: (table: CodeMergeBinding['table']) => readonly SyncRecord[];
  /** Leads from the duplicate's SKUs to the same SKUs of the product that stays, by their business ids. */
  readonly skuBusinessIds: ReadonlyMap<string, string>;
}

export function matchProductChildren(
  database: Database,
  binding: CodeMergeBinding,
  merge: CodeMerge,
): ChildMatches {
  const { table, fkColumn, dedupeKey } = binding;
  const rows = fetchUnsyncedRecords(database, table, fkColumn, merge.fromProductBusinessId);
  const canonical = buildCanonicalIndex(readCanonicalChildHeads(database, binding, merge), dedupeKey);
  const entries = rows.flatMap((row) => {
    const skuBusinessId = merge.skuBusinessIds.get(String(row.raw.sku_business_id));
    const key = readDedupeKey(dedupeKey, {
      ...row.raw,
      ...(skuBusinessId && { sku_business_id: skuBusinessId }),
    });
    return key ? [{ row, canonicalBusinessId: canonical.get(key) }] : [];
  });
  return {
    // A child that the server has under the same business id needs no merge.
    matched: entries.flatMap(({ row, canonicalBusinessId }) =>
      canonicalBusinessId && canonicalBusinessId !== row.raw.business_id
        ? [{ row, canonicalBusinessId }]
        : [],
    ),
    unmatched: entries.filter(({ canonicalBusinessId }) => !canonicalBusinessId).map(({ row }) => row),
  };
}

/** The children of the product that stays. The server's come last, and so prevail. */
function readCanonicalChildHeads(
  database: Database,
  { table, fkColumn }: CodeMergeBinding,
  { toProductBusinessId, serverHeads }: CodeMerge,
): SyncRecord[] {
  const known = database
    .collectionNamed(table)
    .query(eq(fkColumn, toProductBusinessId), eq('is_latest', true), eq('is_deleted', false))
    .rows();
  return [...known, ...serverHeads(table)];
}

function buildCanonicalIndex(
  heads: readonly SyncRecord[],
  dedupeKey: CodeMergeBinding['dedupeKey'],
): ReadonlyMap<string, string> {
  const entries = heads.map(
    (head) => [readDedupeKey(dedupeKey, head), readSyncRecordField(head, 'business_id')] as const,
  );
  return new Map(entries.filter(([key, businessId]) => key && businessId));
}

function readDedupeKey(dedupeKey: CodeMergeBinding['dedupeKey'], row: SyncRecord): string {
  if (dedupeKey !== 'sku_supplier') return readSyncRecordField(row, dedupeKey);
  const [sku, supplier] = [
    readSyncRecordField(row, 'sku_business_id'),
    readSyncRecordField(row, 'supplier_id'),
  ];
  return sku && supplier ? buildSkuSupplierIdentityKey(sku, supplier) : '';
}
