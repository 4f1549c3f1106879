import { safeMultiply } from '@marwinto/shared/money';
import {
  contentsOfPackHeader,
  isMatrixHeader,
  kindOfPurchaseOcrHeader,
  PIECE_UNITS,
  PURCHASE_OCR_AMOUNT_HEADERS,
  PURCHASE_OCR_FIGURE_HEADERS,
  parsePurchaseOcrPrice,
  parsePurchaseOcrQuantity,
  readWrittenNumber,
  readWrittenPack,
  writeAmount,
} from '@marwinto/shared/ocr';
import { MEASURE_DIMENSIONS } from '@marwinto/shared/units';
import { readPurchaseOcrColumns, unitOfQuantityHeader } from './columns.ts';
import { countPackedSizes, withTexts } from './packed-sizes.ts';
import type { TableBody } from './stacked-tables.ts';

type Texts = readonly string[];

const QUANTITY = '数量';
/** Pieces beside the packs. */
const LOOSE = /^(?:散|零(?!售)|尾(?!款))/;
/** 1*20 is one pack of twenty. */
const ONE_PACK = /^1\s*[*×xX]\s*(\d+)/;

interface PackedColumns {
  readonly quantity: number;
  /** The column of the unit, which is added behind the others when the paper has none. */
  readonly unit: number;
  readonly price: number;
  /** The unit that the header of the quantities names. */
  readonly countedUnit: string;
  readonly priceUnit: string | undefined;
}

/** Counts the pieces where a note has the number of packs, and what one of them holds. */
export function countPackedGoods(table: TableBody): TableBody {
  const { headers, rows } = table;
  const { columns, priceUnit } = readPurchaseOcrColumns(headers, rows, MEASURE_DIMENSIONS);
  const meanings = columns.map(({ header }) => header);
  const quantity = meanings.indexOf(QUANTITY);
  if (quantity === -1) return table;
  if (headers.some(isMatrixHeader)) return countPackedSizes(table, meanings);

  const written = meanings.indexOf('单位');
  const header = headers[quantity] ?? '';
  const holdsPieces = rows.some((row) => readContents(row, headers, '件') !== undefined);
  const countedUnit = unitOfQuantityHeader(header) ?? (/^件数?$/.test(header) && holdsPieces ? '件' : '');
  const unit = written === -1 ? headers.length : written;
  const found = { quantity, unit, price: meanings.indexOf('单价'), countedUnit, priceUnit };
  const counted = rows.map((row) => countPieces(row, headers, found));
  if (counted.every((row) => row === undefined)) return table;
  // Behind them, 合计 may add up pieces as well as money.
  const sums = amountColumns(headers).filter((column) =>
    counted.every(
      (row) => !row || readWrittenNumber(row[column] ?? '') === readWrittenNumber(row[quantity] ?? ''),
    ),
  );
  return {
    headers: withTexts(headers, [
      ...sums.map((column) => [column, ''] as const),
      [quantity, QUANTITY],
      [unit, headers[unit] ?? '单位'],
    ]),
    rows: rows.map((row, index) => counted[index] ?? keepUnit(row, found)),
  };
}

function amountColumns(headers: Texts): readonly number[] {
  return [...headers.keys()].filter((column) =>
    PURCHASE_OCR_AMOUNT_HEADERS.includes(kindOfPurchaseOcrHeader(headers[column] ?? '') ?? ''),
  );
}

/** Undefined for a row that counts no packs, or doesn't say what they hold. */
function countPieces(row: Texts, headers: Texts, columns: PackedColumns): Texts | undefined {
  const { quantity = 0, unit } = parsePurchaseOcrQuantity(row[columns.quantity] ?? '');
  const pack = columns.countedUnit || (unit ?? row[columns.unit] ?? '');
  const outer = readContents(row, headers, pack);
  const inner = outer?.unit ? readContents(row, headers, outer.unit) : undefined;
  const held = outer && inner ? { ratio: outer.ratio * inner.ratio, unit: inner.unit } : outer;
  if (quantity <= 0 || !held) return undefined;
  const pieces = quantity * held.ratio;
  const price = parsePurchaseOcrPrice(row[columns.price] ?? '');
  const comesTo = (count: number): boolean =>
    amountColumns(headers).some(
      (column) => readWrittenNumber(row[column] ?? '') === safeMultiply(price.unitPrice ?? 0, count),
    );
  const write = (count: string, countUnit: string): Texts =>
    withTexts(row, [
      [columns.quantity, count],
      [columns.unit, countUnit],
    ]);
  const pieceUnit = PIECE_UNITS.includes(held.unit) ? '' : held.unit;
  if (comesTo(pieces)) return write(writeAmount(pieces), pieceUnit);
  const loose = row[headers.findIndex((header) => LOOSE.test(header))];
  if (loose) return write(`${quantity}×${held.ratio}+${loose}`, '');
  if (pack === '') {
    // Two of twenty may be forty, and thirty of twenty are no packs.
    return comesTo(quantity) || quantity >= held.ratio ? undefined : write(`${quantity}×${held.ratio}`, '');
  }
  const isPriceOfPack =
    comesTo(quantity) || (price.unit ?? columns.priceUnit) === pack || columns.countedUnit === '';
  return isPriceOfPack
    ? write(writeAmount(quantity), `${pack}(${held.ratio}${held.unit})`)
    : write(writeAmount(pieces), pieceUnit);
}

/** The contents of a pack, which some write beside the goods, "20双/箱", as they write "120/箱" for its price. */
function readContents(
  row: Texts,
  headers: Texts,
  pack: string,
): { readonly ratio: number; readonly unit: string } | undefined {
  for (const [column, text] of row.entries()) {
    const header = headers[column] ?? '';
    const head = contentsOfPackHeader(header);
    if (head && (pack === '' || head.pack === pack)) {
      const ratio = readWrittenNumber(text);
      if (ratio) return { ratio, unit: head.unit };
    }
    const isRemark = !head && !PURCHASE_OCR_FIGURE_HEADERS.includes(kindOfPurchaseOcrHeader(header) ?? '');
    const [, inOne] = (isRemark && ONE_PACK.exec(text)) || [];
    if (inOne) return { ratio: Number(inOne), unit: '' };
    // "每件2个扣" describes the goods.
    const isPack = pack !== '' && (pack !== '件' || /^\d/.test(text));
    const written = isRemark && isPack ? readWrittenPack(text) : undefined;
    if (written?.name === pack) return { ratio: written.ratio, unit: written.pieceUnit };
  }
  return undefined;
}

/** The other rows keep the unit of the header. Sums below the goods count packs, and have no price. */
function keepUnit(row: Texts, { quantity, unit, price, countedUnit }: PackedColumns): Texts {
  if (countedUnit === '' || !row[quantity]) return row;
  return withTexts(row, row[price] ? [[unit, countedUnit]] : [[quantity, '']]);
}
