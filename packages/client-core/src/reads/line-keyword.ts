import type { Database } from '@marwinto/object-store';
import { DOCUMENT_EVENT_SOURCED_DETAIL_TABLES } from '@marwinto/shared/tables';
import { sqlIdentifier } from '@marwinto/shared/text';
import { ChangeNotes } from '../text-search/index.ts';
import { containsText, type DocumentKeyword, type KeywordDetailScope } from './document-sql.ts';
import {
  fetchProductsByBarcodes,
  fetchProductsByBusinessIds,
  fetchSkusByBarcodes,
} from './stock-quantities.ts';

const LINE_TABLES = [...DOCUMENT_EVENT_SOURCED_DETAIL_TABLES];

/** With more lines than this it is faster to ask the documents one by one, since every few of them have such a line. */
const MANY_LINES = 10_000;

/** Looks the keyword up among the few codes that lines have, in place of the lines themselves. */
export function resolveKeywordLines(
  database: Database,
  tenantId: string,
  { detailTables, text }: Pick<DocumentKeyword, 'detailTables' | 'text'>,
): readonly KeywordDetailScope[] {
  if (detailTables.length === 0) return [];
  const tagged = codesOfTag(database, tenantId, text);
  const productCodes = [...tagged, ...lineCodesOf(database).findContaining(tenantId, text)];
  return detailTables.map((scope) => {
    // Lines hold no barcode, so the documents themselves can't be asked for a scanned one.
    const isRare =
      tagged.length > 0 || countLines(database, scope.table, tenantId, productCodes) < MANY_LINES;
    return { ...scope, productCodes: isRare ? productCodes : 'many' };
  });
}

/** The style numbers of a scanned tag, be it that of one size. */
function codesOfTag(database: Database, tenantId: string, scanned: string): readonly string[] {
  const products = fetchProductsByBarcodes(database, tenantId, [scanned]);
  const skus = fetchSkusByBarcodes(database, tenantId, [scanned]);
  const productIds = skus.map((sku) => sku.product_business_id);
  return [...products, ...fetchProductsByBusinessIds(database, tenantId, productIds)].map(({ code }) => code);
}

const codesByDatabase = new WeakMap<Database, LineCodes>();

function lineCodesOf(database: Database): LineCodes {
  const codes = codesByDatabase.get(database) ?? new LineCodes(database);
  codesByDatabase.set(database, codes);
  return codes;
}

/** Reads the codes beforehand, so that the first search needn't wait for them. */
export async function prepareLineKeywords(
  database: Database,
  tenantId: string,
  pause: () => Promise<unknown>,
): Promise<void> {
  const codes = lineCodesOf(database);
  codes.takeNotes(tenantId);
  while (codes.readSome()) await pause();
}

const CODES_OF_A_STEP = 500;

/** The product codes that lines have, which may no longer be those of the products. */
class LineCodes {
  private readonly database: Database;
  private readonly notes: ChangeNotes;
  private codes = new Set<string>();
  /** The answer to the last search, because all kinds of documents ask the same. */
  private answer: { readonly text: string; readonly codes: readonly string[] } | undefined;
  /** The steps that are left until all are known. */
  private steps: Iterator<void> | undefined;

  constructor(database: Database) {
    this.database = database;
    const columns = ['product_code', 'is_latest', 'is_deleted'];
    this.notes = new ChangeNotes(
      database,
      'line_code_notes',
      LINE_TABLES.map((table) => ({ table, noted: 'product_code', columns })),
    );
  }

  findContaining(tenantId: string, text: string): readonly string[] {
    this.takeNotes(tenantId);
    while (this.readSome());
    if (this.answer?.text !== text) this.answer = { text, codes: this.search(text) };
    return this.answer.codes;
  }

  private search(text: string): string[] {
    const isMatch = containsText('value', text);
    const rows = this.database.storage.all<{ value: string }>(
      `SELECT value FROM json_each(?) WHERE ${isMatch.sql}`,
      [JSON.stringify([...this.codes]), ...isMatch.params],
    );
    return rows.map(({ value }) => value);
  }

  takeNotes(tenantId: string): void {
    const changed = this.notes.take();
    if (changed?.length !== 0) this.answer = undefined;
    if (!changed) {
      this.codes = new Set();
      this.steps = this.readAll(tenantId);
    }
    for (const code of changed ?? []) this.codes.add(code);
  }

  /** Answers whether there is more to read. */
  readSome(): boolean {
    if (this.steps?.next().done !== false) this.steps = undefined;
    return this.steps !== undefined;
  }

  private *readAll(tenantId: string): Generator<void> {
    for (const table of LINE_TABLES) {
      let last: string | undefined = '';
      while (last !== undefined) {
        const found = this.readCodesAfter(table, tenantId, last);
        for (const code of found) this.codes.add(code);
        last = found.at(-1);
        yield;
      }
    }
  }

  /** Steps through the index from one code to the next, however many lines each has. */
  private readCodesAfter(table: string, tenantId: string, last: string): string[] {
    const next = (code: string) =>
      `(SELECT min(product_code) FROM ${sqlIdentifier(table)}
      WHERE tenant_id = ?1 AND is_latest = 1 AND is_deleted = 0 AND product_code > ${code})`;
    const rows = this.database.storage.all<{ code: string }>(
      `WITH RECURSIVE codes(code) AS (
        SELECT ${next('?2')} UNION ALL SELECT ${next('codes.code')} FROM codes WHERE code IS NOT NULL LIMIT ?3
      ) SELECT code FROM codes WHERE code IS NOT NULL`,
      [tenantId, last, CODES_OF_A_STEP],
    );
    return rows.map(({ code }) => code);
  }
}

function countLines(
  database: Database,
  table: string,
  tenantId: string,
  productCodes: readonly string[],
): number {
  if (productCodes.length === 0) return 0;
  const counted = database.storage.first<{ lines: number }>(
    `SELECT count(*) AS lines FROM (SELECT 1 FROM ${sqlIdentifier(table)}
      WHERE tenant_id = ? AND is_latest = 1 AND is_deleted = 0
        AND product_code IN (SELECT value FROM json_each(?)) LIMIT ?)`,
    [tenantId, JSON.stringify(productCodes), MANY_LINES],
  );
  return counted?.lines ?? 0;
}
