/*
 * Writes the SQL text that decides which rows of a business table still count; nothing is executed
 * here. effectiveRows gathers the conditions on tenant, deletion, header, own reversal, cancelled
 * group and voiding sources, and for a detail table it calls itself on the header table. Which
 * rule applies to which table comes from the manifest and the effect rules, and the helpers at the
 * end turn those rules into CASE and IN expressions. The in-memory projection must give the same
 * answer, so a change of a rule's meaning belongs in both.
 */
import {
  getDocumentVoidedRule,
  getHeaderTableForDetail,
  getReversedFlowVoidedRule,
} from '../tables/manifest.ts';
import { sqlIdentifier, sqlStringLiteral } from '../text/sql.ts';
import type { ReverseFlowScheme } from './bill-number.ts';
import { DOCUMENT_CANCELLED_STATUS } from './cancellation.ts';
import {
  type BusinessEffectSource,
  businessEffectSources,
  EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE,
  effectKeyFieldsOf,
  isPartnerFlowTable,
  partnerTypeVoidedBy,
  REFERENCE_FAMILY_ALIASES,
  referenceFamilyOf,
} from './effect-rules.ts';

export type BusinessSqlDialect = 'sqlite' | 'postgres';

interface Scope {
  readonly dialect: BusinessSqlDialect;
  readonly tenantId: string;
}

interface Tokens {
  readonly yes: string;
  readonly no: string;
  /** Keeps SQLite from choosing an index on a column that nearly every row shares. */
  readonly unindexed: string;
  /**
   * Cast behind a key column, because Postgres can't combine a column of another type with '' in
   * COALESCE.
   */
  readonly asText: string;
}

/**
 * A leading plus changes no value in SQLite, but Postgres has no such operator for text or
 * booleans, so its entry is empty.
 */
const TOKENS: Readonly<Record<BusinessSqlDialect, Tokens>> = {
  sqlite: { yes: '1', no: '0', unindexed: '+', asText: '' },
  postgres: { yes: 'true', no: 'false', unindexed: '', asText: '::text' },
};

/**
 * `projectEffectiveRows` and `projectDetailRowsByEffectiveHeaders` inside the database: a condition to join with
 * AND, in which every value stands as a quoted literal. The subqueries use the aliases `bv_header`, `bv_reverse`,
 * `bv_marker` and `bv_source`.
 */
export function buildEffectiveBusinessSql({
  table,
  alias,
  dialect,
  tenantId,
}: {
  readonly table: string;
  readonly alias: string;
  readonly dialect: BusinessSqlDialect;
  readonly tenantId: string;
}): string {
  // Names can't be passed as quoted literals, so they are checked before they become part of the
  // text.
  return effectiveRows(sqlIdentifier(table), sqlIdentifier(alias), { dialect, tenantId });
}

function effectiveRows(table: string, alias: string, scope: Scope): string {
  const { no } = TOKENS[scope.dialect];
  const conditions = [
    `${alias}.tenant_id = ${sqlStringLiteral(scope.tenantId)}`,
    `${alias}.is_deleted = ${no}`,
    ...effectiveHeader(table, alias, scope),
    ...notVoidedItself(table, alias, scope),
    ...notInCancelledGroup(table, alias, scope),
    ...businessEffectSources(table).map((source) => notVoidedBy(source, table, alias, scope)),
  ];
  // The parentheses are needed: the group condition contains a bare OR, which would otherwise
  // split the whole chain.
  return conditions.map((condition) => `(${condition})`).join(' AND ');
}

function effectiveHeader(table: string, alias: string, scope: Scope): string[] {
  const headerTable = getHeaderTableForDetail(table);
  // Ends the recursion: a table without a header table adds no condition here.
  if (!headerTable) return [];
  const { yes } = TOKENS[scope.dialect];
  const header = effectiveRows(sqlIdentifier(headerTable), 'bv_header', scope);
  return [
    `${alias}.is_latest = ${yes}`,
    `EXISTS (SELECT 1 FROM ${headerTable} bv_header WHERE bv_header.tenant_id = ${alias}.tenant_id` +
      ` AND bv_header.bill_no = ${alias}.bill_no AND bv_header.is_latest = ${yes} AND ${header})`,
  ];
}

function notVoidedItself(table: string, alias: string, { dialect }: Scope): string[] {
  const rule = getDocumentVoidedRule(table);
  if (!rule) return [];
  // Here the row itself tells whether it is void. Under the other kind of rule a second row does,
  // and then neither the reversal nor the row it reverses counts.
  if (rule.kind === 'cancelledStatus') return [businessDocumentStateSql(alias)];
  const { no, unindexed } = TOKENS[dialect];
  return [
    `NOT ${startsWith(`${alias}.bill_no`, rule.reversePrefix)}`,
    `NOT EXISTS (SELECT 1 FROM ${table} bv_reverse WHERE ${unindexed}bv_reverse.tenant_id = ${alias}.tenant_id` +
      ` AND ${unindexed}bv_reverse.is_deleted = ${no}` +
      ` AND bv_reverse.bill_no = ${reverseBillNo(rule, `${alias}.bill_no`)})`,
  ];
}

/** Collects the cancelled groups once for the whole query, whatever the number of rows tested against them. */
function notInCancelledGroup(table: string, alias: string, { dialect, tenantId }: Scope): string[] {
  const markerTypes = EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE.get(table);
  // Without marker types there is nothing to cancel by, and the lists below would come out empty.
  if (!markerTypes?.size) return [];
  const { no, unindexed } = TOKENS[dialect];
  const isMarkerType = `IN (${literals(markerTypes)})`;
  // A marker has a reference type of its own, so it is mapped to the family it cancels. Only then
  // can its key equal the key of an ordinary row.
  const markerFamilies = [...markerTypes].map((type) => [type, referenceFamilyOf(type)] as const);
  const markerKey = groupKey(table, 'bv_marker', mapped('bv_marker.reference_type', markerFamilies), dialect);
  const ownKey = groupKey(table, alias, family(alias), dialect);
  // NULL NOT IN (...) yields NULL and would drop a row without a type, hence the COALESCE. A row
  // without a reference number belongs to no group and stays. The subquery names no column of the
  // outer row, which is what lets the database evaluate it just once.
  return [
    `COALESCE(${alias}.reference_type, '') NOT ${isMarkerType}`,
    `COALESCE(${alias}.reference_no, '') = '' OR ${ownKey} NOT IN (SELECT ${markerKey} FROM ${table} bv_marker` +
      ` WHERE bv_marker.tenant_id = ${sqlStringLiteral(tenantId)} AND ${unindexed}bv_marker.is_deleted = ${no}` +
      ` AND bv_marker.reference_type ${isMarkerType})`,
  ];
}

/** Each field with its length before it, so that no two groups share a key. */
function groupKey(table: string, alias: string, familySql: string, dialect: BusinessSqlDialect): string {
  const { asText } = TOKENS[dialect];
  // One NULL would turn the whole concatenated key into NULL, so a missing field counts as empty
  // text.
  const fields = effectKeyFieldsOf(table).map(({ column }) => `COALESCE(${alias}.${column}${asText}, '')`);
  // The fields 'a' and 'bc' give '1:a2:bc', while 'ab' and 'c' give '2:ab1:c'.
  return [...fields, effectReferenceNo(table, alias), `COALESCE(${familySql}, '')`]
    .map((field) => `length(${field}) || ':' || ${field}`)
    .join(' || ');
}

function effectReferenceNo(table: string, alias: string): string {
  const referenceNo = `COALESCE(${alias}.reference_no, '')`;
  if (!isPartnerFlowTable(table)) return referenceNo;
  // Takes off at most one receipt prefix and then at most one payment prefix, so that flows which
  // name the same bill with and without a prefix fall into one group.
  return ['receipts', 'payments'].reduce(
    (billNo, financialTable) => withoutOnePrefix(billNo, reversalOf(financialTable).sourcePrefixes),
    referenceNo,
  );
}

function notVoidedBy(
  { table: sourceTable, families }: BusinessEffectSource,
  table: string,
  alias: string,
  { dialect }: Scope,
): string {
  // With a reversal rule, the row is void if the source table holds the reversal of the bill it
  // refers to. Otherwise it is void if the latest version of that bill is cancelled. A NULL
  // reference number or type matches no source, so such a row stays.
  const { yes, no, unindexed } = TOKENS[dialect];
  const reversal = getReversedFlowVoidedRule(sourceTable);
  const partnerType = partnerTypeVoidedBy(sourceTable, table);
  const conditions = [
    `${unindexed}bv_source.tenant_id = ${alias}.tenant_id`,
    `${unindexed}bv_source.is_deleted = ${no}`,
    `${family(alias)} IN (${literals(families)})`,
    ...(partnerType ? [`${alias}.partner_type = ${sqlStringLiteral(partnerType)}`] : []),
    ...(reversal
      ? [`bv_source.bill_no = ${reverseBillNo(reversal, `${alias}.reference_no`)}`]
      : [
          `bv_source.bill_no = ${alias}.reference_no`,
          `${unindexed}bv_source.is_latest = ${yes}`,
          `(bv_source.status = ${sqlStringLiteral(DOCUMENT_CANCELLED_STATUS)} OR bv_source.cancelled_at IS NOT NULL)`,
        ]),
  ];
  return `NOT EXISTS (SELECT 1 FROM ${sqlIdentifier(sourceTable)} bv_source WHERE ${conditions.join(' AND ')})`;
}

/** `isDocumentTerminalCancelled` denied. Without parentheses around the whole: join it with AND only. */
export function businessDocumentStateSql(alias: string): string {
  const header = sqlIdentifier(alias);
  const cancelled = sqlStringLiteral(DOCUMENT_CANCELLED_STATUS);
  // NULL <> 'x' is NULL, so a row without a status needs its own branch to count.
  return `(${header}.status IS NULL OR ${header}.status <> ${cancelled}) AND ${header}.cancelled_at IS NULL`;
}

/** `billNoExpr` goes into the query as it stands: only ever a fixed expression, never a value from outside. */
export function businessReverseBillNoSql(table: string, billNoExpr: string): string {
  return reverseBillNo(reversalOf(table), billNoExpr);
}

function reversalOf(table: string): ReverseFlowScheme {
  const scheme = getReversedFlowVoidedRule(table);
  if (!scheme) throw new Error(`No financial reversal rule for ${table}`);
  return scheme;
}

function reverseBillNo({ reversePrefix, sourcePrefixes }: ReverseFlowScheme, billNoExpr: string): string {
  // Each prefix is tried once, in order. With the source prefixes 'A-' and 'B-' and the reverse
  // prefix 'X-', 'A-B-1' becomes 'X-1' but 'B-A-1' becomes 'X-A-1'. Each step repeats the
  // expression three times, so the text grows quickly with the number of prefixes.
  const source = sourcePrefixes.reduce((billNo, prefix) => withoutOnePrefix(billNo, [prefix]), billNoExpr);
  return `${sqlStringLiteral(reversePrefix)} || ${source}`;
}

/** The first of the prefixes that fits is taken off. */
function withoutOnePrefix(textExpr: string, prefixes: readonly string[]): string {
  // SQL counts characters from 1, so behind a prefix of 4 the rest starts at 5. If one prefix
  // begins with another, the longer must come first or its tail is left standing.
  const cases = prefixes.map(
    (prefix) => `WHEN ${startsWith(textExpr, prefix)} THEN substr(${textExpr}, ${prefix.length + 1})`,
  );
  return `CASE ${cases.join(' ')} ELSE ${textExpr} END`;
}

function startsWith(textExpr: string, prefix: string): string {
  // LIKE would read _ and % in a prefix as wildcards, and in SQLite would ignore case.
  return `(substr(${textExpr}, 1, ${prefix.length}) = ${sqlStringLiteral(prefix)})`;
}

function family(alias: string): string {
  return mapped(`${alias}.reference_type`, REFERENCE_FAMILY_ALIASES);
}

/**
 * Needs at least one pair, as a CASE without WHEN is not valid SQL. A text without a pair stays as
 * it is.
 */
function mapped(textExpr: string, values: Iterable<readonly [string, string]>): string {
  const cases = Array.from(
    values,
    ([from, to]) => `WHEN ${sqlStringLiteral(from)} THEN ${sqlStringLiteral(to)}`,
  );
  return `CASE ${textExpr} ${cases.join(' ')} ELSE ${textExpr} END`;
}

/**
 * An empty list would give IN (), which Postgres rejects.
 */
function literals(texts: Iterable<string>): string {
  return Array.from(texts, sqlStringLiteral).join(', ');
}
