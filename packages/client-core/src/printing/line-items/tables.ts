/*
 * Appends item tables to a ticket page. The two table functions choose a layout through
 * resolveSalesLayout and leave the printing to appendItemRows, which also serves callers that
 * bring their own layout. Totals are not printed here: the caller passes them in to be measured,
 * and then adds them on the returned layout.
 */
import type { PrintCommand } from '../commands.ts';
import type { TicketPage } from '../ticket-page.ts';
import {
  buildLineItemTableRows,
  headerTexts,
  itemTexts,
  type LineItemLayout,
  type LineItemTotals,
} from './layout.ts';
import type { LineItemRow } from './rows.ts';
import {
  type BarcodeDisplay,
  resolveSalesLayout,
  resolveSalesSpecDisplay,
  type SalesTableMode,
} from './sales-layout.ts';

const CAPTION_INDENT = 2;

export interface SalesTableOptions {
  readonly showUnitPrice: boolean;
  readonly barcodes: BarcodeDisplay;
  readonly mode?: SalesTableMode | undefined;
  /** Rows that the caller will add on the same layout. */
  readonly totals?: readonly LineItemTotals[];
  readonly ruleBetweenItems?: boolean;
}

/** Returns the layout, so that totals can stand under their columns. */
export function appendSalesLineItemTable(
  page: TicketPage,
  items: readonly LineItemRow[],
  options: SalesTableOptions,
): LineItemLayout {
  const { barcodes, totals, ruleBetweenItems } = options;
  const specs = resolveSalesSpecDisplay(items, page.lineWidth);
  // The page's line width and the specs resolved above come last, so they win over anything of the
  // same name in options.
  const layout = resolveSalesLayout({ items, totals }, { ...options, specs, lineWidth: page.lineWidth });
  appendItemRows(page, layout, items, {
    ruleBetweenItems,
    captionsOf: ({ spec, barcode }) => [
      specs === 'caption' ? spec : undefined,
      barcodes === 'caption' ? barcode : undefined,
    ],
  });
  return layout;
}

export function appendStandardLineItemTable(
  page: TicketPage,
  items: readonly LineItemRow[],
  { showUnitPrice = true } = {},
): void {
  // No totals are measured and no layout is returned, so this suits tables without totals under
  // their columns.
  const choice = { showUnitPrice, barcodes: 'none', specs: 'none', lineWidth: page.lineWidth } as const;
  appendItemRows(page, resolveSalesLayout({ items }, choice), items);
}

/** The heading between rules, and the items. The rule below them is the caller's. */
export function appendItemRows(
  page: TicketPage,
  layout: LineItemLayout,
  items: readonly LineItemRow[],
  {
    ruleBetweenItems = false,
    captionsOf = () => [],
  }: {
    readonly ruleBetweenItems?: boolean | undefined;
    readonly captionsOf?: (item: LineItemRow) => readonly (string | undefined)[];
  } = {},
): void {
  page.rule();
  page.commands.push(...buildLineItemTableRows(layout, headerTexts(layout.widths), { bold: true }));
  page.rule();
  for (const [index, item] of items.entries()) {
    // The heading already ends with a rule, so the first item gets none.
    if (ruleBetweenItems && index > 0) page.rule();
    page.commands.push(...buildLineItemTableRows(layout, itemTexts(item, layout.widths)));
    // Missing and blank captions turn into an empty list, which flatMap drops, so they leave no
    // empty line.
    const captions = captionsOf(item).flatMap((text) => text?.trim() || []);
    page.commands.push(...captions.map((text) => buildCaption(text, page.lineWidth)));
  }
}

function buildCaption(text: string, lineWidth: number): PrintCommand {
  // The empty cell is one column wide and the blank between the cells is the second column of the
  // indent. On a line of 48 that leaves 46 for the text.
  const cells = [
    { text: '', flex: CAPTION_INDENT - 1 },
    { text, flex: lineWidth - CAPTION_INDENT },
  ];
  return { type: 'table-row', variant: 'spaced', cells };
}
