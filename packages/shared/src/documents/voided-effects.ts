/*
 * Decides which rows of a table still count once cancelled documents, reversals and cancellation
 * markers are taken into account. First the rows are turned into queries for whatever could void
 * them; a loader given by the caller answers these, and the answers are collected by table. The
 * projection then builds tests from the rules of the table and this evidence, and keeps the rows
 * that no test voids. Its result has a type of its own, which lines, mappings and filters build
 * on, so that unchecked rows are not taken for checked ones. Queries and tests must derive bill
 * numbers in the same way, or evidence would be fetched that no test finds.
 */
import { getDocumentVoidedRule, getReversedFlowVoidedRule } from '../tables/manifest.ts';
import {
  buildReverseFlowBillNo,
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  paymentBillNoAliases,
  type ReverseFlowScheme,
  receiptBillNoAliases,
} from './bill-number.ts';
import { type CancellableDocument, isDocumentTerminalCancelled } from './cancellation.ts';
import {
  type BusinessEffectSource,
  businessEffectSources,
  effectKeyFieldsOf,
  getVoidedEffectRule,
  isPartnerFlowTable,
  partnerTypeVoidedBy,
  referenceFamilyOf,
} from './effect-rules.ts';

export {
  type BusinessEffectSource,
  businessEffectSources,
  EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE,
  getVoidedEffectRule,
  REFERENCE_FAMILY_ALIASES,
  referenceFamilyOf,
  type VoidedEffectRule,
} from './effect-rules.ts';

type MaybeText = string | null | undefined;

/** The fields that decide whether a row counts: of the row in question, and of the rows that can void it. */
export interface BusinessEffectRow extends CancellableDocument {
  readonly tenantId?: MaybeText;
  readonly shopId?: MaybeText;
  readonly skuBusinessId?: MaybeText;
  readonly customerId?: MaybeText;
  readonly partnerType?: MaybeText;
  readonly partnerId?: MaybeText;
  readonly referenceType?: MaybeText;
  readonly referenceNo?: MaybeText;
  readonly billNo?: MaybeText;
  readonly isDeleted?: boolean | null | undefined;
}

/** The rows of `table` that are not deleted and hold one of `values` in `field`, of any shop of the tenant. */
export interface BusinessValidityEvidenceRequest {
  readonly table: string;
  readonly field: 'bill_no' | 'reference_no';
  /**
   * A loader has to apply this itself, as the projection does not tell old versions from the
   * latest one.
   */
  readonly latestOnly: boolean;
  /** Never empty, without repeats. */
  readonly values: readonly string[];
}

/**
 * Keyed by table name. A table that is absent is treated like one without evidence.
 */
export interface BusinessValidity {
  readonly rowsByTable: ReadonlyMap<string, readonly BusinessEffectRow[]>;
}

export type BusinessEvidenceLoader = (
  request: BusinessValidityEvidenceRequest,
) => Promise<readonly BusinessEffectRow[]>;

/**
 * Exists for the type checker alone and has no value at run time. As it is not exported, other
 * modules cannot name the property and need a function of this module to get the type.
 */
declare const effective: unique symbol;

/** Rows of which none was cancelled or reversed. Only this module makes such a list. */
export type EffectiveBusinessRows<Row> = readonly Row[] & { readonly [effective]: true };

/** The bill numbers whose reversal has the given one. */
export function reverseFlowOriginalBillNoCandidates(
  scheme: ReverseFlowScheme,
  reverseBillNo: string,
): string[] {
  const { reversePrefix, sourcePrefixes } = scheme;
  if (!reverseBillNo.startsWith(reversePrefix)) return [];
  const source = reverseBillNo.slice(reversePrefix.length);
  // The empty prefix stands for an original without one. The reverse prefix is left out, since it
  // would only give back the reversal itself.
  return ['', ...sourcePrefixes.filter((prefix) => prefix !== reversePrefix)]
    .map((prefix) => prefix + source)
    .filter((billNo) => buildReverseFlowBillNo(scheme, billNo) === reverseBillNo);
}

/** The number of the document itself, where a row may name its receipt or payment instead. */
export function normalizeEffectReferenceNo(table: string, referenceNo: MaybeText): string {
  // Only partner flows may name a receipt or payment in place of the document. For other tables
  // the number is returned as it is, and a missing one becomes empty text.
  if (!referenceNo || !isPartnerFlowTable(table)) return referenceNo ?? '';
  return normalizePaymentSourceBillNo(normalizeReceiptSourceBillNo(referenceNo));
}

/** Equal for the rows that one cancellation voids together with itself. */
export function effectGroupKeyOf(table: string, row: BusinessEffectRow): string {
  // Joins tenant, key fields of the table, document number and family, so a sale and its
  // sales_cancellation get the same key. A missing field becomes an empty part and keeps its
  // place, so that values do not slide into the position of another field.
  let key = row.tenantId ?? '';
  for (const { field } of effectKeyFieldsOf(table)) key += `|${row[field] ?? ''}`;
  return `${key}|${normalizeEffectReferenceNo(table, row.referenceNo)}|${referenceFamilyOf(row.referenceType)}`;
}

export function isCancellationMarkerRow(table: string, row: BusinessEffectRow): boolean {
  const rule = getVoidedEffectRule(table);
  // Only tables whose rule pairs effects have markers; for others the answer is false whatever the
  // reference type says.
  return rule?.kind === 'effectPair' && isMarkerOf(rule.cancellationReferenceTypes)(row);
}

function isMarkerOf(markerTypes: ReadonlySet<string>): VoidedTest {
  return ({ referenceType }) => !!referenceType && markerTypes.has(referenceType);
}

/** The queries for the rows that can void the given ones. */
export function businessValidityEvidenceRequests(
  table: string,
  rows: readonly BusinessEffectRow[],
): BusinessValidityEvidenceRequest[] {
  // Rows can be voided from two sides: by rows of their own table, and by the documents, receipts
  // or payments that they refer to.
  const requests = businessEffectSources(table).map((source) => sourceEvidenceRequest(source, rows));
  const own = ownEvidenceRequest(table, rows);
  // The requests carry repeats up to this point. They are removed first, and requests without
  // values are dropped, so no query is made that could find nothing.
  return (own ? [own, ...requests] : requests)
    .map((request) => ({ ...request, values: [...new Set(request.values)] }))
    .filter(({ values }) => values.length > 0);
}

function ownEvidenceRequest(
  table: string,
  rows: readonly BusinessEffectRow[],
): BusinessValidityEvidenceRequest | undefined {
  const rule = getVoidedEffectRule(table);
  if (!rule) return undefined;
  if (rule.kind === 'reversedFlow') {
    // Asks for the number that the reversal would have: for RCT-SO-1 that is RCT-CAN-SO-1. Rows
    // without a bill number cannot be reversed and add nothing.
    const values = rows.flatMap(({ billNo }) => (billNo ? [buildReverseFlowBillNo(rule, billNo)] : []));
    return { table, field: 'bill_no', latestOnly: false, values };
  }
  const values = rows.flatMap(({ referenceNo }) =>
    referenceNo ? groupReferenceNos(table, referenceNo) : [],
  );
  return { table, field: 'reference_no', latestOnly: false, values };
}

/** Every number under which a row of the same group may name the document. */
function groupReferenceNos(table: string, referenceNo: string): string[] {
  if (!isPartnerFlowTable(table)) return [referenceNo];
  const billNo = normalizeEffectReferenceNo(table, referenceNo);
  // The number as written is kept beside the aliases, for the case that it is not one of them.
  // Repeats do no harm, as the caller removes them.
  return [referenceNo, ...receiptBillNoAliases(billNo), ...paymentBillNoAliases(billNo)];
}

function sourceEvidenceRequest(
  { table, families }: BusinessEffectSource,
  rows: readonly BusinessEffectRow[],
): BusinessValidityEvidenceRequest {
  const reversal = getReversedFlowVoidedRule(table);
  const values = rows.flatMap(({ referenceNo, referenceType }) => {
    // The family decides whether the number belongs to this source at all. Without this check an
    // adjustment that names SO-1 would ask for the sales order.
    if (!referenceNo || !families.includes(referenceFamilyOf(referenceType))) return [];
    return [reversal ? buildReverseFlowBillNo(reversal, referenceNo) : referenceNo];
  });
  // A reversal is a separate row with its own number, while a cancelled document shows it in its
  // latest version.
  return { table, field: 'bill_no', latestOnly: !reversal, values };
}

/**
 * Loads one request after the other unless parallel is set. A failing load rejects the whole call,
 * so no partial evidence is returned.
 */
export async function collectBusinessValidity(
  table: string,
  rows: readonly BusinessEffectRow[],
  load: BusinessEvidenceLoader,
  { parallel = false }: { readonly parallel?: boolean } = {},
): Promise<BusinessValidity> {
  const requests = businessValidityEvidenceRequests(table, rows);
  const answers = parallel
    ? await Promise.all(requests.map((each) => load(each)))
    : await loadInTurn(requests, load);
  const rowsByTable = new Map<string, BusinessEffectRow[]>();
  // Answers stand at the index of their request in both ways of loading. Two requests may concern
  // one table, so rows are appended; a plain set would lose the earlier ones.
  requests.forEach((request, index) => {
    const loaded = rowsByTable.get(request.table) ?? [];
    rowsByTable.set(request.table, loaded.concat(answers[index] ?? []));
  });
  return { rowsByTable };
}

async function loadInTurn(
  requests: readonly BusinessValidityEvidenceRequest[],
  load: BusinessEvidenceLoader,
) {
  const answers: (readonly BusinessEffectRow[])[] = [];
  // The next load starts when the previous one has answered, so the first failure keeps the rest
  // from starting.
  for (const request of requests) answers.push(await load(request));
  return answers;
}

export function createInMemoryBusinessValidity(
  rowsByTable: ReadonlyMap<string, readonly BusinessEffectRow[]>,
): BusinessValidity {
  return { rowsByTable };
}

/** Missing evidence never removes a row, so an incomplete read gives too many rows and never too few. */
export function projectEffectiveRows<Row extends BusinessEffectRow>({
  table,
  rows,
  validity,
}: {
  readonly table: string;
  readonly rows: readonly Row[];
  readonly validity: BusinessValidity;
}): EffectiveBusinessRows<Row> {
  // The rows serve as evidence for each other as well: a list that holds both a sale and its
  // marker needs no loaded evidence to drop the two.
  const evidence = [...(validity.rowsByTable.get(table) ?? []), ...rows];
  // A rule that does not apply, or a source without voided rows, gives undefined and is filtered
  // out below. One matching test is enough to void a row.
  const tests = [cancelledTest(table), ownRuleTest(table, evidence), ...sourceTests(table, validity)];
  const isVoided = tests.filter((test) => test !== undefined);
  return markEffective(rows.filter((row) => !row.isDeleted && !isVoided.some((test) => test(row))));
}

type VoidedTest = (row: BusinessEffectRow) => boolean;

function cancelledTest(table: string): VoidedTest | undefined {
  // The status of a row matters only where the table rule says so. Rows of other tables may hold a
  // cancelled status without being dropped by it.
  return getDocumentVoidedRule(table)?.kind === 'cancelledStatus' ? isDocumentTerminalCancelled : undefined;
}

function ownRuleTest(table: string, evidence: readonly BusinessEffectRow[]): VoidedTest | undefined {
  const rule = getVoidedEffectRule(table);
  if (!rule) return undefined;
  return rule.kind === 'reversedFlow'
    ? reversedTest(rule, evidence)
    : groupTest(table, rule.cancellationReferenceTypes, evidence);
}

function reversedTest(scheme: ReverseFlowScheme, evidence: readonly BusinessEffectRow[]): VoidedTest {
  const isReversal = ({ billNo }: BusinessEffectRow) => !!billNo?.startsWith(scheme.reversePrefix);
  // Collected once as a set of tenant and number, so each row needs one lookup and not a pass
  // through the evidence.
  const reversals = billKeysOf(evidence.filter(isReversal));
  // Voids both halves: RCT-CAN-SO-1 for its prefix, and RCT-SO-1 because the number built from it
  // is in the set. A row without a bill number is neither.
  return (row) =>
    !!row.billNo &&
    (isReversal(row) || reversals.has(billKey(row.tenantId, buildReverseFlowBillNo(scheme, row.billNo))));
}

function groupTest(
  table: string,
  markerTypes: ReadonlySet<string>,
  evidence: readonly BusinessEffectRow[],
): VoidedTest {
  const isMarker = isMarkerOf(markerTypes);
  const cancelledGroups = new Set<string>();
  for (const row of evidence) {
    // A deleted marker cancels nothing, so its group stays alive.
    if (!row.isDeleted && isMarker(row)) cancelledGroups.add(effectGroupKeyOf(table, row));
  }
  // With no cancelled group there is nothing to look up, which spares building a key for each row.
  if (cancelledGroups.size === 0) return isMarker;
  // The check for a number matters: rows without one would share a key with an empty part, and a
  // marker without a number would void them all.
  return (row) => isMarker(row) || (!!row.referenceNo && cancelledGroups.has(effectGroupKeyOf(table, row)));
}

function sourceTests(table: string, validity: BusinessValidity): (VoidedTest | undefined)[] {
  return businessEffectSources(table).map(({ table: sourceTable, families }) => {
    const reversal = getReversedFlowVoidedRule(sourceTable);
    // A source with a reversal rule is voided by a row with the reverse prefix, any other source
    // by its own cancellation.
    const isVoidedSource = (source: BusinessEffectRow) =>
      reversal ? !!source.billNo?.startsWith(reversal.reversePrefix) : isDocumentTerminalCancelled(source);
    const voided = billKeysOf((validity.rowsByTable.get(sourceTable) ?? []).filter(isVoidedSource));
    // Without voided rows this source cannot void anything, so no test is made for it.
    if (voided.size === 0) return undefined;

    const partnerType = partnerTypeVoidedBy(sourceTable, table);
    // All four conditions must hold. A customer's deposit for RCT-1 is voided by the receipt
    // RCT-CAN-1 of the same tenant; the supplier's row with the same number fails on the partner
    // type. An undefined partnerType stands for a source that voids rows of any partner.
    return ({ tenantId, referenceNo, referenceType, partnerType: ownPartnerType }) =>
      !!referenceNo &&
      families.includes(referenceFamilyOf(referenceType)) &&
      (partnerType === undefined || ownPartnerType === partnerType) &&
      voided.has(billKey(tenantId, reversal ? buildReverseFlowBillNo(reversal, referenceNo) : referenceNo));
  });
}

function billKeysOf(rows: readonly BusinessEffectRow[]): ReadonlySet<string> {
  // Evidence from a loader may still hold deleted rows, so they are removed here and void nothing.
  const live = rows.filter(({ isDeleted }) => !isDeleted);
  return new Set(live.map(({ tenantId, billNo }) => billKey(tenantId, billNo ?? '')));
}

/**
 * Bill numbers can repeat between tenants, so a number alone would let one tenant's reversal void
 * another's row.
 */
function billKey(tenantId: MaybeText, billNo: string): string {
  return `${tenantId ?? ''}|${billNo}`;
}

/** Lines have no rules of their own: they count as long as their document does. */
export function projectDetailRowsByEffectiveHeaders<
  Detail extends Pick<BusinessEffectRow, 'billNo' | 'isDeleted'>,
>(
  details: readonly Detail[],
  headers: EffectiveBusinessRows<Pick<BusinessEffectRow, 'billNo'>>,
): EffectiveBusinessRows<Detail> {
  // Matches by bill number alone, without the tenant, so headers and details must come from the
  // same tenant.
  const billNos = new Set(headers.map(({ billNo }) => billNo));
  // A line without a bill number is dropped even if a header has none either.
  return markEffective(
    details.filter(({ billNo, isDeleted }) => !isDeleted && !!billNo && billNos.has(billNo)),
  );
}

export function emptyEffectiveBusinessRows<Row>(): EffectiveBusinessRows<Row> {
  return markEffective([]);
}

/**
 * The mapped values keep the mark because each comes from one row that counts; nothing is checked
 * again.
 */
export function mapEffectiveBusinessRows<Row, Mapped>(
  rows: EffectiveBusinessRows<Row>,
  map: (row: Row) => Mapped,
): EffectiveBusinessRows<Mapped> {
  return markEffective(rows.map((row) => map(row)));
}

/**
 * Taking rows away cannot bring back a voided one, so the result keeps the mark.
 */
export function filterEffectiveBusinessRows<Row>(
  rows: EffectiveBusinessRows<Row>,
  keep: (row: Row) => boolean,
): EffectiveBusinessRows<Row> {
  return markEffective(rows.filter((row) => keep(row)));
}

/** For rows that the database has filtered already. The condition is a parameter only so that no caller forgets it. */
export function brandSqlEffectiveBusinessRows<Row>(
  rows: readonly Row[],
  _selectedBy: string,
): EffectiveBusinessRows<Row> {
  // Copies the list, so that rows added to the caller's array later do not end up among the marked
  // ones.
  return markEffective([...rows]);
}

/**
 * A mere cast: nothing is tested and the array stays the same object. Each caller has to make sure
 * that the rows count.
 */
function markEffective<Row>(rows: readonly Row[]): EffectiveBusinessRows<Row> {
  return rows as EffectiveBusinessRows<Row>;
}
