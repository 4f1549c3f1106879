/*
 * Lays out two stock documents: the stock check and the transfer between shops. Both turn their
 * quantities into text first, then hand the rows to one of two tables: the dot-matrix stock table,
 * or the figure table at the end, which sizes its columns by their contents. The tables therefore
 * just place strings, and hiding, signs and units are settled before them. Totals come from the
 * options and aren't summed from the printed rows.
 */
import { HIDDEN_VALUE } from '@marwinto/shared/access';
import { formatPrintQuantityColumn } from '@marwinto/shared/pricing';
import { formatDocumentQuantityTotal } from '@marwinto/shared/units';
import {
  appendDmStockTable,
  formatLineItemDisplayName,
  formatQuantityWithPackUnit,
  type PrintedGoods,
} from '../../line-items/index.ts';
import { getDisplayWidth } from '../../text-width.ts';
import type { TicketPage } from '../../ticket-page.ts';
import { appendRemark, BaseFormatter } from '../base.ts';
import { type DocumentPrintOptions, isDotMatrix, type TicketDraft } from '../context.ts';

/**
 * The fields of PrintedGoods travel along with the item, because the quantity formatters take the
 * goods as their second argument.
 */
interface StockPrintItem extends PrintedGoods {
  readonly code: string;
  readonly colorSize?: string | undefined;
}

/** A line of a stock check. Figures that the user may not see are null. */
export interface InventoryCheckPrintItem extends StockPrintItem {
  readonly bookQuantity: number | null;
  readonly actualQuantity: number;
  readonly diffQuantity: number | null;
}

export interface InventoryCheckPrintOptions extends DocumentPrintOptions {
  readonly items: readonly InventoryCheckPrintItem[];
  readonly totalBookQuantity: number | null;
  readonly totalActualQuantity: number;
  readonly totalDiffQuantity: number | null;
}

export interface InventoryTransferPrintOptions extends DocumentPrintOptions {
  readonly fromShopName: string;
  readonly toShopName: string;
  /** The direction, as the printing shop sees it. */
  readonly transferType: 'in' | 'out';
  readonly items: readonly (StockPrintItem & { readonly quantity: number })[];
  readonly totalQuantity: number;
}

/**
 * This order must match that of the values from checkedQuantities and of the totals in appendBody,
 * since cells are matched to headers by position.
 */
const CHECK_HEADERS = ['账面', '实际', '差异'];
const FIGURE_MIN_WIDTH = 5;

export class InventoryCheckFormatter extends BaseFormatter<InventoryCheckPrintOptions> {
  protected getTitle(): string {
    return '盘点单';
  }

  protected appendBody(draft: TicketDraft<InventoryCheckPrintOptions>): void {
    const { page, options, template } = draft;
    // A template that says nothing about it gets the short form, which lists differences alone.
    const diffOnly = template.inventoryCheck?.diffOnly ?? true;
    // A hidden difference is null, not 0, so its line stays in the short form. If all lines match,
    // the table still prints its headers and totals.
    const items = diffOnly ? options.items.filter((item) => item.diffQuantity !== 0) : options.items;
    // The totals are those of all lines, whether they are shown or not.
    const totals = [
      totalText(options.items, options.totalBookQuantity),
      totalText(options.items, options.totalActualQuantity),
      totalText(options.items, options.totalDiffQuantity, true),
    ];
    if (isDotMatrix(draft)) {
      // Dot-matrix rows keep the whole item beside the texts, while the figure table below takes
      // bare cells with the name first.
      const rows = items.map((item) => ({
        ...item,
        name: displayName(draft, item),
        values: checkedQuantities(item, formatQuantityWithPackUnit),
      }));
      appendDmStockTable(page, CHECK_HEADERS, rows, { label: '合计', values: totals });
    } else {
      const rows = items.map((item) => [
        displayName(draft, item),
        ...checkedQuantities(item, formatStockQuantity),
      ]);
      appendFigureTable(page, ['商品', ...CHECK_HEADERS], rows, ['合计', ...totals]);
    }
    // With 10 lines of which 3 differ, the note reports 7 omitted. It stays away when the full
    // list is printed, as nothing is missing then.
    const omitted = options.items.length - items.length;
    if (omitted > 0) {
      page.rule();
      page.line(`(已省略 ${omitted} 项无差异记录)`, { align: 'center' });
    }
    appendRemark(draft);
  }
}

export class StockMovementTransferFormatter extends BaseFormatter<InventoryTransferPrintOptions> {
  protected getTitle(): string {
    return '调拨单';
  }

  protected appendBody(draft: TicketDraft<InventoryTransferPrintOptions>): void {
    const { page, options } = draft;
    // The direction changes this word alone; sender and receiver are printed as given, from
    // whichever side the ticket comes.
    page.line(`类型: ${options.transferType === 'in' ? '调入' : '调出'}`);
    page.line(`调出方: ${options.fromShopName}`);
    page.line(`调入方: ${options.toShopName}`);
    const label = '合计数量:';
    const total = totalText(options.items, options.totalQuantity);
    if (isDotMatrix(draft)) {
      const rows = options.items.map((item) => ({
        ...item,
        name: displayName(draft, item),
        values: [formatQuantityWithPackUnit(item.quantity, item)],
      }));
      appendDmStockTable(page, ['数量'], rows, { label, values: [total] });
    } else {
      const rows = options.items.map((item) => [
        displayName(draft, item),
        formatStockQuantity(item.quantity, item),
      ]);
      appendFigureTable(page, ['商品', '数量'], rows, [label, total]);
    }
    appendRemark(draft);
  }
}

function displayName({ template }: TicketDraft, { code, colorSize }: StockPrintItem): string {
  // Colour and size are part of the name unless the template switches them off.
  return formatLineItemDisplayName(code, colorSize, template.lineItems?.showColorSize ?? true);
}

function checkedQuantities(
  item: InventoryCheckPrintItem,
  format: (quantity: number, goods: PrintedGoods) => string,
): string[] {
  const { bookQuantity, actualQuantity, diffQuantity } = item;
  const actual = format(actualQuantity, item);
  // One hidden figure hides both. The actual quantity is printed beside them, so either one would
  // give the other away.
  if (bookQuantity === null || diffQuantity === null) return [HIDDEN_VALUE, actual, HIDDEN_VALUE];
  // Zero is printed bare, without sign or unit. A difference of 3 gets a plus in front of its
  // formatted text, while for a negative one nothing is added here.
  const difference = diffQuantity === 0 ? '0' : plusSign(diffQuantity) + format(diffQuantity, item);
  return [format(bookQuantity, item), actual, difference];
}

function formatStockQuantity(quantity: number, goods: PrintedGoods): string {
  // The spread comes first so that the quantity and ratio given here win over fields of the same
  // name in the goods.
  return formatPrintQuantityColumn({ ...goods, baseQty: quantity, ratio: goods.packRatio });
}

/**
 * The items serve to word the total in their units; they aren't added up. If no such wording comes
 * back, the plain number is printed. Callers pass all lines, even those left out of the table, to
 * match what the total covers.
 */
function totalText(items: readonly PrintedGoods[], total: number | null, signed = false): string {
  if (total === null) return HIDDEN_VALUE;
  return (signed ? plusSign(total) : '') + (formatDocumentQuantityTotal(items, total) ?? String(total));
}

function plusSign(quantity: number): string {
  return quantity > 0 ? '+' : '';
}

/** Figures stand in columns as wide as the widest of them, the name takes the rest. */
function appendFigureTable(
  page: TicketPage,
  headers: readonly string[],
  rows: readonly (readonly string[])[],
  totals: readonly string[],
): void {
  // The header 账面 takes 4 columns, so short figures still get the minimum of 5, while a total 7
  // columns wide widens the whole column to 7. A row without that cell counts as width 0.
  const widthOf = (column: number) =>
    Math.max(
      FIGURE_MIN_WIDTH,
      ...[headers, ...rows, totals].map((texts) => getDisplayWidth(texts[column] ?? '')),
    );
  // Measured before anything is appended, because a long total at the bottom also moves the header
  // at the top.
  const widths = headers.map((_, column) => widthOf(column));
  const append = (texts: readonly string[], bold = false) => {
    const cells = texts.map((text, column) =>
      column === 0 ? { text } : { text, width: widths[column] ?? 0, align: 'right' as const },
    );
    page.spaced(cells, bold ? { bold } : {});
  };
  page.rule();
  append(headers, true);
  page.rule();
  for (const row of rows) append(row);
  page.rule('=');
  append(totals, true);
}
