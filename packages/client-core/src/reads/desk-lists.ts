import {
  type AnyRow,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type RowOf,
} from '@marwinto/object-store';
import type { DocumentLineGoods, DocumentListPage, ListOptions } from '@marwinto/shared/bridge';
import { fetchByTenantAndFieldChunks } from '../database/index.ts';
import type { DocumentListQuery } from './document-queries.ts';
import { resolveAdminListWindow } from './document-window.ts';
import { fetchDocumentListPage } from './documents.ts';
import { type GoodsRow, loadLineGoods } from './line-goods.ts';

type LineRow = AnyRow &
  GoodsRow & {
    tenant_id: string;
    shop_id: string;
    bill_no: string;
    is_latest: boolean;
    is_deleted: boolean;
    sort_order: number;
  };

/** One page of a list of the desk. It is empty without a query: the user may not see the list, or nothing can match. */
export async function readDeskListPage<Row, Item>(
  database: Database,
  query: DocumentListQuery | undefined,
  options: ListOptions,
  toItems: (rows: readonly Row[]) => Item[],
): Promise<DocumentListPage<Item>> {
  const window = resolveAdminListWindow(options);
  if (!query) return { items: [], hasMore: false, nextOffset: window.offset };
  const { rows, ...page } = await fetchDocumentListPage(database, query, window);
  return { ...page, items: rows.length === 0 ? [] : toItems(rows as readonly Row[]) };
}

/** Describes the current lines of listed documents, which are read at once. `shopId` leaves out those of other shops. */
export function loadListedLines<Line extends Model<LineRow>, Description>(
  database: Database,
  model: ModelClass<Line>,
  documents: { readonly tenantId: string; readonly shopId?: string; readonly billNos: readonly string[] },
  describe: (line: RowOf<Line>) => Description,
): (billNo: string) => (DocumentLineGoods & Description)[] {
  const { tenantId, shopId, billNos } = documents;
  const lines = fetchByTenantAndFieldChunks(database, model, tenantId, 'bill_no', billNos, [
    ...(shopId === undefined ? [] : [eq('shop_id', shopId)]),
    eq('is_latest', true),
    eq('is_deleted', false),
  ]).sort((left, right) => left.sort_order - right.sort_order);
  const linesByBill = Map.groupBy(lines, (line) => line.bill_no);
  const goodsOf = loadLineGoods(database, tenantId, lines);
  return (billNo) => (linesByBill.get(billNo) ?? []).map((line) => ({ ...goodsOf(line), ...describe(line) }));
}
