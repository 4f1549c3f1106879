/*
 * Works out column widths for an item table drawn as a grid. buildDmItemLayout gives the shown
 * columns small start widths, widens them towards their widest text, then hands out what is left
 * of the line. Row builders take both the columns and their order from the keys of the result.
 */
import {
  type ColumnKind,
  type ColumnWidths,
  columnsOf,
  type LineItemLayout,
  type LineItemTableContent,
  naturalWidths,
  spreadOverColumns,
} from './layout.ts';
import { hasPackConversion } from './rows.ts';

const START_WIDTHS = {
  name: 10,
  barcode: 4,
  spec: 6,
  pack: 8,
  quantity: 4,
  unitPrice: 6,
  amount: 8,
} as const satisfies ColumnWidths;

/** The order in which columns grow to the width of their widest text, while there is room. */
const GROWTH_ORDER: readonly ColumnKind[] = ['amount', 'unitPrice', 'quantity', 'pack', 'barcode', 'spec'];

/** A grid has a divider before, between and after its columns. */
export function gridBudget(lineWidth: number, columns: number): number {
  // Three columns have four dividers, so a line of 60 leaves 56 for text.
  return lineWidth - columns - 1;
}

export function buildDmItemLayout(
  content: LineItemTableContent,
  lineWidth: number,
  columns: { readonly barcode: boolean; readonly spec: boolean; readonly unitPrice: boolean },
): LineItemLayout {
  const shown: Partial<Readonly<Record<ColumnKind, boolean>>> = {
    ...columns,
    pack: hasPackConversion(content.items),
  };
  const kinds = columnsOf(START_WIDTHS).filter((kind) => shown[kind] !== false);
  const widths: Partial<Record<ColumnKind, number>> = {};
  for (const kind of kinds) widths[kind] = START_WIDTHS[kind];

  let remaining = gridBudget(lineWidth, kinds.length);
  for (const kind of kinds) remaining -= START_WIDTHS[kind];
  // Measuring asks which columns exist, not how wide they are, so widths must have its keys by
  // now.
  const natural = naturalWidths(content, widths);
  for (const kind of GROWTH_ORDER) {
    const width = widths[kind];
    if (width === undefined) continue;
    // On a narrow line remaining can be negative from the start. The clamps keep a column from
    // shrinking below its start width.
    const growth = Math.min(Math.max(0, remaining), Math.max(0, natural(kind) - width));
    widths[kind] = width + growth;
    remaining -= growth;
  }
  if (remaining <= 0) return { variant: 'bit-image-grid', widths };
  // The name took no part in the growth. Beside a spec it gets the whole rest, otherwise all
  // columns share it.
  return {
    variant: 'bit-image-grid',
    widths: columns.spec
      ? { ...widths, name: START_WIDTHS.name + remaining }
      : spreadOverColumns(widths, remaining),
  };
}
