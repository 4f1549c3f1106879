/*
 * Builds one SELECT per table, joined by UNION ALL, which yields the table's name if it has rows
 * and an index without an entry in sqlite_stat1. Full indexes are looked up in the live database,
 * partial ones in MOBILE_DB_COMPOSITE_INDEXES, whose conditions tell which rows they cover.
 */
import { quoteIdentifier } from '@marwinto/object-store';
import { sqlStringLiteral } from '@marwinto/shared/text';
import { MEASURABLE_ROWS } from '../schema/default-statistics.ts';
import { MOBILE_DB_COMPOSITE_INDEXES } from '../schema/indexes.ts';

/** Finds the tables that have rows, and an index without statistics. */
export function buildMissingStatsSql(tables: readonly string[]): string {
  return tables.map(missingStatsOf).join(' UNION ALL ');
}

function missingStatsOf(table: string): string {
  const name = sqlStringLiteral(table);
  const rows = quoteIdentifier(table);
  const whole = `EXISTS (SELECT 1 FROM pragma_index_list(${name}) AS i WHERE i.partial = 0
    AND NOT EXISTS (SELECT 1 FROM sqlite_stat1 AS s WHERE s.tbl = ${name} AND s.idx = i.name))`;
  // A partial index counts only if it exists and covers more than MEASURABLE_ROWS rows: an offset
  // of 100 would demand a 101st.
  const partial = MOBILE_DB_COMPOSITE_INDEXES.flatMap((index) => {
    if (index.table !== table || index.where === undefined) return [];
    const indexName = sqlStringLiteral(index.name);
    // A partial index with few rows gets no statistics of its own.
    return `(EXISTS (SELECT 1 FROM sqlite_master WHERE type = 'index' AND name = ${indexName})
      AND NOT EXISTS (SELECT 1 FROM sqlite_stat1 WHERE tbl = ${name} AND idx = ${indexName})
      AND EXISTS (SELECT 1 FROM ${rows} WHERE ${index.where} LIMIT 1 OFFSET ${MEASURABLE_ROWS}))`;
  });
  return `SELECT ${name} AS name WHERE EXISTS (SELECT 1 FROM ${rows} LIMIT 1) AND (${[whole, ...partial].join(' OR ')})`;
}
