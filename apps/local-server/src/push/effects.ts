import {
  isDeterministicReverseBillNo,
  normalizeEffectReferenceNo,
  referenceFamilyOf,
  tryBuildReceiptBillNo,
} from '@marwinto/shared/documents';
import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { amountsEqual, safeAdd, toQuantityTicks } from '@marwinto/shared/money';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isDocumentEventSourcedHeaderTable } from '@marwinto/shared/tables';
import { PAYMENT_PREFIXES, RECEIPT_PREFIXES } from '@marwinto/shared/vocabulary';
import { type PushContext, type PushedRow, textField } from './batch.ts';
import { MOVEMENTS, type Movement } from './movements.ts';
import type { Verdict } from './verdict.ts';

const MONEY_PREFIXES: Readonly<Record<string, { readonly create: string }>> = {
  receipts: RECEIPT_PREFIXES,
  payments: PAYMENT_PREFIXES,
};

/** The making or the void of a document. */
interface Event {
  readonly table: string;
  readonly movement: Movement;
  readonly isVoid: boolean;
  readonly billNo: string;
}

/**
 * Checks that ledger rows book what their document says, and that none comes without a document. Otherwise a user who
 * may sell could settle anybody's debts beside a sale, or fill an account.
 */
export function checkEffects(context: PushContext, batch: readonly PushedRow[], verdict: Verdict): void {
  // Documents that are here already are left out, so that rows which a push adds to them are refused.
  const written = batch.filter((row) => row.operation === 'create' && !verdict.isSkipped(row));
  const reject = (row: PushedRow) =>
    verdict.reject(row, {
      code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
      message: '单据与随它入账的收付款、往来或库存不一致，未保存',
    });
  const effects = Map.groupBy(written, (row) => keyOf(causeOf(row)));
  const events = new Set(written.map((row) => keyOf(eventIn(row))));
  const isThere = (event: Event) =>
    events.has(keyOf({ ...event, isVoid: false })) || isBooked(context, event);
  for (const row of written) {
    const event = eventIn(row);
    if (!event) continue;
    const key = keyOf(event);
    const isSound = isThere(event) && isTrue(context, event, row, effects.get(key) ?? []);
    if (verdict.isOpen(row) && !isSound) reject(row);
    effects.delete(key);
  }
  effects.delete(undefined);
  for (const row of [...effects.values()].flat()) reject(row);
}

/** Money that went when the data were put back can't be taken back as well. Of bills their own versions tell. */
function isBooked({ backend, tenantId }: PushContext, { table, isVoid, billNo }: Event): boolean {
  const prefixes = MONEY_PREFIXES[table];
  if (!isVoid || !prefixes) return true;
  const numbers = [billNo, prefixes.create + billNo];
  return numbers.some((number) => backend.rows.select(table, tenantId, { bill_no: number }).length > 0);
}

function keyOf(event: Event | undefined): string | undefined {
  return event && `${event.table} ${event.isVoid} ${event.billNo}`;
}

function eventIn(row: PushedRow): Event | undefined {
  const { table } = row;
  const movement = MOVEMENTS[table];
  const billNo = numberIn(row, 'billNo');
  if (!movement || !isDocumentEventSourcedHeaderTable(table)) {
    const named = namedIn(row);
    return named?.table === table ? { ...named, billNo } : undefined;
  }
  const eventType = textField(row, 'eventType');
  const isVoid = eventType === 'cancelled';
  return isVoid || eventType === 'created' ? { table, movement, isVoid, billNo } : undefined;
}

/** The document event that a ledger row comes from, unless the row stands for itself. */
function causeOf(row: PushedRow): Event | undefined {
  const named = namedIn(row);
  return named?.table === row.table ? undefined : named;
}

function namedIn(row: PushedRow): Event | undefined {
  const referenceType = textField(row, 'referenceType');
  const family = referenceFamilyOf(referenceType);
  const found = Object.entries(MOVEMENTS).find(([, { families }]) => families.includes(family));
  if (!found) return undefined;
  const [table, movement] = found;
  const isVoid = referenceType.includes('_cancel');
  return { table, movement, isVoid, billNo: numberIn(row, 'referenceNo') };
}

/** The number of the document itself, where a row names its receipt or payment instead. */
function numberIn(row: PushedRow, field: string): string {
  return normalizeEffectReferenceNo('partner_ar_flows', textField(row, field));
}

function isTrue(
  context: PushContext,
  event: Event,
  document: PushedRow,
  effects: readonly PushedRow[],
): boolean {
  return (
    effects.every((effect) => belongsTo(event, document, effect)) &&
    isMoneyTrue(context, event, document, effects) &&
    isStockTrue(context, event, document, effects)
  );
}

/** Whether a ledger row is booked on the document's partner, and a receipt under the document's own number. */
function belongsTo(
  { movement: { partner }, isVoid, billNo }: Event,
  { record: document }: PushedRow,
  { table, record: effect }: PushedRow,
): boolean {
  if (table === 'stock_movements') return true;
  const partnerId = document[`${partner}Id`];
  if (table === 'partner_ar_flows') return effect.partnerType === partner && effect.partnerId === partnerId;
  if (effect[`${partner}Id`] !== partnerId) return false;
  if (table !== 'receipts') return true;
  const receiptNo = tryBuildReceiptBillNo(billNo, isVoid ? 'cancel' : 'create') ?? '';
  const takesAnotherBack = !isVoid && isDeterministicReverseBillNo(receiptNo);
  return (
    effect.billNo === receiptNo &&
    !takesAnotherBack &&
    // The money lies in the drawer of the document's day, in the way in which the customer has paid.
    effect.paymentMethod === (document.paymentMethod || DEFAULT_PAYMENT_METHOD) &&
    (isVoid || effect.receiptDate === document.billDate) &&
    !effect.receiptKind
  );
}

const MONEY = [
  'partner_ar_flows',
  'partner_wallet_flows',
  'customer_asset_flows',
  'receipts',
  'payments',
] as const;

function isMoneyTrue(
  { backend, tenantId }: PushContext,
  { table, movement, isVoid, billNo }: Event,
  { record }: PushedRow,
  effects: readonly PushedRow[],
): boolean {
  const isBill = isDocumentEventSourcedHeaderTable(table);
  // Later payments have receipts of their own, so a void takes back only what the first version says.
  const first =
    isVoid && isBill
      ? backend.rows.select(table, tenantId, { bill_no: billNo }).find(({ sequence }) => sequence === 1)
      : record;
  const said = movement.money?.(first ?? record) ?? {};
  return MONEY.every((ledger) => {
    const rows = effects.filter((row) => row.table === ledger && row.record.assetType !== 'points');
    const booked = safeAdd(...rows.map(({ record: { amount, delta } }) => Number(amount ?? delta)));
    const amount = said[ledger] ?? 0;
    // Stored value isn't reversed: its flows stop counting with their document.
    if (isVoid && ledger === 'customer_asset_flows') return booked === 0;
    // A receipt that takes another one back has a negative amount already.
    return amountsEqual(booked, isVoid && isBill ? -amount : amount);
  });
}

/** Whether goods have moved as the lines say. After a void, all movements of the document add up to nothing. */
function isStockTrue(
  { backend, tenantId }: PushContext,
  { movement, isVoid, billNo }: Event,
  { record: document }: PushedRow,
  effects: readonly PushedRow[],
): boolean {
  const missing = new Map<string, number>();
  const add = ({ skuBusinessId }: SyncRecord, shopId: unknown, quantity: number) => {
    const key = `${shopId} ${skuBusinessId}`;
    missing.set(key, (missing.get(key) ?? 0) + toQuantityTicks(quantity));
  };
  const linesOf = (table: string) =>
    isVoid ? [] : backend.rows.selectLive(table, tenantId, { bill_no: billNo, is_latest: 1 });
  const moved = isVoid
    ? backend.rows.selectLive('stock_movements', tenantId, { reference_no: billNo })
    : effects.filter(({ table }) => table === 'stock_movements').map(({ record }) => record);
  for (const { lines, shop, quantity } of movement.goods ?? []) {
    for (const line of linesOf(lines)) add(line, document[shop], quantity(line));
  }
  for (const each of moved) add(each, each.shopId, -Number(each.quantity));
  return [...missing.values()].every((ticks) => ticks === 0);
}
