import { isFiniteNumber, safeAdd } from '@marwinto/shared/money';
import {
  type OcrTableData,
  PURCHASE_OCR_AMOUNT_HEADERS,
  readOcrTableRows,
  readWrittenNumber,
  resolvePurchaseOcrColumns,
  writeAmount,
} from '@marwinto/shared/ocr';
import type { PurchaseOcrLeftOutRow, PurchaseOcrParsedRow } from './parse-result.ts';

const TOTAL = /^(?:本[单次页]|全单)?[合总共]计(?:$|\P{Script=Han}|[金数件])/u;
/** What is settled together with the goods, so that the total is another. */
const SETTLED = /优惠|折|抹零|运费|邮费|税|欠|押金|退/;

/**
 * The note's own total where its lines come to something else: one may be missing. Where a line is in doubt already, that
 * says nothing more.
 */
export function findOpenTotal(
  table: OcrTableData,
  headerRowIndex: number,
  items: readonly PurchaseOcrParsedRow[],
): Omit<PurchaseOcrLeftOutRow, 'sourceRowIndex'> | undefined {
  const isRead = items.every(({ issues, amount, unitPrice }) => !issues && (amount > 0 || unitPrice === 0));
  const [headers = [], ...rows] = readOcrTableRows(table).slice(headerRowIndex);
  if (!isRead || rows.flat().some((text) => SETTLED.test(text))) return undefined;

  const meanings = resolvePurchaseOcrColumns(headers, rows);
  const totals = rows.filter((row) =>
    TOTAL.test(row.find((text) => /\p{L}/u.test(text))?.replace(/\s/g, '') ?? ''),
  );
  const figuresUnder = (words: readonly string[]): readonly number[] =>
    totals.flatMap(
      (row) =>
        row
          .filter((_, column) => words.includes(meanings[column] ?? ''))
          .map(readWrittenNumber)
          .find(isFiniteNumber) ?? [],
    );
  const amounts = figuresUnder(PURCHASE_OCR_AMOUNT_HEADERS);
  const isCountedAlike = new Set(items.map(({ rawUnit }) => rawUnit)).size === 1;
  const figures = amounts.length > 0 || !isCountedAlike ? amounts : figuresUnder(['数量']);
  // A column 合计 may count pieces.
  const sums = [items.map(({ amount }) => amount), items.map(({ quantity }) => quantity)];
  const open = figures.find((figure) => !sums.some((lines) => isSumOfRun(figure, lines)));
  if (open === undefined) return undefined;
  const sum = safeAdd(...(sums[amounts.length > 0 ? 0 : 1] ?? []));
  return {
    productIdentifier: `合计 ${writeAmount(open)}`,
    reason: 'total',
    warning: `各行加起来是 ${writeAmount(sum)}，请核对是否漏了行`,
  };
}

/** Parts of a note may have totals of their own. Amounts are rounded down to a yuan. */
function isSumOfRun(total: number, lines: readonly number[]): boolean {
  return lines.some((_, first) => {
    let sum = 0;
    return lines.slice(first).some((line) => {
      sum = safeAdd(sum, line);
      return Math.abs(sum - total) < 1;
    });
  });
}
