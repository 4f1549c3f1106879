/*
 * Builds the print options of stock checks and of transfers between shops. Both read the latest
 * detail lines by bill number, describe the goods through one shared describer, and take the date
 * and the cancelled state from the header row. Unlike the builders that use opening versions, they
 * print the document as it stands now.
 */
import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { addQuantities, subtractQuantities } from '@marwinto/shared/money';
import {
  findOptionalById,
  type InventoryCheck,
  InventoryCheckDetail,
  type InventoryTransfer,
  InventoryTransferDetail,
  listLatestDetailsByBillNo,
  Shop,
} from '../../database/index.ts';
import { isCancelledRow } from '../../reads/index.ts';
import type { InventoryCheckPrintOptions, InventoryTransferPrintOptions } from '../formatters/index.ts';
import { resolveRequiredPrintBillDate } from './frame.ts';
import { type GoodsTexts, goodsDescriber } from './print-items.ts';

/**
 * The caller passes hidesStock for a reader who must not learn the book stock. The differences
 * have to go along with it, since counted 8 with a difference of -2 would reveal a book quantity
 * of 10.
 */
export function prepareInventoryCheckPrint(
  database: Database,
  check: RowOf<InventoryCheck>,
  texts: GoodsTexts,
  hidesStock: boolean,
): InventoryCheckPrintOptions {
  const { tenant_id: tenantId, bill_no: billNo } = check;
  const lines = listLatestDetailsByBillNo(database, InventoryCheckDetail, { tenantId, billNo });
  const describe = goodsDescriber(database, tenantId, lines, texts);
  // Hidden figures become null rather than 0, which would read as a real count. The book and
  // counted totals are summed from the lines, but the total difference comes from the header, so a
  // change to the lines alone doesn't alter it.
  return {
    billNo,
    billDate: resolveRequiredPrintBillDate(check.check_date, undefined),
    isVoided: isCancelledRow(check),
    items: lines.map((line) => ({
      ...describe(line),
      bookQuantity: hidesStock ? null : line.book_quantity,
      actualQuantity: line.actual_quantity,
      diffQuantity: hidesStock ? null : subtractQuantities(line.actual_quantity, line.book_quantity),
    })),
    totalBookQuantity: hidesStock ? null : addQuantities(...lines.map((line) => line.book_quantity)),
    totalActualQuantity: addQuantities(...lines.map((line) => line.actual_quantity)),
    totalDiffQuantity: hidesStock ? null : check.diff_quantity,
    remark: check.remark ?? undefined,
  };
}

/**
 * One transfer can be printed by either shop, so the result depends on who prints it as well as on
 * the row.
 */
export function prepareInventoryTransferPrint(
  database: Database,
  transfer: RowOf<InventoryTransfer>,
  /** The shop that prints it. */
  shopId: string,
  texts: GoodsTexts,
): InventoryTransferPrintOptions {
  const { tenant_id: tenantId, bill_no: billNo } = transfer;
  const lines = listLatestDetailsByBillNo(database, InventoryTransferDetail, { tenantId, billNo });
  const describe = goodsDescriber(database, tenantId, lines, texts);
  // Quantities are printed without their sign, so -5 appears as 5, and transferType carries the
  // direction. It is "in" just for the target shop; any other shop id gives "out".
  return {
    billNo,
    billDate: resolveRequiredPrintBillDate(transfer.bill_date, undefined),
    isVoided: isCancelledRow(transfer),
    fromShopName: shopNameOf(database, tenantId, transfer.source_shop_id),
    toShopName: shopNameOf(database, tenantId, transfer.target_shop_id),
    transferType: transfer.target_shop_id === shopId ? 'in' : 'out',
    items: lines.map((line) => ({ ...describe(line), quantity: Math.abs(line.quantity) })),
    totalQuantity: Math.abs(transfer.total_quantity),
    remark: transfer.remark ?? undefined,
  };
}

/** The name of a shop, or its id when the shop is gone. */
function shopNameOf(database: Database, tenantId: string, shopId: string): string {
  const conditions = [eq('tenant_id', tenantId), eq('is_deleted', false)] as const;
  // An empty name is treated like a missing shop, so the ticket shows the id instead of a blank.
  return findOptionalById(database.collection(Shop), shopId, ...conditions)?.name || shopId;
}
