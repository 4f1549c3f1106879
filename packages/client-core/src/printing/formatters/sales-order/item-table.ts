/*
 * Builds the goods table of a sale, together with its total row. Items are first merged by colour
 * and size, then turned into rows whose texts depend on the table mode, and appended to the page.
 * The caller gets back a function for the total row, so that it can put a rule in between and
 * choose the label, or leave the row out.
 */
import { addQuantities } from '@marwinto/shared/money';
import { formatDocumentQuantityTotal } from '@marwinto/shared/units';
import { isWholesalePaperSize } from '@marwinto/shared/vocabulary';
import {
  appendSalesLineItemTable,
  buildSalesTotalsRows,
  formatSalesOrderLineItemName,
  formatThermalSalesQuantity,
  type LineItemRow,
  resolveEffectiveSalesBarcodeDisplay,
  resolvePrintedPackQuantity,
  type SalesTableMode,
} from '../../line-items/index.ts';
import { formatMoney } from '../../text-width.ts';
import { mergeSalesOrderItemsBySpec } from './merge-items.ts';
import type { SalesOrderDraft } from './options.ts';

/** Returns a function that adds the total as a row under the columns. */
export function appendSalesOrderItemTable(
  draft: SalesOrderDraft,
  total: number,
  { ruleBetweenItems = false } = {},
): (label: string) => void {
  const { page, context, template, options } = draft;
  const mode = tableModeOf(draft);
  const rows = buildItemRows(draft, mode);
  // The totals go into the table call as well as into the later total row, so both work from the
  // same texts.
  const totals = { quantity: totalQuantityText(rows, mode), amount: formatMoney(total) };
  const place = mode === 'share' || mode === 'dot-matrix' ? 'column' : 'caption';
  const layout = appendSalesLineItemTable(page, rows, {
    mode,
    ruleBetweenItems,
    showUnitPrice: template.lineItems?.showUnitPrice ?? true,
    barcodes:
      context.showProductBarcode === false
        ? 'none'
        : resolveEffectiveSalesBarcodeDisplay(place, options.items),
    totals: [totals],
  });
  return (label) => {
    // The rows land wherever the page has got to when the function is called. They reuse the
    // layout of the table, which keeps them under its columns.
    page.commands.push(...buildSalesTotalsRows(layout, totals, { label, bold: true }));
  };
}

/** Chooses the table by medium and paper, whoever the ticket is for. */
function tableModeOf({ context, template }: SalesOrderDraft): SalesTableMode | undefined {
  if (context.medium === 'share') return 'share';
  if (context.medium === 'print-dm') return 'dot-matrix';
  // Undefined stands for the narrow thermal table.
  return isWholesalePaperSize(template.paperSize) ? 'wide-thermal' : undefined;
}

function buildItemRows(
  { context, options, template }: SalesOrderDraft,
  mode: SalesTableMode | undefined,
): LineItemRow[] {
  const showsMark = context.showRepurchaseMark !== false;
  const showsSpec = template.lineItems?.showColorSize ?? true;
  const isThermal = mode === undefined || mode === 'wide-thermal';
  return mergeSalesOrderItemsBySpec(options.items).map((item) => ({
    ...item,
    name: formatSalesOrderLineItemName(item.code, showsMark && item.isRepurchase === true),
    spec: showsSpec ? item.colorSize : undefined,
    quantityText: isThermal ? formatThermalSalesQuantity(item, mode === 'wide-thermal') : undefined,
  }));
}

/** Wide tickets count packs. Their number gets no unit, since that of the pieces would be wrong. */
function totalQuantityText(rows: readonly LineItemRow[], mode: SalesTableMode | undefined): string {
  // Without a mode this yields undefined, so narrow tickets count pieces. On a wide one, 36 pieces
  // at 12 to a pack and 3 loose pieces give 3 + 3 = 6, printed without a unit.
  const packsOf = (row: LineItemRow) => mode && resolvePrintedPackQuantity(row.quantity, row);
  const total = addQuantities(...rows.map((row) => packsOf(row) ?? row.quantity));
  const countsPacks = rows.some((row) => packsOf(row) !== undefined);
  return (countsPacks ? undefined : formatDocumentQuantityTotal(rows, total)) ?? String(total);
}
