/*
 * Chooses the columns and widths of a sales table. resolveSalesLayout tries the special modes
 * first, then fixed shares of the line, and measures the content only where shares would not do.
 * The measured layout gives the figures their full width and leaves the remainder to the name and
 * spec. The display helpers at the end decide beforehand whether specs and barcodes get a column,
 * a caption or nothing, and their answers come in through the choice.
 */
import { resolveContinuousLineUnit } from '@marwinto/shared/units';
import { allocateTableColumnWidths } from '../encoders/index.ts';
import { buildDmItemLayout } from './dot-matrix-layout.ts';
import {
  type ColumnWidths,
  columnsOf,
  type LineItemLayout,
  type LineItemTableContent,
  naturalWidths,
  spreadOverColumns,
} from './layout.ts';
import { hasPackConversion, type LineItemRow } from './rows.ts';

export type SalesTableMode = 'dot-matrix' | 'share' | 'wide-thermal';
export type BarcodeDisplay = 'none' | 'column' | 'caption';
export type SpecDisplay = 'none' | 'column' | 'caption';

/** The narrowest line with a column for colours and sizes. */
const SPEC_COLUMN_MIN_LINE_WIDTH = 48;
const SPEC_COLUMN_MIN_WIDTH = 6;
const NAME_MIN_WIDTH = 4;
const WIDE_LINE_WIDTH = 64;

const FIXED_WIDTHS = {
  regular: { name: 11, quantity: 4, unitPrice: 5, amount: 7 },
  wide: { name: 14, quantity: 4, unitPrice: 6, amount: 8 },
} as const;

/** Shares of a line. */
const SHARES = {
  standard: {
    priced: { name: 42, quantity: 20, unitPrice: 20, amount: 18 },
    plain: { name: 52, quantity: 22, amount: 26 },
  },
  barcode: {
    priced: { name: 24, barcode: 26, quantity: 16, unitPrice: 16, amount: 18 },
    plain: { name: 32, barcode: 26, quantity: 18, amount: 24 },
  },
  barcodeAndSpec: {
    priced: { name: 16, barcode: 20, spec: 30, quantity: 10, unitPrice: 10, amount: 14 },
    plain: { name: 18, barcode: 22, spec: 32, quantity: 12, amount: 16 },
  },
} as const satisfies Readonly<Record<string, Readonly<Record<'priced' | 'plain', ColumnWidths>>>>;

export interface SalesLayoutChoice {
  readonly lineWidth: number;
  readonly showUnitPrice: boolean;
  readonly barcodes: BarcodeDisplay;
  readonly specs: SpecDisplay;
  readonly mode?: SalesTableMode | undefined;
}

export function resolveSalesLayout(content: LineItemTableContent, choice: SalesLayoutChoice): LineItemLayout {
  const { lineWidth, showUnitPrice, barcodes, specs, mode } = choice;
  const columns = { barcode: barcodes === 'column', spec: specs === 'column', unitPrice: showUnitPrice };
  if (mode === 'dot-matrix') return buildDmItemLayout(content, lineWidth, columns);
  // Without packs among the items, this mode goes on to the general rules below.
  if (mode === 'share' && hasPackConversion(content.items)) return sharePackLayout(columns);

  const prices = showUnitPrice ? 'priced' : 'plain';
  // Must come before the measuring, since the measured layout has no barcode column and would drop
  // the barcodes.
  if (columns.barcode) {
    return { variant: 'spaced', widths: SHARES[columns.spec ? 'barcodeAndSpec' : 'barcode'][prices] };
  }
  const standard: LineItemLayout = { variant: 'spaced', widths: SHARES.standard[prices] };
  const spreadsSpareWidth = mode === 'wide-thermal' && specs === 'none';
  // Shares are kept only if nothing here applies: texts of their own and continuous units are
  // measured in any case, other items only when a figure would not fit its share.
  const needsMeasure =
    columns.spec ||
    spreadsSpareWidth ||
    content.items.some((item) => item.quantityText !== undefined || resolveContinuousLineUnit(item)) ||
    !figuresFit(standard, content, lineWidth);
  return needsMeasure ? buildMeasuredSalesLayout(content, choice, spreadsSpareWidth) : standard;
}

/** Whether all figures fit on one line, because a price that runs on in the next line reads as a smaller one. */
function figuresFit({ widths }: LineItemLayout, content: LineItemTableContent, lineWidth: number): boolean {
  const kinds = columnsOf(widths);
  const cells = kinds.map((kind) => ({ text: '', flex: widths[kind] ?? 0 }));
  const allocated = allocateTableColumnWidths(cells, lineWidth, false);
  const natural = naturalWidths(content, widths);
  // A name may wrap, so it is not checked. A column that was allotted no width fails as soon as it
  // has text.
  return kinds.every((kind, index) => kind === 'name' || natural(kind) <= (allocated[index] ?? 0));
}

function sharePackLayout(columns: { barcode: boolean; spec: boolean; unitPrice: boolean }): LineItemLayout {
  return {
    variant: 'spaced',
    widths: {
      name: 13,
      ...(columns.barcode && { barcode: 20 }),
      ...(columns.spec && { spec: 17 }),
      pack: 15,
      quantity: 9,
      ...(columns.unitPrice && { unitPrice: 12 }),
      amount: 14,
    },
  };
}

/**
 * The figures take what they need, the name and the spec share the rest. Where that is too little, the name gets a line
 * of its own.
 */
function buildMeasuredSalesLayout(
  content: LineItemTableContent,
  { lineWidth, showUnitPrice, specs }: SalesLayoutChoice,
  spreadsSpareWidth: boolean,
): LineItemLayout {
  const fixed = FIXED_WIDTHS[lineWidth >= WIDE_LINE_WIDTH ? 'wide' : 'regular'];
  const hasSpec = specs === 'column';
  // The 0 is not a width. The key alone tells itemTexts that there is a price column, which
  // affects how the quantity is written.
  const natural = naturalWidths(content, showUnitPrice ? { unitPrice: 0 } : {});
  const amount = Math.max(fixed.amount, natural('amount'));
  const unitPrice = showUnitPrice ? Math.max(fixed.unitPrice, natural('unitPrice')) : 0;
  const quantity = Math.max(fixed.quantity, natural('quantity'));
  const figures = { quantity, ...(showUnitPrice && { unitPrice }), amount };

  const minSpec = hasSpec ? SPEC_COLUMN_MIN_WIDTH : 0;
  // One blank between neighbouring columns: two for name, quantity and amount, and one more for
  // each optional column.
  const separators = 2 + Number(hasSpec) + Number(showUnitPrice);
  const names = lineWidth - separators - amount - unitPrice - quantity;
  // Taking the name out of the row also frees one blank, hence the 1 added below. On a line of 32
  // with figures of 5, 10 and 12, names is 2, which is under 4. The spare 3 widens the figures to
  // 6, 11 and 13, and with two blanks the row is 32 again.
  if (names < NAME_MIN_WIDTH + minSpec) {
    const spare = Math.max(0, names + 1);
    return {
      variant: 'spaced',
      widths: hasSpec ? { spec: spare, ...figures } : spreadOverColumns(figures, spare),
    };
  }
  // With a price, a spec and the smallest figures, a line of 48 leaves 28. The name keeps 11 and
  // the spec gets 17. If less is left, the spec holds its minimum and the name gives way.
  const spec = hasSpec ? Math.max(minSpec, names - fixed.name) : 0;
  const name = names - spec;
  // Width that the name has beyond its fixed size is shared by all columns, the name among them.
  // On a line of 64 with a price and the smallest figures, the name would have 43; 29 of that are
  // spread, which gives 22, 11, 13 and 15.
  const spare = spreadsSpareWidth ? Math.max(0, name - fixed.name) : 0;
  const widths = { name: name - spare, ...(hasSpec && { spec }), ...figures };
  return { variant: 'spaced', widths: spreadOverColumns(widths, spare) };
}

export function resolveSalesSpecDisplay(items: readonly LineItemRow[], lineWidth: number): SpecDisplay {
  if (!hasAnySalesLineSpec(items)) return 'none';
  // A line of exactly 48 already gets the column.
  return lineWidth >= SPEC_COLUMN_MIN_LINE_WIDTH ? 'column' : 'caption';
}

/**
 * Barcodes of blanks count as missing. resolveSalesLayout takes its choice as given, so without
 * this step a requested column would be printed empty.
 */
export function resolveEffectiveSalesBarcodeDisplay(
  requested: BarcodeDisplay,
  items: readonly Pick<LineItemRow, 'barcode'>[],
): BarcodeDisplay {
  return items.some(({ barcode }) => barcode?.trim()) ? requested : 'none';
}

export function hasAnySalesLineSpec(items: readonly LineItemRow[]): boolean {
  return items.some(({ spec }) => spec?.trim());
}
