import type { Clause, Condition } from './clauses.ts';
import type { Value } from './column.ts';
import { quoteIdentifier } from './table.ts';
import type { TableSql } from './table-sql.ts';

export interface Statement {
  readonly sql: string;
  readonly params: readonly Value[];
}

export function buildSelect(
  table: TableSql,
  clauses: readonly Clause<never>[],
  wanted: 'rows' | 'first' | 'count',
): Statement {
  const params: Value[] = [];
  const tests = [`"_status" <> 'deleted'`];
  const order: string[] = [];
  let skip = 0;
  let take = Number.POSITIVE_INFINITY;
  for (const clause of clauses) {
    if (clause.type === 'sortBy')
      order.push(`${columnSql(table, clause.column)} ${clause.order === 'desc' ? 'desc' : 'asc'}`);
    else if (clause.type === 'skip') skip = clause.count;
    else if (clause.type === 'take') take = clause.count;
    else tests.push(conditionSql(table, clause, params));
  }
  if (wanted === 'first') take = Math.min(take, 1);

  const isPaged = skip > 0 || take !== Number.POSITIVE_INFINITY;
  let sql = `select ${wanted === 'count' ? (isPaged ? '1' : 'count(*) as count') : table.selected} from ${table.quotedName}`;
  sql += ` where ${tests.join(' and ')}`;
  if (order.length > 0 && wanted !== 'count') sql += ` order by ${order.join(', ')}`;
  if (isPaged) {
    sql += ' limit ? offset ?';
    params.push(take === Number.POSITIVE_INFINITY ? -1 : take, skip);
  }
  if (wanted === 'count' && isPaged) sql = `select count(*) as count from (${sql})`;
  return { sql, params };
}

function conditionSql(table: TableSql, condition: Condition<never>, params: Value[]): string {
  if (condition.type === 'and' || condition.type === 'or') {
    const parts = condition.conditions.map((part) => conditionSql(table, part, params));
    if (parts.length === 0) return condition.type === 'and' ? '1' : '0';
    return `(${parts.join(` ${condition.type} `)})`;
  }
  const column = columnSql(table, condition.column);
  const test =
    condition.type === 'compare' ? compareSql(column, condition, params) : listSql(column, condition, params);
  return condition.column === '_status' && excludesSynced(condition)
    ? `(${test} and "_status" <> 'synced')`
    : test;
}

type Compare = Extract<Condition<never>, { type: 'compare' }>;
type OneOf = Extract<Condition<never>, { type: 'oneOf' | 'notOneOf' }>;

function compareSql(column: string, { operator, value }: Compare, params: Value[]): string {
  if (value === null)
    return operator === '=' ? `${column} is null` : operator === '!=' ? `${column} is not null` : '0';
  // Written out, because SQLite can match a partial index on a flag only against a constant.
  const operand = typeof value === 'boolean' ? (value ? '1' : '0') : '?';
  if (operand === '?') params.push(value);
  if (operator === 'includes') return `instr(${column}, ${operand}) > 0`;
  if (operator === 'not like') return `ifnull(${column} not like ${operand}, 1)`;
  return `${column} ${operator === '!=' ? 'is not' : operator} ${operand}`;
}

function listSql(column: string, { type, values }: OneOf, params: Value[]): string {
  params.push(JSON.stringify(values.filter((value) => value !== null)));
  const isListed = `${column} in (select value from json_each(?))`;
  const isAllowed = values.includes(null) ? `(${column} is null or ${isListed})` : isListed;
  return type === 'oneOf' ? isAllowed : `ifnull(${isAllowed}, 0) = 0`;
}

/**
 * Whether a condition leaves out synced rows. The query then names the pending index's condition, so that SQLite uses
 * it.
 */
function excludesSynced(condition: Compare | OneOf): boolean {
  if (condition.type === 'oneOf') return !condition.values.includes('synced');
  if (condition.type !== 'compare') return false;
  return condition.operator === '='
    ? condition.value !== 'synced'
    : condition.operator === '!=' && condition.value === 'synced';
}

/** Column names stand in the SQL text, so only those that the table has may get there. */
function columnSql(table: TableSql, name: string): string {
  if (!table.has(name)) throw new Error(`${table.name} has no column ${name}`);
  return quoteIdentifier(name);
}
