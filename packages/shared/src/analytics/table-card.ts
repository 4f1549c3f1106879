/*
 * Prepares tables for display from two kinds of input. For query results it builds a column for
 * each key, with a label and an alignment, and reports the keys left without a Chinese label. For
 * untyped card payloads it reduces columns and cells to a plain form, and the render check runs on
 * that form instead of the raw input. The same two functions also serve list payloads under other
 * names.
 */
import { isFiniteNumber } from '../money/decimal.ts';
import { hasChineseCharacter } from '../text/chinese.ts';
import { isOneOf, isRecord, textOf, type UnknownRecord } from '../text/values.ts';
import type { ColumnAlign, TableColumn } from './card-payloads.ts';
import { looksNumericColumnKey, resolveAnalyticsDisplayLabel } from './column-labels.ts';

export interface DisplayColumn extends TableColumn {
  readonly align: ColumnAlign;
}

/**
 * Matched by `key`. An override for a key that the query did not return has no effect, and of two
 * for the same key the later one counts.
 */
export interface ColumnOverride {
  readonly key: string;
  readonly label?: string | null;
  readonly align?: ColumnAlign | null;
}

export type TableCell = string | number | null;

const ALIGNMENTS: readonly ColumnAlign[] = ['left', 'right', 'center'];

/** `missingKeys` are the columns that nobody can read, because they have no Chinese label. */
export function resolveSqlDisplayColumns(
  columnKeys: readonly string[],
  displayColumns: readonly ColumnOverride[] = [],
): { readonly columns: readonly DisplayColumn[]; readonly missingKeys: readonly string[] } {
  const overrides = new Map(displayColumns.map((column) => [column.key, column]));
  // The query's keys set the order and number of columns; overrides can change only label and
  // alignment.
  const columns = columnKeys.map((key): DisplayColumn => {
    const { label, align } = overrides.get(key) ?? {};
    return {
      key,
      label: resolveAnalyticsDisplayLabel(key, label),
      align: align ?? (looksNumericColumnKey(key) ? 'right' : 'left'),
    };
  });
  // An unknown key 'foo' without a label gets the label 'foo' and is reported here, yet it stays
  // in `columns`.
  const missingKeys = columns.filter(({ label }) => !hasChineseCharacter(label)).map(({ key }) => key);
  return { columns, missingKeys };
}

function normalizeColumn(value: unknown): TableColumn | undefined {
  if (!isRecord(value)) return undefined;
  const key = textOf(value.key);
  const label = textOf(value.label);
  // A column needs both a key and a label of its own; the label is not filled in from the key when
  // it is missing.
  if (!key || !label) return undefined;
  const { align } = value;
  return {
    key,
    label: resolveAnalyticsDisplayLabel(key, label),
    ...(isOneOf(ALIGNMENTS, align) && { align }),
  };
}

export function normalizeRowValue(cell: unknown): TableCell {
  if (cell === undefined || cell === null) return null;
  if (typeof cell === 'string' || isFiniteNumber(cell)) return cell;
  if (typeof cell === 'boolean') return cell ? '是' : '否';
  // Objects and arrays become JSON text, so [1, 2] turns into '[1,2]'. What remains is turned into
  // a string, such as the bigint 10n into '10'.
  return typeof cell === 'object' ? JSON.stringify(cell) : String(cell);
}

/** A row that is no record stays as it is, and the check of the list refuses it. */
function normalizeRow(row: unknown): unknown {
  if (!isRecord(row)) return row;
  return Object.fromEntries(Object.entries(row).map(([key, cell]) => [key, normalizeRowValue(cell)]));
}

/** The canonical form of a table, which comes out equal to itself. Without columns there is no table. */
export function normalizeTableCardPayload(payload: unknown): UnknownRecord {
  if (!isRecord(payload)) return {};
  const { columns, rows, ...rest } = payload;
  // Columns and rows go together: if either is no array, both are left out and just the other
  // fields remain.
  if (!Array.isArray(columns) || !Array.isArray(rows)) return rest;
  const readable = columns.map(normalizeColumn).filter((column) => column !== undefined);
  return readable.length > 0 ? { ...rest, columns: readable, rows: rows.map(normalizeRow) } : rest;
}

export function isRenderableTableCardPayload(payload: unknown): boolean {
  const { columns, rows } = normalizeTableCardPayload(payload);
  // A table with columns but no rows has a canonical form, but is not worth rendering.
  return Array.isArray(columns) && Array.isArray(rows) && rows.length > 0;
}

export {
  isRenderableTableCardPayload as isRenderableListRowsPayload,
  normalizeTableCardPayload as normalizeListRowsPayload,
};
