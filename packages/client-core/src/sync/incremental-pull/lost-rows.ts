import type { AnyRow, Database, ReadLocalEntries } from '@marwinto/object-store';
import { StockMovement } from '../../database/index.ts';
import { readPendingRows } from '../helpers/index.ts';
import { commitPreparedMutationBatch, runSyncMutationWrite } from '../mutation-plan/index.ts';
import { noticeOfRow, writeWithSyncNotices } from '../notices/index.ts';
import { PARTNER_TABLES, readPartnersInDebt } from './partners-in-debt.ts';

const KEY = 'sync.named-by-waiting-bills';
const STILL_OPEN = '服务器上已没有，但本机刚记的账还没结清，已重新保留';
const STILL_MOVED = '服务器上已没有，但本机刚记过它的单据，已重新保留。请盘点它的库存';
const REASONS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(PARTNER_TABLES.map((table) => [table, STILL_OPEN])),
  products: STILL_MOVED,
};

const MOVED_PRODUCTS = `select product_business_id from product_skus
  where business_id in (select value from json_each(?1))`;
const SKUS_OF_PRODUCTS = `from product_skus where product_business_id in (${MOVED_PRODUCTS}) and is_deleted = 0`;
/** The moved goods with their whole styles, each row after those that it refers to. */
const GOODS_SQL = {
  colors: `select * from colors where id in (select color_id ${SKUS_OF_PRODUCTS})`,
  sizes: `select * from sizes where id in (select size_id ${SKUS_OF_PRODUCTS})`,
  products: `select * from products where business_id in (${MOVED_PRODUCTS}) and is_deleted = 0`,
  product_skus: `select * ${SKUS_OF_PRODUCTS}`,
  product_unit_conversions: `select * from product_unit_conversions
    where product_business_id in (${MOVED_PRODUCTS}) and is_deleted = 0`,
} as const;

interface NamedRow {
  readonly table: string;
  readonly row: AnyRow;
}

/**
 * A server that was restored from a backup takes the bills that wait here, but may no longer know their partners and
 * goods. This database is replaced by an empty one, which takes the rows noted here over.
 */
export function noteRowsOfWaitingBills(database: Database): void {
  const named = [...readPartners(database), ...readGoods(database)];
  if (named.length === 0) return;
  // The rows of an earlier try are kept, because their bills may have been pushed since.
  const noted = new Map([...readNoted(database), ...named].map((each) => [each.row.id, each]));
  database.storage.setLocal(KEY, JSON.stringify([...noted.values()]));
}

function readPartners(database: Database): NamedRow[] {
  const ids = [...readPartnersInDebt(database)];
  return PARTNER_TABLES.flatMap((table) =>
    database
      .collectionNamed(table)
      .sql.readByIds<AnyRow>(database.storage, ids)
      .map((row) => ({ table, row })),
  );
}

function readGoods(database: Database): NamedRow[] {
  const moved = readPendingRows(database, StockMovement).map(({ sku_business_id }) => sku_business_id);
  if (moved.length === 0) return [];
  return Object.entries(GOODS_SQL).flatMap(([table, sql]) =>
    database.storage.all<AnyRow>(sql, [JSON.stringify(moved)]).map((row) => ({ table, row })),
  );
}

export function takeOverRowsOfWaitingBills(
  { storage }: Pick<Database, 'storage'>,
  readPrevious: ReadLocalEntries,
): void {
  for (const [key, text] of readPrevious(KEY)) storage.setLocal(key, text);
}

/** Creates noted rows that the server has lost. Only for a database that has everything the server knows. */
export async function bringBackLostRows(database: Database): Promise<void> {
  const { storage } = database;
  const noted = readNoted(database);
  if (noted.length === 0) return;
  const lost = findLost(database, noted);
  if (lost.length > 0) {
    const notices = lost.flatMap(({ table, row }) => {
      const reason = REASONS[table];
      return reason ? noticeOfRow(table, row, reason) : [];
    });
    await runSyncMutationWrite(database, () => {
      // The user who brings a row back need not be the one who entered it.
      const anew = { _status: 'created', _changed: '', created_by: null };
      const rows = lost.map(({ table, row }) =>
        database.collectionNamed(table).prepareCreateFromRaw({ ...row, ...anew }),
      );
      writeWithSyncNotices(database, notices, () => commitPreparedMutationBatch(database, rows));
    });
  }
  storage.removeLocal(KEY);
}

function findLost(database: Database, noted: readonly NamedRow[]): readonly NamedRow[] {
  const lost = noted.filter(({ table, row }) => !database.collectionNamed(table).findOptional(row.id));
  const isTaken = 'select 1 from products where code = ? and is_deleted = 0';
  // A style that somebody has entered anew replaces the lost one.
  const replaced = new Set(
    lost.flatMap(({ table, row }) =>
      table === 'products' && database.storage.first(isTaken, [String(row.code)]) ? [row.business_id] : [],
    ),
  );
  return lost.filter(({ row }) => !replaced.has(row.product_business_id ?? row.business_id));
}

function readNoted({ storage }: Database): readonly NamedRow[] {
  return JSON.parse(storage.getLocal(KEY) ?? '[]');
}
