import { type AnyRow, type Database, eq, type Model } from '@marwinto/object-store';
import { isOpeningBalanceSource } from '@marwinto/shared/finance';
import { yuanText } from '@marwinto/shared/money';
import {
  getSyncStrategy,
  isDocumentEventSourcedHeaderTable,
  PRODUCT_AGGREGATE_CHILD_TABLE_LIST,
} from '@marwinto/shared/tables';
import { Product } from '../../database/index.ts';
import { findLatestSettledDocument, isSettledTable } from '../../reads/index.ts';
import {
  type DbMutationPlan,
  type NewSyncNotice,
  noticeOfAdjustment,
  noticeOfRow,
} from '../../sync/index.ts';
import { isMoneyTable, ownOrderKey } from '../orders/aggregate/index.ts';

const SERVER_WINS = '与服务器上的数据冲突，本机未上传的修改已撤回';

const PRODUCT_PARTS: ReadonlySet<string> = new Set(PRODUCT_AGGREGATE_CHILD_TABLE_LIST);

/** The notices of a plan, one for each bill or record whose local changes it takes back. */
export function noticesOfPlan(
  { destroyRecords, syncStatusRestores = [] }: DbMutationPlan,
  message = SERVER_WINS,
  archiveId?: string,
): NewSyncNotice[] {
  const taken = [...destroyRecords, ...syncStatusRestores.map(({ record }) => record)];
  const lost = taken.filter((record) => !isReleaseOfMoney(record));
  const named = lost.filter(isKnownToUser);
  const isMoneyKept = taken.every(isAllocation);
  const notices = (named.length > 0 ? named : lost.slice(0, 1)).map((record) =>
    isMoneyKept
      ? noticeOfFreedMoney(record.collection.database, record.raw, message, archiveId)
      : noticeOfRecord(record, message, archiveId),
  );
  const byLabel = new Map(notices.toReversed().map((notice) => [notice.label, notice]));
  return [...byLabel.values()].toReversed();
}

/** The notice of money that no longer pays a bill, and stays on its payer's account. */
export function noticeOfFreedMoney(
  database: Database,
  allocation: Readonly<AnyRow>,
  reason: string,
  archiveId?: string,
): NewSyncNotice {
  const [table, billNo] = [String(allocation.order_table), String(allocation.order_bill_no)];
  const row = ['settlement_allocations', allocation] as const;
  // A reason that names the money says already where it has gone, or whose it is.
  if (reason.includes(String(allocation.source_bill_no))) return noticeOfRow(...row, reason, archiveId);
  const key = { tenantId: String(allocation.tenant_id), billNo };
  const bill = isSettledTable(table) ? findLatestSettledDocument(database, table, key)?.raw : undefined;
  const [partner, credit] =
    bill && 'supplier_name' in bill ? [bill.supplier_name, '预付款'] : [bill?.customer_name, '预收款'];
  const amount = yuanText(Number(allocation.amount));
  const kept = `${amount} 留作${partner ? `${partner}的` : ''}${credit}`;
  return noticeOfRow(...row, `${reason}，${kept}`, archiveId);
}

/** The notice of a row by a name that users know: its product's for a price or stock, its partner's for a balance. */
export function noticeOfRecord(record: Model, reason: string, archiveId?: string): NewSyncNotice {
  const { collection, raw } = record;
  if (isOpeningBalance(record)) {
    return { ...noticeOfAdjustment(collection.database, raw, reason), ...(archiveId && { archiveId }) };
  }
  const notice = noticeOfRow(collection.table.name, raw, reason, archiveId);
  const businessId = productBusinessIdOf(record);
  const product = businessId
    ? collection.database
        .collection(Product)
        .query(eq('business_id', String(businessId)))
        .firstRow()
    : null;
  return product ? { ...notice, label: product.code } : notice;
}

function isOpeningBalance({ collection, raw }: Model): boolean {
  const source = { referenceType: String(raw.reference_type), referenceNo: String(raw.reference_no) };
  return collection.table.name === 'partner_ar_flows' && isOpeningBalanceSource(source);
}

function productBusinessIdOf({ collection, raw }: Model): unknown {
  const { name: table } = collection.table;
  if (raw.reference_type === 'product_init') return raw.reference_no;
  return PRODUCT_PARTS.has(table) || table === 'product_unit_conversions'
    ? raw.product_business_id
    : undefined;
}

function isAllocation({ collection }: Model): boolean {
  return collection.table.name === 'settlement_allocations';
}

/** Whether the row takes an allocation back. Its loss harms nobody: allocations of void money don't count in any case. */
function isReleaseOfMoney(record: Model): boolean {
  return isAllocation(record) && record.raw.action !== 'allocate';
}

/** Whether the user knows the row by a name. Lines, movements and flows are lost with a document that has one. */
function isKnownToUser({ collection: { table }, raw }: Model): boolean {
  if (isMoneyTable(table.name)) return !ownOrderKey(raw, table.name);
  if (isDocumentEventSourcedHeaderTable(table.name)) return true;
  return getSyncStrategy(table.name) === 'LWW' && !PRODUCT_PARTS.has(table.name);
}
