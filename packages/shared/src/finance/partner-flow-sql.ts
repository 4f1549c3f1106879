/*
 * Writes the choice of a partner's flows as an SQL condition. The opening sources come from the
 * same list that the rule in memory reads, so a new source reaches both. Each finished condition
 * is in brackets, so a caller can join it to others with AND.
 */
import type { BusinessSqlDialect } from '../documents/validity-sql.ts';
import { sqlIdentifier, sqlStringLiteral } from '../text/sql.ts';
import { OPENING_BALANCE_SOURCES } from './opening-balance.ts';
import { assertPartnerFlowSelection, type PartnerFlowSelection } from './partner-period.ts';

export function businessOpeningSourceSql(alias: string): string {
  const flow = sqlIdentifier(alias);
  // A bare comparison with NULL gives NULL, and so does its NOT, which would drop flows without a
  // reference from a period.
  const equals = (column: string, value: string) =>
    `COALESCE(${flow}.${column}, '') = ${sqlStringLiteral(value)}`;
  const sources = OPENING_BALANCE_SOURCES.map(({ referenceType, referenceNo }) => {
    const isType = equals('reference_type', referenceType);
    return referenceNo === undefined ? isType : `(${isType} AND ${equals('reference_no', referenceNo)})`;
  });
  return `(${sources.join(' OR ')})`;
}

/** `selectPartnerFlowRows` inside the database, but for deleted rows: leaving them out is the caller's part. */
export function buildPartnerFlowSelectionSql(
  alias: string,
  selection: PartnerFlowSelection,
  dialect: BusinessSqlDialect,
): string {
  const isOpening = businessOpeningSourceSql(alias);
  // Throws on an invalid date or a reversed period before either gets into the query.
  assertPartnerFlowSelection(selection);
  if (selection.kind === 'initial') return isOpening;

  const occurredAt = `${alias}.occurred_at`;
  const bounds =
    selection.kind === 'period'
      ? ([
          ['>=', selection.start],
          ['<=', selection.end],
        ] as const)
      : ([
          ['<', selection.before],
          ['<=', selection.through],
        ] as const);
  // An absent bound adds no condition, so that side stays open.
  const withinBounds = bounds.flatMap(([operator, bound]) =>
    bound ? [`${occurredAt} ${operator} ${timeLiteral(bound, dialect)}`] : [],
  );
  // Undated flows stay out even without bounds, as they do in memory.
  const isDated = `(${[`${occurredAt} IS NOT NULL`, ...withinBounds].join(' AND ')})`;
  return selection.kind === 'period' ? `(NOT ${isOpening} AND ${isDated})` : `(${isOpening} OR ${isDated})`;
}

function timeLiteral(time: Date, dialect: BusinessSqlDialect): string {
  // SQLite compares epoch milliseconds. Postgres ignores the zone in a plain `timestamp`, so the
  // literal stands for the clock time in UTC.
  return dialect === 'sqlite' ? String(time.getTime()) : `${sqlStringLiteral(time.toISOString())}::timestamp`;
}
