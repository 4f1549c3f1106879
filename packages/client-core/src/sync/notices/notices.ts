import type { AnyRow, Database, ReadLocalEntries } from '@marwinto/object-store';
import type { SyncNotice } from '@marwinto/shared/bridge';
import { isForTechnicians } from '@marwinto/shared/errors';
import { normalizeDocumentHeaderTable } from '@marwinto/shared/tables';
import { isNonBlankText } from '@marwinto/shared/text';
import { isPrintTemplateType, TEMPLATE_TYPE_NAMES } from '@marwinto/shared/vocabulary';

/** The key of the notices that tell a user that his work was given up, or can't reach the server. */

const KEY = 'sync.notices';
const MOST_NOTICES = 100;
/** Replaces a server's reason that is written for technicians. */
const REFUSED = '服务器未接受，本机的这次修改已撤回';

export interface NoticeScope {
  readonly tenantId: string;
  /** Empty for a notice that concerns all shops. */
  readonly shopId: string;
}

export type NewSyncNotice = NoticeScope & Omit<SyncNotice, 'at' | 'seen'>;

/** Adds one notice for each bill, and none that was told already. */
export function addSyncNotices(database: Database, notices: readonly NewSyncNotice[]): void {
  for (const [key, added] of Map.groupBy(notices, keyOf)) {
    const stored = readList(database, key);
    const list = new Map(stored.map((notice) => [identityOf(notice), notice]));
    for (const { tenantId: _, shopId: __, ...given } of added) {
      const reason = isForTechnicians(given.reason) ? REFUSED : given.reason;
      const notice = { ...given, reason, at: Date.now(), seen: false };
      if (!list.has(identityOf(notice))) list.set(identityOf(notice), notice);
    }
    if (list.size > stored.length) writeList(database, key, [...list.values()]);
  }
}

/**
 * Does a write that gives up a user's work. The notices are stored right before it, since a program that was killed
 * right after it would never tell him. When the write fails, they are taken back.
 */
export function writeWithSyncNotices(
  database: Database,
  notices: readonly NewSyncNotice[],
  write: () => unknown,
): void {
  const lists = new Map(notices.map(keyOf).map((key) => [key, readList(database, key)]));
  addSyncNotices(database, notices);
  try {
    write();
  } catch (error) {
    for (const [key, list] of lists) writeList(database, key, list);
    throw error;
  }
}

/** Copies the notices of the file that this database replaces. */
export function takeOverSyncNotices(
  database: Pick<Database, 'storage'>,
  readPrevious: ReadLocalEntries,
): void {
  for (const [key, text] of readPrevious(`${KEY}:`)) {
    const stored = readList(database, key);
    const known = new Set(stored.map(identityOf));
    const earlier = parseList(text).filter((notice) => !known.has(identityOf(notice)));
    if (earlier.length > 0) writeList(database, key, [...earlier, ...stored]);
  }
}

/** The notices that the user hasn't seen yet, the oldest first. */
export function readUnseenSyncNotices(database: Database, scope: NoticeScope): SyncNotice[] {
  return keysFor(scope)
    .flatMap((key) => readList(database, key))
    .filter(({ seen }) => !seen)
    .sort((a, b) => a.at - b.at);
}

export function acknowledgeSyncNotices(database: Database, scope: NoticeScope, ids: readonly string[]): void {
  for (const key of keysFor(scope)) {
    const stored = readList(database, key);
    if (!stored.some(({ id, seen }) => !seen && ids.includes(id))) continue;
    writeList(
      database,
      key,
      stored.map((notice) => (ids.includes(notice.id) ? { ...notice, seen: true } : notice)),
    );
  }
}

/** A notice of the row, named as the user knows it. */
export function noticeOfRow(
  table: string,
  row: Readonly<AnyRow>,
  reason: string,
  archiveId?: string,
): NewSyncNotice {
  return {
    tenantId: textOf(row.tenant_id),
    shopId: textOf(row.shop_id),
    id: row.id,
    label: labelOf(table, row),
    reason,
    ...(archiveId && { archiveId }),
  };
}

function labelOf(table: string, row: Readonly<AnyRow>): string {
  const document = normalizeDocumentHeaderTable(table);
  const kind = isPrintTemplateType(document) ? documentName(document) : '';
  const name =
    [row.bill_no, row.name, row.code, row.reference_no, row.order_bill_no].find(isNonBlankText) ?? '操作记录';
  return kind ? `${kind} ${name}` : name;
}

function documentName(document: keyof typeof TEMPLATE_TYPE_NAMES): string {
  return document === 'sales_orders' ? '销售单' : TEMPLATE_TYPE_NAMES[document];
}

function keysFor({ tenantId, shopId }: NoticeScope): readonly string[] {
  return [...new Set([shopId, ''])].map((shop) => keyOf({ tenantId, shopId: shop }));
}

function keyOf({ tenantId, shopId }: NoticeScope): string {
  return `${KEY}:${tenantId}:${shopId}`;
}

function identityOf({ id, reason }: Pick<SyncNotice, 'id' | 'reason'>): string {
  return JSON.stringify([id, reason]);
}

function readList({ storage }: Pick<Database, 'storage'>, key: string): readonly SyncNotice[] {
  return parseList(storage.getLocal(key) ?? '[]');
}

function parseList(text: string): readonly SyncNotice[] {
  return JSON.parse(text);
}

function writeList(
  { storage }: Pick<Database, 'storage'>,
  key: string,
  notices: readonly SyncNotice[],
): void {
  storage.setLocal(key, JSON.stringify(notices.slice(-MOST_NOTICES)));
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
