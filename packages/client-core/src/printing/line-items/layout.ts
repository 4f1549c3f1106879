/*
 * Holds what the item layouts have in common: the headings and alignment of the columns, the texts
 * of an item, and the arithmetic on widths. A layout is a map from column to width, and its keys
 * decide which cells a row has and in which order. Layout builders measure content with
 * naturalWidths, and the row builders then turn texts into print commands on the finished layout.
 * Measuring and printing both use itemTexts, so what was measured is what gets printed, provided
 * that both see the same pack and price columns.
 */
import { formatPrintQuantityColumn, formatPrintUnitPriceColumn } from '@marwinto/shared/pricing';
import type { PrintAlign, PrintCommand } from '../commands.ts';
import { formatMoney, getTableCellDisplayWidth } from '../text-width.ts';
import { formatPackConversion, formatQuantityWithPackUnit, type LineItemRow } from './rows.ts';

const COLUMNS = {
  name: { header: '商品', align: 'left' },
  barcode: { header: '条码', align: 'left' },
  spec: { header: '规格', align: 'left' },
  pack: { header: '包装换算', align: 'right' },
  quantity: { header: '数量', align: 'right' },
  unitPrice: { header: '单价', align: 'right' },
  amount: { header: '小计', align: 'right' },
} as const satisfies Readonly<Record<string, { header: string; align: PrintAlign }>>;

export type ColumnKind = keyof typeof COLUMNS;
export type ColumnTexts = Partial<Readonly<Record<ColumnKind, string>>>;
export type ColumnWidths = Partial<Readonly<Record<ColumnKind, number>>>;

export interface LineItemLayout {
  /** The widths from left to right: columns of the printer, or shares of the line. A name without one stands above. */
  readonly widths: ColumnWidths;
  readonly variant: 'spaced' | 'bit-image-grid';
}

/** A totals row under the items. */
export interface LineItemTotals {
  readonly quantity?: string | undefined;
  readonly amount: string;
}

/** The texts that a layout must have room for. */
export interface LineItemTableContent {
  readonly items: readonly LineItemRow[];
  readonly totals?: readonly LineItemTotals[];
}

/**
 * The order in which the keys were added is the order on paper, so code that rebuilds a widths
 * object must keep it.
 */
export function columnsOf(widths: ColumnWidths): ColumnKind[] {
  return Object.keys(widths) as ColumnKind[];
}

/**
 * The name is included even if it has no column, because buildLineItemTableRows then prints it on
 * a line above.
 */
export function headerTexts(widths: ColumnWidths): ColumnTexts {
  const headers = columnsOf(widths).map((kind) => [kind, COLUMNS[kind].header]);
  return { name: COLUMNS.name.header, ...Object.fromEntries(headers) };
}

export function itemTexts(item: LineItemRow, widths: ColumnWidths): ColumnTexts {
  const { unitPrice, packRatio: ratio, quantity: baseQty } = item;
  const line = { ...item, ratio, baseQty, piecePrice: unitPrice };
  // The other columns change this text: with a pack column the quantity is written in packs where
  // possible, and without a price column it is asked to show its unit. It is not called for an
  // item that brings its own quantityText.
  const quantity = () =>
    'pack' in widths
      ? formatQuantityWithPackUnit(baseQty, item)
      : formatPrintQuantityColumn({ ...line, showUnit: !('unitPrice' in widths) });
  return {
    name: item.name,
    barcode: item.barcode?.trim(),
    spec: item.spec?.trim(),
    pack: formatPackConversion(item),
    quantity: item.quantityText ?? quantity(),
    unitPrice: formatPrintUnitPriceColumn(line),
    amount: formatMoney(item.amount),
  };
}

/** A row, below the name if that has no column. */
export function buildLineItemTableRows(
  { widths, variant }: LineItemLayout,
  texts: ColumnTexts,
  { bold = false } = {},
): PrintCommand[] {
  const cells = columnsOf(widths).map((kind) => ({
    text: texts[kind] ?? '',
    flex: widths[kind] ?? 0,
    align: COLUMNS[kind].align,
    ...(kind === 'spec' && { preferWrap: true }),
  }));
  const rows = 'name' in widths ? [cells] : [[{ text: texts.name ?? '', flex: 1 }], cells];
  return rows.map((row) => ({ type: 'table-row', variant, cells: row, ...(bold && { bold }) }));
}

export function buildSalesTotalsRows(
  layout: LineItemLayout,
  { quantity, amount }: LineItemTotals,
  { label = '合计:', bold = false } = {},
): PrintCommand[] {
  // Columns without a total, such as the unit price, stay blank. The label follows the name: in
  // its column, or on a line above.
  return buildLineItemTableRows(layout, { name: label, quantity, amount }, { bold });
}

/** The width of the widest text in each column, totals included. */
export function naturalWidths({ items, totals = [] }: LineItemTableContent, columns: ColumnWidths) {
  // Totals carry no name here, so the width of their label is not counted.
  const rows: readonly ColumnTexts[] = [...items.map((item) => itemTexts(item, columns)), ...totals];
  return (kind: ColumnKind): number => maxDisplayWidth(rows.map((texts) => texts[kind]));
}

export function maxDisplayWidth(texts: readonly (string | undefined)[]): number {
  // The leading 0 is the answer for an empty list, where Math.max alone would give -Infinity.
  return Math.max(0, ...texts.map((text) => (text ? getTableCellDisplayWidth(text) : 0)));
}

/** Shares the extra width evenly. The first columns get the rest. */
export function distributeColumnWidths(widths: readonly number[], extra: number): number[] {
  // An extra of 11 over three columns gives a share of 3 and a rest of 2, so the columns gain 4, 4
  // and 3. The sum grows by exactly the extra, which must be a whole number of zero or more.
  const share = Math.floor(extra / widths.length);
  const rest = extra % widths.length;
  return widths.map((width, index) => width + share + (index < rest ? 1 : 0));
}

export function spreadOverColumns(widths: ColumnWidths, extra: number): ColumnWidths {
  const kinds = columnsOf(widths);
  const spread = distributeColumnWidths(
    kinds.map((kind) => widths[kind] ?? 0),
    extra,
  );
  return Object.fromEntries(kinds.map((kind, index) => [kind, spread[index]]));
}
