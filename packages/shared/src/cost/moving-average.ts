import { lineAmount, safeAdd, safeDivide, safeSubtract } from '../money/amount.ts';
import { isFiniteNumber } from '../money/decimal.ts';
import { addQuantities } from '../money/quantity.ts';
import type { AverageCost } from './line-cost.ts';

/** Epoch milliseconds, a date or a date text; what cannot be read comes after every other time. */
export type CostTime = number | Date | string;

export interface CostMovement {
  readonly id?: string | null;
  readonly shopId: string;
  readonly skuBusinessId: string;
  readonly type: string;
  /** Signed base quantity: positive adds stock. */
  readonly quantity: number;
  readonly unitCost?: number | null;
  /** Stored with the sign of the quantity. */
  readonly totalCost?: number | null;
  readonly at: CostTime;
  readonly createdAt?: CostTime | null;
}

export interface CostState {
  /** May be negative. */
  readonly qty: number;
  readonly avgCost: number;
  /** May be negative. */
  readonly value: number;
}

/** The stock, value and average cost of one SKU in one shop after all earlier movements. */
export interface KnownCostState extends CostState {
  readonly shopId: string;
  readonly skuBusinessId: string;
  readonly hasCostBasis: boolean;
}

export interface MovingAverageCostInput {
  readonly movements: readonly CostMovement[];
  /** The states before the first of the movements. A SKU without one starts with no stock. */
  readonly initialStates?: readonly KnownCostState[] | undefined;
  /** Sales outside the period are no cost of goods sold; both bounds belong to it. */
  readonly startDate?: CostTime | null;
  readonly endDate?: CostTime | null;
  readonly options?: { readonly cogsTypes?: readonly string[] };
}

/** Maps by `buildShopSkuKey`, but for the last, which adds up all shops by SKU. */
export interface MovingAverageCostResult {
  readonly onHandQtyByShopSku: ReadonlyMap<string, number>;
  readonly avgCostByShopSku: ReadonlyMap<string, number>;
  readonly valueByShopSku: ReadonlyMap<string, number>;
  /** Whether any inbound movement brought a cost. */
  readonly hasCostBasisByShopSku: ReadonlyMap<string, boolean>;
  readonly cogsBySku: ReadonlyMap<string, number>;
}

export interface MovingAverageTraceStep {
  /** Position in replay order, skipped movements included. */
  readonly index: number;
  readonly type: string;
  readonly shopId: string;
  readonly skuBusinessId: string;
  readonly quantity: number;
  readonly unitCost?: number | null;
  readonly totalCost?: number | null;
  readonly at: number;
  readonly before: CostState;
  readonly after: CostState;
  readonly cogs: number;
}

/** The state of one SKU in one shop. */
type RunningState = { -readonly [Field in keyof KnownCostState]: KnownCostState[Field] } & { cogs: number };

interface TimedPlace {
  readonly movement: MovementPlace;
  readonly at: number;
}

interface TimedMovement extends TimedPlace {
  readonly movement: CostMovement;
}

const DEFAULT_COGS_TYPES: readonly string[] = ['sale'];

/** Rank among movements of the same time: stock comes in before it goes out. */
const MOVEMENT_PRECEDENCE: ReadonlyMap<string, number> = new Map([
  ['init', 5],
  ['purchase', 10],
  ['transfer_in', 10],
  ['sale_return', 10],
  ['check_gain', 15],
  ['purchase_return', 20],
  ['transfer_out', 20],
  ['check_loss', 25],
  ['sale', 30],
]);
const DEFAULT_PRECEDENCE = 40;

/** The key of the result's maps. */
export function buildShopSkuKey(shopId: string, skuBusinessId: string): string {
  return `${shopId}__${skuBusinessId}`;
}

export function calculateMovingAverageCost(input: MovingAverageCostInput): MovingAverageCostResult {
  return replay(input);
}

export function calculateMovingAverageCostWithTrace(
  input: MovingAverageCostInput,
): MovingAverageCostResult & { readonly trace: readonly MovingAverageTraceStep[] } {
  const trace: MovingAverageTraceStep[] = [];
  return { ...replay(input, trace), trace };
}

function replay(input: MovingAverageCostInput, trace?: MovingAverageTraceStep[]): MovingAverageCostResult {
  const { startDate, endDate } = input;
  const cogsTypes = new Set(input.options?.cogsTypes ?? DEFAULT_COGS_TYPES);
  const start = startDate == null ? Number.NEGATIVE_INFINITY : toTime(startDate);
  const end = endDate == null ? Number.POSITIVE_INFINITY : toTime(endDate);
  const states: RunningState[] = [];
  // Two levels spare a key text for every movement.
  const statesByShop = new Map<string, Map<string, RunningState>>();
  const addState = (state: RunningState) => {
    const shop = statesByShop.get(state.shopId) ?? new Map<string, RunningState>();
    statesByShop.set(state.shopId, shop.set(state.skuBusinessId, state));
    states.push(state);
    return state;
  };
  for (const known of input.initialStates ?? []) addState({ ...known, cogs: 0 });

  for (const [index, { movement, at }] of sortMovements(input.movements).entries()) {
    const { shopId, skuBusinessId, type, quantity, unitCost, totalCost } = movement;
    if (quantity === 0 || !isFiniteNumber(quantity)) continue;

    const state =
      statesByShop.get(shopId)?.get(skuBusinessId) ??
      addState({ shopId, skuBusinessId, qty: 0, avgCost: 0, value: 0, hasCostBasis: false, cogs: 0 });
    const before = trace && snapshotOf(state);

    let cogs = 0;
    if (quantity > 0) {
      processInbound(state, movement);
    } else {
      cogs = processOutbound(state, movement, cogsTypes.has(type) && at >= start && at <= end);
      if (cogs > 0) state.cogs = safeAdd(state.cogs, cogs);
    }

    if (before) {
      const step = { index, type, shopId, skuBusinessId, quantity, unitCost, totalCost, at };
      trace.push({ ...step, before, after: snapshotOf(state), cogs });
    }
  }
  return extractResult(states);
}

/** The average cost of a piece that leaves the shop; undefined while no goods with a cost have come in. */
export function averageCostOf(
  costs: MovingAverageCostResult,
  shopId: string,
  skuBusinessId: string,
): AverageCost | undefined {
  const key = buildShopSkuKey(shopId, skuBusinessId);
  const unitCost = costs.avgCostByShopSku.get(key) ?? 0;
  // A voided purchase can leave an average below zero. Taken for a cost, it would make profit out of nothing.
  if (!costs.hasCostBasisByShopSku.get(key) || unitCost < 0) return undefined;
  return {
    unitCost,
    inventoryValue: costs.valueByShopSku.get(key) ?? 0,
    inventoryQty: costs.onHandQtyByShopSku.get(key) ?? 0,
  };
}

/** Orders a copy; the sort is stable, so the caller's order decides last. */
function sortMovements(movements: readonly CostMovement[]): TimedMovement[] {
  return movements.map((movement) => ({ movement, at: toTime(movement.at) })).sort(compareTimed);
}

type MovementPlace = Pick<CostMovement, 'at' | 'type' | 'createdAt' | 'id'>;

/** The order in which movements count. */
export function compareCostMovements(left: MovementPlace, right: MovementPlace): number {
  return compareTimed({ movement: left, at: toTime(left.at) }, { movement: right, at: toTime(right.at) });
}

function compareTimed(left: TimedPlace, right: TimedPlace): number {
  return (
    compare(left.at, right.at) ||
    precedenceOf(left.movement) - precedenceOf(right.movement) ||
    compare(toTime(left.movement.createdAt), toTime(right.movement.createdAt)) ||
    compare(left.movement.id ?? '', right.movement.id ?? '')
  );
}

function toTime(value: CostTime | null | undefined): number {
  if (value == null) return Number.POSITIVE_INFINITY;
  const time = typeof value === 'number' ? value : new Date(value).getTime();
  return Number.isFinite(time) ? time : Number.POSITIVE_INFINITY;
}

function precedenceOf(movement: Pick<CostMovement, 'type'>): number {
  return MOVEMENT_PRECEDENCE.get(movement.type) ?? DEFAULT_PRECEDENCE;
}

/** Compares without subtracting, because the difference of two infinite times is NaN. */
function compare<T extends number | string>(left: T, right: T): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

function explicitCost(cost: number | null | undefined): number | undefined {
  return isFiniteNumber(cost) ? cost : undefined;
}

function processInbound(state: RunningState, movement: CostMovement): void {
  const { quantity } = movement;
  const totalCost = explicitCost(movement.totalCost);
  const unitCost = explicitCost(movement.unitCost);
  const stockBefore = state.qty;
  state.qty = addQuantities(stockBefore, quantity);

  if (totalCost === undefined && unitCost === undefined) {
    state.value = safeAdd(state.value, lineAmount(state.avgCost, quantity));
    return;
  }
  state.hasCostBasis = true;
  if (stockBefore > 0) {
    state.value = safeAdd(state.value, totalCost ?? lineAmount(unitCost ?? 0, quantity));
    state.avgCost = safeDivide(state.value, state.qty);
    return;
  }
  // Without stock there is nothing to average with: old value and average are dropped.
  state.avgCost = totalCost === undefined ? (unitCost ?? 0) : safeDivide(totalCost, quantity);
  state.value =
    totalCost !== undefined && stockBefore === 0 ? totalCost : lineAmount(state.avgCost, state.qty);
}

/** Returns the cost of goods sold. Sold goods leave the average alone; others may take a cost of their own out. */
function processOutbound(state: RunningState, movement: CostMovement, isCogs: boolean): number {
  const totalCost = explicitCost(movement.totalCost);
  const unitCost = isCogs ? undefined : explicitCost(movement.unitCost);
  const cost =
    totalCost === undefined ? lineAmount(unitCost ?? state.avgCost, -movement.quantity) : Math.abs(totalCost);
  state.qty = addQuantities(state.qty, movement.quantity);
  state.value = safeSubtract(state.value, cost);
  if (isCogs) return cost;

  const hasOwnCost = totalCost !== undefined || unitCost !== undefined;
  if (hasOwnCost && state.qty > 0) state.avgCost = safeDivide(state.value, state.qty);
  return 0;
}

function snapshotOf({ qty, avgCost, value }: RunningState): CostState {
  return { qty, avgCost, value };
}

function extractResult(states: readonly RunningState[]): MovingAverageCostResult {
  const onHandQtyByShopSku = new Map<string, number>();
  const avgCostByShopSku = new Map<string, number>();
  const valueByShopSku = new Map<string, number>();
  const hasCostBasisByShopSku = new Map<string, boolean>();
  const cogsBySku = new Map<string, number>();
  for (const { shopId, skuBusinessId, qty, avgCost, value, hasCostBasis, cogs } of states) {
    const key = buildShopSkuKey(shopId, skuBusinessId);
    onHandQtyByShopSku.set(key, qty);
    avgCostByShopSku.set(key, avgCost);
    valueByShopSku.set(key, value);
    hasCostBasisByShopSku.set(key, hasCostBasis);
    if (cogs > 0) cogsBySku.set(skuBusinessId, safeAdd(cogsBySku.get(skuBusinessId) ?? 0, cogs));
  }
  return { onHandQtyByShopSku, avgCostByShopSku, valueByShopSku, hasCostBasisByShopSku, cogsBySku };
}
