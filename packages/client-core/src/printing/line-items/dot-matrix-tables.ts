/*
 * Appends grid tables to a ticket page: item tables in sections with totals, and summary tables of
 * ready-made texts. The item tables get their widths from buildDmItemLayout and their rows from
 * appendItemRows. The stock table only arranges its texts and passes them to appendDmSummaryTable,
 * which measures headers, rows and totals together before it pushes any row. All of them write to
 * the page's commands in print order, so the order of the calls is the order on paper.
 */
import type { PrintCommand } from '../commands.ts';
import { getDisplayWidth } from '../text-width.ts';
import type { TicketPage } from '../ticket-page.ts';
import { buildDmItemLayout, gridBudget } from './dot-matrix-layout.ts';
import {
  buildSalesTotalsRows,
  distributeColumnWidths,
  type LineItemTotals,
  maxDisplayWidth,
} from './layout.ts';
import { formatPackConversion, hasPackConversion, type LineItemRow, type PrintedGoods } from './rows.ts';
import { hasAnySalesLineSpec } from './sales-layout.ts';
import { appendItemRows } from './tables.ts';

const FIRST_COLUMN_MIN_WIDTH = 10;
const HEADER_MAX_START_WIDTH = 8;

export interface DmTradeSection {
  readonly title?: string;
  readonly items: readonly LineItemRow[];
  readonly totals: readonly (LineItemTotals & { readonly label: string; readonly bold?: boolean })[];
}

export interface DmStockItem extends PrintedGoods {
  readonly name: string;
  /** The texts of the quantity columns, one for each. */
  readonly values: readonly string[];
}

/** Sections on one layout, each with its totals. */
export function appendDmTradeTable(
  page: TicketPage,
  showUnitPrice: boolean,
  sections: readonly DmTradeSection[],
): void {
  const items = sections.flatMap((section) => section.items);
  const totals = sections.flatMap((section) => section.totals);
  // Measured over the items and totals of all sections at once, so that columns line up from one
  // section to the next.
  const layout = buildDmItemLayout({ items, totals }, page.lineWidth, {
    barcode: false,
    spec: hasAnySalesLineSpec(items),
    unitPrice: showUnitPrice,
  });
  for (const section of sections) {
    if (section.title) page.line(section.title, { bold: true });
    appendItemRows(page, layout, section.items);
    page.rule();
    // The totals go in twice: first as the figures, then as the options from which the label and
    // bold are read.
    page.commands.push(...section.totals.flatMap((totals) => buildSalesTotalsRows(layout, totals, totals)));
    page.rule();
  }
}

/** Names at the left, figures at the right. */
export function appendDmSummaryTable(
  page: TicketPage,
  headers: readonly string[],
  rows: readonly (readonly string[])[],
  totals: readonly string[],
): void {
  const widths = summaryWidths(page.lineWidth, [headers, ...rows, totals]);
  // The headers fix the number of columns. A row with more texts than headers gets width 0 for the
  // extra ones.
  const rowOf = (texts: readonly string[], bold: boolean): PrintCommand => ({
    type: 'table-row',
    variant: 'bit-image-grid',
    cells: texts.map((text, column) => ({
      text,
      flex: widths[column] ?? 0,
      align: column === 0 ? 'left' : 'right',
    })),
    ...(bold && { bold }),
  });
  page.rule();
  page.commands.push(rowOf(headers, true));
  page.rule();
  page.commands.push(...rows.map((texts) => rowOf(texts, false)));
  page.rule();
  page.commands.push(rowOf(totals, true));
  page.rule();
}

/**
 * Expects the headers as the first row. With a line of 40 and three columns, 36 are free for text.
 * Start widths 10, 4 and 4 leave 18; if the figures want 6 and 9, the columns grow to 10, 6 and 9,
 * and the last 11 are split to give 14, 10 and 12.
 */
function summaryWidths(lineWidth: number, rows: readonly (readonly string[])[]): readonly number[] {
  const headers = rows[0] ?? [];
  const widths = headers.map((header, column) => {
    const width = Math.min(getDisplayWidth(header), HEADER_MAX_START_WIDTH);
    return column === 0 ? Math.max(FIRST_COLUMN_MIN_WIDTH, width) : width;
  });
  let remaining = widths.reduce((rest, width) => rest - width, gridBudget(lineWidth, widths.length));
  // From right to left, so the last column is served first when room is short. Column 0 is left
  // out and gains only from the final split.
  for (let column = widths.length - 1; column > 0; column--) {
    const width = widths[column] ?? 0;
    const wanted = maxDisplayWidth(rows.map((texts) => texts[column]));
    const growth = Math.min(Math.max(0, remaining), Math.max(0, wanted - width));
    widths[column] = width + growth;
    remaining -= growth;
  }
  return remaining > 0 ? distributeColumnWidths(widths, remaining) : widths;
}

export function appendDmStockTable(
  page: TicketPage,
  quantityHeaders: readonly string[],
  items: readonly DmStockItem[],
  totals: { readonly label: string; readonly values: readonly string[] },
): void {
  const hasPacks = hasPackConversion(items);
  // Headers, items and totals all pass through here, so the pack column appears in all of them or
  // in none and the cells stay aligned. Each item needs as many values as there are quantity
  // headers.
  const withPack = (first: string, pack: string, others: readonly string[]) => [
    first,
    ...(hasPacks ? [pack] : []),
    ...others,
  ];
  appendDmSummaryTable(
    page,
    withPack('商品', '包装换算', quantityHeaders),
    items.map((item) => withPack(item.name, formatPackConversion(item), item.values)),
    withPack(totals.label, '', totals.values),
  );
}
