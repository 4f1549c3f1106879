import {
  isDeterministicReverseBillNo,
  normalizeReceiptSourceBillNo,
  tryBuildReceiptBillNo,
} from '@marwinto/shared/documents';
import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { amountsEqual, safeAdd, toQuantityTicks } from '@marwinto/shared/money';
import { retailSettlementAmounts, STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import type { SyncRecord } from '@marwinto/shared/sync';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { resolveRetailEffectCause } from '@marwinto/shared/write-policy';
import { type PushContext, type PushedRow, textField } from './batch.ts';
import type { Verdict } from './verdict.ts';

type Family = 'sale' | 'exchange' | 'receipt';

const FAMILIES: Readonly<Record<string, Family>> = { sales_orders: 'sale', sales_exchanges: 'exchange' };

/** Where the lines of a document are, and whether their goods leave the shop or come back. */
const LINES: Readonly<Record<Family, readonly (readonly [table: string, direction: 1 | -1])[]>> = {
  sale: [['sales_order_details', -1]],
  exchange: [
    ['sales_exchange_return_details', 1],
    ['sales_exchange_out_details', -1],
  ],
  receipt: [],
};

/**
 * What a document books is what it says. Whoever may sell could otherwise settle anybody's debts beside a sale of his own,
 * or fill an account.
 */
export function checkEffects(context: PushContext, batch: readonly PushedRow[], verdict: Verdict): void {
  const effects = Map.groupBy(batch, keyOfEffect);
  const isNew = (row: PushedRow) => row.operation === 'create' && verdict.isOpen(row);
  const reject = (row: PushedRow) =>
    verdict.reject(row, {
      code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
      message: '单据与随它入账的收付款、往来或库存不一致，未保存',
    });
  const causes = new Set<string | undefined>([undefined]);
  for (const row of batch) {
    const cause = causeIn(row);
    if (!cause) continue;
    const key = keyOf(cause);
    causes.add(key);
    const rows = effects.get(key) ?? [];
    const fault = [row, ...rows].find(isNew);
    // Nothing is added to a document that is here already.
    if (fault && (fault !== row || !isTrue(context, cause, rows))) reject(fault);
  }
  // A receipt of what somebody owes gives him nothing.
  const gifts = batch.filter((row) => row.table === 'customer_asset_flows' && isNew(row));
  for (const row of gifts) if (!causes.has(keyOfEffect(row))) reject(row);
}

function isTrue(context: PushContext, cause: Cause, effects: readonly PushedRow[]): boolean {
  return (
    effects.every((effect) => belongsTo(cause, effect)) &&
    isMoneyTrue(context, cause, effects) &&
    isStockTrue(context, cause, effects)
  );
}

interface Cause {
  readonly family: Family;
  readonly event: string;
  readonly billNo: string;
  readonly row: PushedRow;
}

function causeIn(row: PushedRow): Cause | undefined {
  const family = FAMILIES[row.table];
  const event = textField(row, 'eventType');
  const billNo = textField(row, 'billNo');
  if (family && (event === 'created' || event === 'cancelled')) return { family, event, billNo, row };
  if (!isTopUp(row)) return undefined;
  return { family: 'receipt', event: 'created', billNo: normalizeReceiptSourceBillNo(billNo), row };
}

/** Other receipts settle what somebody owes, by whatever amount. */
function isTopUp({ table, record }: PushedRow): boolean {
  return (
    table === 'receipts' &&
    record.receiptKind === STORED_VALUE_TOP_UP &&
    record.referenceType === REFERENCE_TYPES.MANUAL_RECEIPT
  );
}

function keyOf({ family, event, billNo }: Omit<Cause, 'row'>): string {
  return `${family} ${event} ${billNo}`;
}

function keyOfEffect(row: PushedRow): string | undefined {
  const cause = resolveRetailEffectCause(textField(row, 'referenceType'));
  if (typeof cause !== 'object' || isTopUp(row)) return undefined;
  return keyOf({ ...cause, billNo: textField(row, 'referenceNo') });
}

/** Whether it is booked on the customer of the document, and money under the number that follows from the document's. */
function belongsTo({ event, billNo, row }: Cause, { table, record: effect }: PushedRow): boolean {
  const { customerId, paymentMethod, billDate } = row.record;
  switch (table) {
    case 'stock_movements':
      return true;
    case 'partner_ar_flows':
      return effect.partnerType === 'customer' && effect.partnerId === customerId;
    case 'receipts': {
      const isNew = event === 'created';
      const receiptNo = tryBuildReceiptBillNo(billNo, isNew ? 'create' : 'cancel') ?? '';
      const takesAnotherBack = isNew && isDeterministicReverseBillNo(receiptNo);
      return (
        effect.billNo === receiptNo &&
        !takesAnotherBack &&
        effect.customerId === customerId &&
        // It lies in the drawer of that day, as what the customer has paid with.
        effect.paymentMethod === (paymentMethod || DEFAULT_PAYMENT_METHOD) &&
        (!isNew || effect.receiptDate === billDate) &&
        !effect.receiptKind
      );
    }
    default:
      return effect.customerId === customerId;
  }
}

function isMoneyTrue(context: PushContext, cause: Cause, effects: readonly PushedRow[]): boolean {
  const { owed, received, stored } = moneyOf(context, cause);
  const money = effects.filter(({ record }) => record.assetType !== 'points');
  const sumOf = (table: string, field: string) =>
    safeAdd(...money.filter((each) => each.table === table).map(({ record }) => Number(record[field])));
  return (
    amountsEqual(sumOf('partner_ar_flows', 'amount'), owed) &&
    amountsEqual(sumOf('receipts', 'amount'), received) &&
    amountsEqual(sumOf('customer_asset_flows', 'delta'), stored)
  );
}

/** What goes on the customer's account, into the till, and to what he has stored. */
function moneyOf({ backend, tenantId }: PushContext, { family, event, billNo, row }: Cause) {
  const { table, record } = row;
  const isNew = event === 'created';
  if (family === 'receipt') return { owed: 0, received: 0, stored: Number(record.amount) };
  // Money that came later has receipts of its own.
  const versions = isNew ? [] : backend.rows.select(table, tenantId, { bill_no: billNo });
  const first = versions.find(({ sequence }) => sequence === 1) ?? record;
  const amount = Number(family === 'sale' ? first.finalAmount : first.netAmount);
  const settled = retailSettlementAmounts(amount, Number(first.paidAmount), String(first.paymentMethod));
  // Stored value isn't reversed: its flows stop counting with their document.
  return isNew
    ? { owed: settled.arDelta, received: settled.externalAmount, stored: settled.storedValueDelta }
    : { owed: -settled.arDelta, received: -settled.externalAmount, stored: 0 };
}

/** Goods move as the lines say. A void leaves none of them moved. */
function isStockTrue(
  { backend, tenantId }: PushContext,
  { family, event, billNo }: Cause,
  effects: readonly PushedRow[],
): boolean {
  const missing = new Map<unknown, number>();
  const add = ({ skuBusinessId, quantity }: SyncRecord, times: number) =>
    missing.set(skuBusinessId, (missing.get(skuBusinessId) ?? 0) + times * toQuantityTicks(Number(quantity)));
  if (event === 'created') {
    for (const [table, direction] of LINES[family]) {
      const lines = backend.rows.selectLive(table, tenantId, { bill_no: billNo, is_latest: 1 });
      for (const line of lines) add(line, direction);
    }
    for (const { table, record } of effects) if (table === 'stock_movements') add(record, -1);
  } else {
    const moved = backend.rows.selectLive('stock_movements', tenantId, { reference_no: billNo });
    for (const movement of moved) add(movement, 1);
  }
  return [...missing.values()].every((ticks) => ticks === 0);
}
