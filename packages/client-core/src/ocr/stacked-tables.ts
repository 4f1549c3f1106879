import { findPurchaseOcrPiecesColumn, isMatrixHeader, isMeasuredQuantityHeader } from '@marwinto/shared/ocr';
import { MEASURE_DIMENSIONS } from '@marwinto/shared/units';
import { readPurchaseOcrColumns } from './columns.ts';

type Texts = readonly string[];

export interface TableBody {
  readonly headers: Texts;
  readonly rows: readonly Texts[];
}

/** A column by its meaning, with its header as the paper has it; blank where that would say too much of other tables. */
interface StatedColumn {
  readonly header: string;
  readonly printed: string;
  readonly textOf: (row: Texts) => string;
}

/** One table of several: columns that say the same become one. */
export function stackTables(tables: readonly TableBody[]): TableBody {
  const [first = { headers: [], rows: [] }] = tables;
  const isUniform = tables.every(({ headers }) => headers.join('|') === first.headers.join('|'));
  if (isUniform) return { headers: first.headers, rows: tables.flatMap(({ rows }) => rows) };
  const stated = tables.map((table) => ({ rows: table.rows, columns: numberRepeated(stateColumns(table)) }));
  const columnsByKey = Map.groupBy(
    stated.flatMap(({ columns }) => [...columns]),
    ([key]) => key,
  );
  return {
    headers: [...columnsByKey.values()].map((same) => headerOf(same.map(([, column]) => column))),
    rows: stated.flatMap(({ rows, columns }) =>
      rows.map((row) => [...columnsByKey.keys()].map((key) => columns.get(key)?.textOf(row) ?? '')),
    ),
  };
}

function numberRepeated(columns: readonly StatedColumn[]): ReadonlyMap<string, StatedColumn> {
  return new Map(
    columns.map((column, index) => {
      const earlier = columns.slice(0, index).filter(({ header }) => header === column.header);
      return [`${column.header} ${earlier.length}`, column];
    }),
  );
}

function headerOf([first, ...others]: readonly StatedColumn[]): string {
  const { header = '', printed = '' } = first ?? {};
  return printed !== '' && others.every((other) => other.printed === printed) ? printed : header;
}

/**
 * Names the columns by their meaning: 批价 here is 单价 there. The units in their headers hold for their own rows alone.
 * Where none has the quantities, somebody has to read them.
 */
function stateColumns({ headers, rows }: TableBody): readonly StatedColumn[] {
  const { columns, quantityUnit, priceUnit } = readPurchaseOcrColumns(headers, rows, MEASURE_DIMENSIONS);
  const isMatrix = headers.some(isMatrixHeader);
  // Sizes are counted, however much the goods weigh.
  const meanings = columns.map(({ header, text }) =>
    isMatrix && isMeasuredQuantityHeader(text) ? undefined : header,
  );
  const pieces = findPurchaseOcrPiecesColumn(headers, meanings, rows);
  const units: Readonly<Record<string, string | undefined>> = { 数量: quantityUnit, 单价: priceUnit };
  const read = meanings.flatMap((meaning, column): StatedColumn | [] => {
    if (meaning === undefined) return [];
    const header = column === pieces ? '数量' : meaning;
    const isOwn = column === pieces || units[header] !== undefined;
    return { header, printed: isOwn ? '' : (headers[column] ?? ''), textOf: (row) => row[column] ?? '' };
  });
  const textUnder = (header: string, row: Texts): string =>
    read.find((column) => column.header === header)?.textOf(row) ?? '';
  const add = (header: string, text: string | undefined, beside: string): StatedColumn | [] =>
    text === undefined
      ? []
      : { header, printed: '', textOf: (row) => textUnder(header, row) || (textUnder(beside, row) && text) };
  const isCounted = isMatrix || read.some(({ header }) => header === '数量');
  return [
    read,
    add('单位', quantityUnit, '数量'),
    add('单价单位', priceUnit, '单价'),
    add('数量', isCounted ? undefined : '?', '单价'),
  ].flat();
}
