import type { Database } from '@marwinto/object-store';
import { sqlIdentifier } from '@marwinto/shared/text';
import { containsText, type DocumentKeyword, type KeywordDetailScope } from './document-sql.ts';

/** The lines of which there are too many to read for every keyword. An index holds their product codes. */
const LINES_BY_PRODUCT_CODE: ReadonlySet<string> = new Set(['sales_order_details', 'purchase_order_details']);

/** From here on it is faster to ask the documents one by one, since every few of them have such a line. */
const MANY_LINES = 60_000;

/** Looks the keyword up among the few codes that lines have, in place of the lines themselves. */
export function resolveKeywordLines(
  database: Database,
  tenantId: string,
  { detailTables, text }: Pick<DocumentKeyword, 'detailTables' | 'text'>,
): readonly KeywordDetailScope[] {
  return detailTables.map((scope) => {
    if (!LINES_BY_PRODUCT_CODE.has(scope.table)) return scope;
    const productCodes = findProductCodes(database, scope.table, tenantId, text);
    const isRare = countLines(database, scope.table, tenantId, productCodes) < MANY_LINES;
    return { ...scope, productCodes: isRare ? productCodes : 'many' };
  });
}

/** Steps through the index from one code to the next, however many lines each has. */
function findProductCodes(database: Database, table: string, tenantId: string, text: string): string[] {
  const isMatch = containsText('code', text);
  const firstCode = (condition: string) =>
    `SELECT min(product_code) FROM ${sqlIdentifier(table)}
    WHERE tenant_id = ?1 AND is_latest = 1 AND is_deleted = 0 ${condition}`;
  const rows = database.storage.all<{ code: string }>(
    `WITH RECURSIVE codes(code) AS (
      SELECT (${firstCode('')})
      UNION ALL SELECT (${firstCode('AND product_code > codes.code')}) FROM codes WHERE code IS NOT NULL
    ) SELECT code FROM codes WHERE ${isMatch.sql}`,
    [tenantId, ...isMatch.params],
  );
  return rows.map(({ code }) => code);
}

function countLines(
  database: Database,
  table: string,
  tenantId: string,
  productCodes: readonly string[],
): number {
  const counted = database.storage.first<{ lines: number }>(
    `SELECT count(*) AS lines FROM (SELECT 1 FROM ${sqlIdentifier(table)}
      WHERE tenant_id = ? AND is_latest = 1 AND is_deleted = 0
        AND product_code IN (SELECT value FROM json_each(?)) LIMIT ?)`,
    [tenantId, JSON.stringify(productCodes), MANY_LINES],
  );
  return counted?.lines ?? 0;
}
