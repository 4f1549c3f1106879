import { isFiniteNumber, safeAdd, safeMultiply } from '@marwinto/shared/money';
import {
  isColorHeader,
  isPurchaseOcrSizeMatrixHeader,
  parsePurchaseOcrPrice,
  parsePurchaseOcrQuantity,
  readWrittenNumber,
  writeAmount,
} from '@marwinto/shared/ocr';

type Texts = readonly string[];

/** Goods have at least a name, a quantity and a price. */
const MIN_WIDTH = 3;
const FIGURES = ['数量', '单价', '金额'];
const FIGURE_ALONE = /^[¥￥]?\s*\d[\d.,]*\s*(?:\p{Script=Han}|kg|pcs)?$/iu;
const MONEY = /[¥￥元块]/;
const COUNTED = /\d\s*(?![元块])\p{L}/u;
const LINE_NUMBER = /^\d{1,2}$/;
/** "围巾 5条×21=105" and "8元×10双". */
const WORKED =
  /^(?:(.*\S)\s+)?([¥￥]?\d[\d.]*\p{Script=Han}?)\s*[×xX*＊]\s*([¥￥]?\d[\d.]*\p{Script=Han}?)(?:\s*=\s*([\d.]+)\s*元?)?$/u;

/**
 * Lists on plain paper have no heads at all. Three columns of figures of which two make the third are the quantity, the
 * price and the amount.
 */
export function headPlainList(rows: readonly Texts[]): readonly Texts[] | undefined {
  const worked = rows.map(readWorkedLine);
  const start = worked.findIndex((line) => line !== undefined);
  if (start !== -1)
    return rows.map((row, index) => worked[index] ?? row).toSpliced(start, 0, ['商品', ...FIGURES]);
  const figures = rows.map((row) => row.map(readFigure));
  const lines = [...rows.keys()].filter(
    (row) => (figures[row] ?? []).filter(isFiniteNumber).length >= MIN_WIDTH,
  );
  const columns = [...(rows[lines[0] ?? -1] ?? []).keys()];
  const makesAmount = (row: number, column: number): boolean => {
    const [quantity, price, amount] = (figures[row] ?? []).slice(column);
    return quantity !== undefined && price !== undefined && amount === safeMultiply(price, quantity);
  };
  const quantity = columns.find(
    (column) => column > 0 && lines.filter((row) => makesAmount(row, column)).length * 2 > lines.length,
  );
  if (quantity === undefined) return headShortList(rows);
  return headLines(rows, lines, [...columns.slice(0, quantity).map(() => ''), ...FIGURES]);
}

/** Heads the columns as given, and the others by what stands in them. */
function headLines(rows: readonly Texts[], lines: readonly number[], heads: Texts): readonly Texts[] {
  const isOneOfSeveral = heads.indexOf('数量') > 1;
  const [first = 0] = lines;
  const names = heads.map((head, column) => {
    const texts = lines.flatMap((row) => rows[row]?.[column] || []);
    return head || headOf(texts, isOneOfSeveral);
  });
  return rows.toSpliced(first, 0, names);
}

/** Heads lists with two figures behind a name. A price alone stands before the quantity, maybe an amount behind it. */
function headShortList(rows: readonly Texts[]): readonly Texts[] | undefined {
  const lines = [...rows.keys()].filter((row) => nameColumnOf(rows[row] ?? []) !== -1);
  const listed = lines.map((row) => rows[row] ?? []);
  const [first] = listed;
  if (!first || listed.some(({ length }) => length !== first.length)) return undefined;
  const names = first.slice(0, -2).map((_, column) => (column === nameColumnOf(first) ? '商品' : ''));
  const isPriceFirst = listed.some((row) => MONEY.test(row.at(-2) ?? '') || COUNTED.test(row.at(-1) ?? ''));
  if (isPriceFirst) return headLines(rows, lines, [...names, '单价', '数量']);
  const others = rows.filter((_, row) => !lines.includes(row)).flat();
  const [meaning, ...otherMeanings] = meaningsOfMoney(listed, others);
  const withOthers = rows.map((row, index) =>
    lines.includes(index) ? [...row, ...otherMeanings.map(() => row.at(-1) ?? '')] : row,
  );
  return headLines(withOthers, lines, [...names, '数量', meaning, ...otherMeanings]);
}

/**
 * Whether the last figures are prices or amounts, as the total of the list tells, or the head of cloth that is sold by
 * the metre. Without either they stand for both, so that somebody looks at whatever is more than one piece.
 */
function meaningsOfMoney(listed: readonly Texts[], others: Texts): readonly [string, ...string[]] {
  if (others.join('|').includes('米|单价')) return ['单价'];
  const figures = listed.map((row) => row.slice(-2).map((text) => readFigure(text) ?? 0));
  const totals = others.map(readWrittenNumber);
  const amounts = figures.map(([quantity = 0, price = 0]) => safeMultiply(price, quantity));
  if (totals.includes(safeAdd(...amounts))) return ['单价'];
  return totals.includes(safeAdd(...figures.map(([, amount = 0]) => amount))) ? ['金额'] : ['单价', '金额'];
}

/** The column of the name in a line that ends with two figures and has no others but its number; -1 in any other row. */
function nameColumnOf(row: Texts): number {
  const texts = row.slice(0, -2);
  const column = LINE_NUMBER.test(texts[0] ?? '') ? 1 : 0;
  const name = texts[column] ?? '';
  const isLine =
    row.slice(-2).every((text) => FIGURE_ALONE.test(text)) &&
    (/\p{L}/u.test(name) || /^\d{3,}$/.test(name)) &&
    !texts.slice(column + 1).some((text) => FIGURE_ALONE.test(text));
  return isLine ? column : -1;
}

function readFigure(text: string): number | undefined {
  return parsePurchaseOcrQuantity(text).quantity ?? parsePurchaseOcrPrice(text).unitPrice;
}

/** Blank where the goods are found by their texts. */
function headOf(texts: Texts, isOneOfSeveral: boolean): string {
  if (isOneOfSeveral && texts.every((text) => /^\d{1,2}$/.test(text))) return '序';
  if (texts.every(isColorHeader)) return '颜色';
  return texts.every(isPurchaseOcrSizeMatrixHeader) ? '尺码' : '';
}

/** The goods of a line that works out what they come to. */
function readWorkedLine(row: Texts): Texts | undefined {
  const texts = row.filter(Boolean);
  const [, name = '', first = '', second = '', result] = WORKED.exec(texts.at(-1) ?? '') ?? [];
  const goods = [...texts.slice(0, -1), name].filter(Boolean).join(' ');
  // A carpet of 60×90 says nothing of money.
  const isWorked = result !== undefined || /[^\d.]/.test(first + second);
  if (!first || !goods || !isWorked) return undefined;
  const [quantity, price] = MONEY.test(first) ? [second, first] : [first, second];
  const amount = result ?? writeAmount(safeMultiply(readFigure(price) ?? 0, readFigure(quantity) ?? 0));
  return [goods, quantity, price, amount];
}
