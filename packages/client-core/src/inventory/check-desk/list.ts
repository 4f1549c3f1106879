import type { Database, RowOf } from '@marwinto/object-store';
import {
  matchesPermission,
  PURCHASE_PRICE_PERMISSION,
  SENSITIVE_INVENTORY_VIEW_PERMISSION,
} from '@marwinto/shared/access';
import type {
  CatalogScope,
  DocumentListPage,
  InventoryCheckListItem,
  ListOptions,
} from '@marwinto/shared/bridge';
import { subtractQuantities } from '@marwinto/shared/money';
import { isDeleteInducedInventoryCheckRemark } from '@marwinto/shared/stock';
import { type InventoryCheck, InventoryCheckDetail } from '../../database/index.ts';
import {
  buildInventoryCheckListQuery,
  isCancelledRow,
  loadListedLines,
  readDeskListPage,
  resolveAdminDayRange,
} from '../../reads/index.ts';

/** The shop's counts, the newest first. A user who may not see them gets none. */
export async function listInventoryChecksPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<InventoryCheckListItem>> {
  const { tenantId, shopId, permissions } = scope;
  const mayView = matchesPermission(permissions, 'goods.inventory_check.view');
  const query = mayView
    ? buildInventoryCheckListQuery(tenantId, {
        ...resolveAdminDayRange(options.startDay, options.endDay),
        shopId,
        searchQuery: keyword,
        hideVoided: options.hideVoided,
      })
    : undefined;
  return readDeskListPage(database, query, options, (checks: readonly RowOf<InventoryCheck>[]) =>
    toItems(database, scope, checks),
  );
}

function toItems(
  database: Database,
  { tenantId, shopId, permissions }: CatalogScope,
  checks: readonly RowOf<InventoryCheck>[],
): InventoryCheckListItem[] {
  const seesCosts = matchesPermission(permissions, PURCHASE_PRICE_PERMISSION);
  // A user who counts without knowing the stock must not read it in the count.
  const seesStock = matchesPermission(permissions, SENSITIVE_INVENTORY_VIEW_PERMISSION);
  const mayVoid = matchesPermission(permissions, 'goods.inventory_check.void');
  const billNos = checks.map((check) => check.bill_no);
  const linesOf = loadListedLines(
    database,
    InventoryCheckDetail,
    { tenantId, shopId, billNos },
    (detail) => ({
      skuBusinessId: detail.sku_business_id,
      bookQuantity: seesStock ? detail.book_quantity : null,
      actualQuantity: detail.actual_quantity,
      diffQuantity: seesStock ? subtractQuantities(detail.actual_quantity, detail.book_quantity) : null,
      costPrice: seesCosts ? detail.cost_price : null,
    }),
  );
  return checks.map((check) => {
    const isSynced = check._status === 'synced';
    // Another client may complete a check later: that is a change like any other.
    const eventType = check.event_type === 'completed' ? 'modified' : check.event_type;
    const isOriginal = eventType === 'created' && !isDeleteInducedInventoryCheckRemark(check.remark);
    return {
      billNo: check.bill_no,
      checkDate: check.check_date,
      totalQuantity: check.total_quantity,
      diffQuantity: seesStock ? check.diff_quantity : null,
      diffAmount: seesCosts && seesStock ? check.diff_amount : null,
      eventType,
      cancelled: isCancelledRow(check),
      synced: isSynced,
      canVoid: mayVoid && isOriginal && isSynced,
      remark: check.remark || null,
      lines: linesOf(check.bill_no),
    };
  });
}
