import { MEASURE_DIMENSIONS, type MeasureDimension } from '../units/measure-units.ts';
import {
  PURCHASE_OCR_CANONICAL_DESCRIPTOR,
  PURCHASE_OCR_CANONICAL_PRODUCT,
  PURCHASE_OCR_CANONICAL_STYLE,
} from './field-vocabulary.ts';
import { applyPurchaseOcrStyleHeaderFallbacks, type PurchaseOcrHeaderCell } from './header-inference.ts';
import {
  isPurchaseOcrRejectedTableHeader,
  measureQuantityWords,
  resolvePurchaseOcrAllowedTableHeader,
  splitEmbeddedHeaderBaseAndSuffix,
} from './header-vocabulary.ts';
import { isPurchaseOcrSizeMatrixHeader } from './identity.ts';

const QUANTITY = '数量';
const PIECE_COUNT = '件数';

/**
 * What each column of a table says, by the header above it; undefined for a column that the rules don't read. The
 * columns of a size matrix keep their sizes.
 */
export function resolvePurchaseOcrColumns(
  headerTexts: readonly string[],
  enabledDimensions: readonly MeasureDimension[] = MEASURE_DIMENSIONS,
): readonly (string | undefined)[] {
  const headers = headerTexts.map((text) => resolveHeader(text, enabledDimensions));
  chooseQuantityColumn(headers, headerTexts, enabledDimensions);
  nameRepeatedStyleColumns(headers);
  const cells = headerTexts
    .map((text, columnIndex): PurchaseOcrHeaderCell => ({ columnIndex, text }))
    .filter(({ text }) => !isPurchaseOcrSizeMatrixHeader(text));
  applyPurchaseOcrStyleHeaderFallbacks(headers, cells);
  return headers;
}

function resolveHeader(text: string, enabledDimensions: readonly MeasureDimension[]): string | undefined {
  if (isPurchaseOcrRejectedTableHeader(text)) return undefined;
  const options = { enabledDimensions };
  const base = splitEmbeddedHeaderBaseAndSuffix(text)?.base ?? text.split(/[及、]/, 1).join();
  return (
    resolvePurchaseOcrAllowedTableHeader(text, options) ??
    // "金额(元)", "规格/型号" and "品名及规格" say what their first words say.
    resolvePurchaseOcrAllowedTableHeader(base, options) ??
    text.trim()
  );
}

/** A weight or a count of parcels stands for the quantity only where the paper has no column for it. */
function chooseQuantityColumn(
  headers: (string | undefined)[],
  headerTexts: readonly string[],
  dimensions: readonly MeasureDimension[],
): void {
  const substitutes = [PIECE_COUNT, ...measureQuantityWords(dimensions)];
  const words = headerTexts.map((text) => splitEmbeddedHeaderBaseAndSuffix(text)?.base ?? text.trim());
  const isSubstitute = words.map((word) => substitutes.includes(word));
  const hasQuantity = headers.some((header, column) => header === QUANTITY && !isSubstitute[column]);
  const chosen = hasQuantity ? undefined : substitutes.find((word) => words.includes(word));
  const chosenColumn = chosen === undefined ? -1 : words.indexOf(chosen);
  for (const column of headers.keys()) {
    if (isSubstitute[column]) headers[column] = column === chosenColumn ? QUANTITY : undefined;
  }
}

/** "货号" beside "货名" and "款号" beside "货号" both tell the goods: the second is read as their name. */
function nameRepeatedStyleColumns(headers: (string | undefined)[]): void {
  const first = headers.indexOf(PURCHASE_OCR_CANONICAL_STYLE);
  for (let column = first + 1; first !== -1 && column < headers.length; column++) {
    if (headers[column] !== PURCHASE_OCR_CANONICAL_STYLE) continue;
    headers[column] = [PURCHASE_OCR_CANONICAL_DESCRIPTOR, PURCHASE_OCR_CANONICAL_PRODUCT].find(
      (name) => !headers.includes(name),
    );
  }
}
