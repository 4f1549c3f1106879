/*
 * Works out what a customer's asset flows add up to: in total, over a period, around one document,
 * and ahead of each sale in a batch. No balance is kept here; each call sums the signed deltas
 * again and leaves out deleted rows. Balances are added in minor units and converted after the
 * sum, while the points summaries and the batch count in whole units. Whatever concerns a document
 * compares a reference family and a normalized number, so both sides of such a comparison have to
 * pass through the same normalization.
 */
import type { DateValue } from '../calendar/business-day.ts';
import { normalizeEffectReferenceNo } from '../documents/voided-effects.ts';
import { toCents } from '../money/amount.ts';
import { compareCodeUnits } from '../text/code-units.ts';
import { wholeUnits } from './arithmetic.ts';
import {
  CUSTOMER_ASSET_FLOW_SIGNS,
  type CustomerAssetFlowType,
  type CustomerAssetType,
  fromAssetMinorUnits,
  isCustomerAssetType,
  toAssetMinorUnits,
} from './customer-asset-types.ts';
import { toTimestampMs } from './ordering.ts';

export * from './customer-asset-types.ts';

export const CUSTOMER_ASSET_FLOWS_TABLE = 'customer_asset_flows';

export interface CustomerAssetFlowLike {
  readonly id?: string | null;
  /**
   * A plain string: a row whose value is no CustomerAssetType counts in no balance.
   */
  readonly assetType: string;
  readonly flowType: string;
  /**
   * Signed: a positive delta raises the balance and a negative one lowers it.
   */
  readonly delta?: number | null;
  readonly referenceType?: string | null;
  readonly referenceNo?: string | null;
  /** The business time of the change. */
  readonly occurredAt?: DateValue;
  readonly operatedAt?: DateValue;
  readonly createdAt?: DateValue;
  readonly isDeleted?: boolean | null;
}

export type CustomerAssetBalances = Readonly<Record<CustomerAssetType, number>>;

/**
 * The decrease is held as a positive amount, so closing is opening plus increase less decrease.
 */
export interface CustomerAssetPeriod {
  readonly openingBalance: number;
  readonly periodIncrease: number;
  readonly periodDecrease: number;
  readonly closingBalance: number;
}

export interface DocumentAssetSnapshot {
  readonly beforeBalance: number;
  readonly delta: number;
  readonly afterBalance: number;
}

export interface BatchPointsAvailability {
  readonly baselineBalance: number;
  /**
   * Keyed by the normalized bill number, which a lookup has to use too.
   */
  readonly availableBeforeBySaleBillNo: ReadonlyMap<string, number>;
}

/** The two sides of an exchange are one document. */
const REFERENCE_FAMILIES: ReadonlyMap<string, string> = new Map([
  ['sales_exchange_in', 'sales_exchange'],
  ['sales_exchange_out', 'sales_exchange'],
]);

/**
 * A type outside the map is its own family. A missing type gives an empty family, for which
 * calculateDocumentAssetSnapshot returns null.
 */
export function normalizeAssetReferenceFamily(referenceType: string | null | undefined): string {
  if (!referenceType) return '';
  return REFERENCE_FAMILIES.get(referenceType) ?? referenceType;
}

export function calculateAssetBalance(
  flows: readonly CustomerAssetFlowLike[],
  assetType: CustomerAssetType,
): number {
  return fromAssetMinorUnits(assetType, sumMinorUnits(flowsOf(flows, assetType), assetType));
}

export function calculateAssetBalancesByType(flows: readonly CustomerAssetFlowLike[]): CustomerAssetBalances {
  // Every type starts at 0, so an asset without flows is reported as 0 and not left out.
  const sums = { stored_value: 0, stored_value_bonus: 0, points: 0, punch_card: 0, coupon: 0 };
  for (const { assetType, delta, isDeleted } of flows) {
    // The type is checked before it is used as a key; adding to a key that `sums` lacks would give
    // NaN.
    if (!isDeleted && isCustomerAssetType(assetType)) sums[assetType] += toAssetMinorUnits(assetType, delta);
  }
  // Only the two stored-value sums are converted back. The other three are returned as summed, so
  // their minor unit has to be the unit itself.
  return {
    stored_value: fromAssetMinorUnits('stored_value', sums.stored_value),
    stored_value_bonus: fromAssetMinorUnits('stored_value_bonus', sums.stored_value_bonus),
    points: sums.points,
    punch_card: sums.punch_card,
    coupon: sums.coupon,
  };
}

/** `startTime` and `endTime` both belong to the period. */
export function calculateAssetPeriod(
  flows: readonly CustomerAssetFlowLike[],
  assetType: CustomerAssetType,
  startTime: DateValue,
  endTime: DateValue,
): CustomerAssetPeriod {
  // With +100 before the start, +50 and -30 inside the period and +10 after its end, the result is
  // opening 100, increase 50, decrease 30 and closing 120.
  const start = toTimestampMs(startTime);
  const end = toTimestampMs(endTime);
  let opening = 0;
  let increase = 0;
  let decrease = 0;
  for (const flow of flowsOf(flows, assetType)) {
    const time = businessTime(flow);
    const minor = toAssetMinorUnits(assetType, flow.delta);
    // Whatever came before the start goes into the opening balance, with either sign. Flows after
    // the end are skipped, so the closing balance is the one at `endTime`, not the latest.
    if (time < start) opening += minor;
    else if (time > end) continue;
    else if (minor > 0) increase += minor;
    else decrease -= minor;
  }
  return {
    openingBalance: fromAssetMinorUnits(assetType, opening),
    periodIncrease: fromAssetMinorUnits(assetType, increase),
    periodDecrease: fromAssetMinorUnits(assetType, decrease),
    closingBalance: fromAssetMinorUnits(assetType, opening + increase - decrease),
  };
}

/** The balance around one document. Null when it has no flow of the asset. */
export function calculateDocumentAssetSnapshot(
  flows: readonly CustomerAssetFlowLike[],
  assetType: CustomerAssetType,
  referenceType: string | null | undefined,
  referenceNo: string | null | undefined,
): DocumentAssetSnapshot | null {
  const target = documentOf({ referenceType, referenceNo });
  // Both parts are needed: without them, unrelated flows that lack a reference would match each
  // other as one document.
  if (!target.family || !target.referenceNo) return null;

  // flowsOf returns a new array, so sorting in place doesn't reorder the caller's list.
  const ordered = flowsOf(flows, assetType).sort(compareByBusinessTime);
  const first = ordered.findIndex((flow) => belongsTo(flow, target));
  if (first < 0) return null;

  // The balance before is all that precedes the document's first flow, while the delta takes its
  // flows from the whole list. With +100, own -20, another's +5 and own -10, the snapshot is
  // before 100, delta -30, after 70; the +5 in between is in none of them.
  const before = sumMinorUnits(ordered.slice(0, first), assetType);
  const delta = sumMinorUnits(
    ordered.filter((flow) => belongsTo(flow, target)),
    assetType,
  );
  return {
    beforeBalance: fromAssetMinorUnits(assetType, before),
    delta: fromAssetMinorUnits(assetType, delta),
    afterBalance: fromAssetMinorUnits(assetType, before + delta),
  };
}

export function summarizeSaleOrderPointsFromFlows(flows: readonly CustomerAssetFlowLike[], billNo: string) {
  const moved = documentPoints(flows, 'sales', billNo);
  return { pointsUsed: moved('redeem'), pointsEarned: moved('grant') };
}

export function summarizeSalesExchangePointsFromFlows(
  flows: readonly CustomerAssetFlowLike[],
  billNo: string,
) {
  const moved = documentPoints(flows, 'sales_exchange', billNo);
  return {
    pointsRefunded: moved('refund'),
    pointsClawedBack: moved('clawback'),
    pointsEarned: moved('grant'),
  };
}

/** How many points a document moved by each type of flow; a flow whose sign contradicts its type is ignored. */
function documentPoints(flows: readonly CustomerAssetFlowLike[], family: string, billNo: string) {
  const target = { family, referenceNo: normalizedReferenceNo(billNo) };
  // The document's flows are picked once and shared by every call of the returned function. A
  // blank number gets an empty list, so each count is 0.
  const own = target.referenceNo ? flowsOf(flows, 'points').filter((flow) => belongsTo(flow, target)) : [];
  // Multiplying by the type's sign makes a movement in the expected direction positive: with sign
  // -1, a delta of -30 counts 30 and one of +30 counts 0. A type without a sign counts 0.
  return (flowType: CustomerAssetFlowType): number =>
    own
      .filter((flow) => flow.flowType === flowType)
      .reduce(
        (sum, { delta }) =>
          sum + Math.max(0, wholeUnits(delta) * (CUSTOMER_ASSET_FLOW_SIGNS.get(flowType) ?? 0)),
        0,
      );
}

/**
 * Gathers all batch flows of one document: their summed delta, their earliest times and their
 * smallest id, the last three only for ordering.
 */
interface BatchDocument extends DocumentReference {
  netDelta: number;
  operatedAt: number;
  createdAt: number;
  smallestId: string;
}

/** The points that each sale of a batch found, when the documents of the batch follow each other. */
export function resolveBatchPointsAvailableBefore(
  effectiveFlows: readonly CustomerAssetFlowLike[],
  newBatchFlowIds: ReadonlySet<string>,
): BatchPointsAvailability {
  const documents = new Map<string, BatchDocument>();
  let baselineBalance = 0;
  for (const flow of flowsOf(effectiveFlows, 'points')) {
    // A flow without an id can't be recognized as new and goes into the baseline. The baseline
    // takes all flows outside the batch, whatever their time.
    if (flow.id && newBatchFlowIds.has(flow.id)) addToBatch(documents, flow, flow.id);
    else baselineBalance += wholeUnits(flow.delta);
  }

  const availableBeforeBySaleBillNo = new Map<string, number>();
  let balance = baselineBalance;
  // Each sale records the running balance before its own delta is added. From a baseline of 100, a
  // sale of -30, an exchange of +10 and a second sale give 100 for the first sale and 80 for the
  // second.
  for (const document of [...documents.values()].sort(compareBatchDocuments)) {
    // Other documents get no entry, but they still move the balance for the sales after them.
    if (document.family === 'sales' && document.referenceNo) {
      availableBeforeBySaleBillNo.set(document.referenceNo, balance);
    }
    balance += document.netDelta;
  }
  return { baselineBalance, availableBeforeBySaleBillNo };
}

function addToBatch(documents: Map<string, BatchDocument>, flow: CustomerAssetFlowLike, id: string): void {
  const reference = documentOf(flow);
  const key = `${reference.family}:${reference.referenceNo}`;
  // The times start at infinity so that the first flow's own times win the Math.min below.
  const document = documents.get(key) ?? {
    ...reference,
    netDelta: 0,
    operatedAt: Number.POSITIVE_INFINITY,
    createdAt: Number.POSITIVE_INFINITY,
    smallestId: id,
  };
  documents.set(key, document);
  // Each time falls back on the other before the business time, so a row with just one of the two
  // still has a place in the order.
  const operatedAt = toTimestampMs(flow.operatedAt ?? flow.createdAt ?? flow.occurredAt);
  const createdAt = toTimestampMs(flow.createdAt ?? flow.operatedAt ?? flow.occurredAt);
  document.netDelta += wholeUnits(flow.delta);
  document.operatedAt = Math.min(document.operatedAt, operatedAt);
  document.createdAt = Math.min(document.createdAt, createdAt);
  if (id < document.smallestId) document.smallestId = id;
}

/**
 * A difference of 0 passes on to the next criterion. The id comes last, so documents with equal
 * times keep one order however the flows arrive.
 */
function compareBatchDocuments(left: BatchDocument, right: BatchDocument): number {
  return (
    left.operatedAt - right.operatedAt ||
    left.createdAt - right.createdAt ||
    compareCodeUnits(left.smallestId, right.smallestId)
  );
}

/**
 * Bonus value is an asset type of its own, `stored_value_bonus`, and isn't included.
 */
export function calculateStoredValueBalance(flows: readonly CustomerAssetFlowLike[]): number {
  return calculateAssetBalance(flows, 'stored_value');
}

export function calculateStoredValuePeriod(
  flows: readonly CustomerAssetFlowLike[],
  startTime: DateValue,
  endTime: DateValue,
): CustomerAssetPeriod {
  return calculateAssetPeriod(flows, 'stored_value', startTime, endTime);
}

export function calculateDocumentStoredValueSnapshot(
  flows: readonly CustomerAssetFlowLike[],
  referenceType: string | null | undefined,
  referenceNo: string | null | undefined,
): DocumentAssetSnapshot | null {
  return calculateDocumentAssetSnapshot(flows, 'stored_value', referenceType, referenceNo);
}

/** `balance` is the one that the operation would leave. */
export function assertStoredValueSufficient(
  balance: number | null | undefined,
  message = '储值余额不足',
): void {
  // Exactly 0 passes, and so does a missing balance, which counts as 0. The comparison is made in
  // cents: -0.01 is already too little.
  if (toCents(balance ?? 0) < 0) throw new Error(message);
}

interface DocumentReference {
  readonly family: string;
  readonly referenceNo: string;
}

function documentOf(flow: Pick<CustomerAssetFlowLike, 'referenceType' | 'referenceNo'>): DocumentReference {
  return {
    family: normalizeAssetReferenceFamily(flow.referenceType),
    referenceNo: normalizedReferenceNo(flow.referenceNo),
  };
}

function belongsTo(flow: CustomerAssetFlowLike, { family, referenceNo }: DocumentReference): boolean {
  return (
    normalizeAssetReferenceFamily(flow.referenceType) === family &&
    normalizedReferenceNo(flow.referenceNo) === referenceNo
  );
}

/** A flow names its document by the bare number, where a caller may hold that of its receipt or payment. */
function normalizedReferenceNo(referenceNo: string | null | undefined): string {
  // Every number compared in this module comes through here; comparing a raw one with a normalized
  // one could miss a match.
  return normalizeEffectReferenceNo(CUSTOMER_ASSET_FLOWS_TABLE, referenceNo);
}

function flowsOf(
  flows: readonly CustomerAssetFlowLike[],
  assetType: CustomerAssetType,
): CustomerAssetFlowLike[] {
  // A null or absent `isDeleted` counts as not deleted.
  return flows.filter((flow) => flow.assetType === assetType && !flow.isDeleted);
}

function sumMinorUnits(flows: readonly CustomerAssetFlowLike[], assetType: CustomerAssetType): number {
  return flows.reduce((sum, { delta }) => sum + toAssetMinorUnits(assetType, delta), 0);
}

function businessTime({ occurredAt, createdAt }: CustomerAssetFlowLike): number {
  return toTimestampMs(occurredAt ?? createdAt);
}

function compareByBusinessTime(left: CustomerAssetFlowLike, right: CustomerAssetFlowLike): number {
  // Business time decides first, then creation time, then the id, so that flows of the same moment
  // have a fixed order and a snapshot doesn't depend on the input's order.
  return (
    businessTime(left) - businessTime(right) ||
    toTimestampMs(left.createdAt ?? left.occurredAt) - toTimestampMs(right.createdAt ?? right.occurredAt) ||
    compareCodeUnits(left.id ?? '', right.id ?? '')
  );
}
