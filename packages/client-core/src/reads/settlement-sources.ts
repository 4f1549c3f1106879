/*
 * Describes what can settle a document in each direction, and brings source bill numbers into the
 * form that allocations use. The same money can be named in a short form or by its full stored
 * number, so the entries hold functions for converting both ways. `splitSources` separates money
 * from return credit, because the two live in different models and are voided differently: money
 * by a further reversing record, a return by its own status.
 */
import { type Database, eq } from '@marwinto/object-store';
import {
  buildPaymentBillNo,
  buildReceiptBillNo,
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  tryBuildPaymentBillNo,
  tryBuildReceiptBillNo,
} from '@marwinto/shared/documents';
import { isReturnCreditAllocationSource } from '@marwinto/shared/finance';
import type { SettlementDirection } from '@marwinto/shared/tables';
import {
  fetchByTenantAndFieldChunks,
  Payment,
  PurchaseReturn,
  Receipt,
  SalesExchange,
} from '../database/index.ts';
import { isCancelledRow } from './settled-documents.ts';

/** The sources that settle documents in each direction: money, and the credit of goods that went back. */
export const SETTLEMENT_SOURCES = {
  receipt: {
    moneyModel: Receipt,
    returnModel: SalesExchange,
    sourceOf: normalizeReceiptSourceBillNo,
    billNoOf: buildReceiptBillNo,
    tryBillNoOf: tryBuildReceiptBillNo,
  },
  payment: {
    moneyModel: Payment,
    returnModel: PurchaseReturn,
    sourceOf: normalizePaymentSourceBillNo,
    billNoOf: buildPaymentBillNo,
    tryBillNoOf: tryBuildPaymentBillNo,
  },
} as const;

/** The forms by which allocations name their sources, each once. */
export function normalizeSources(direction: SettlementDirection, sourceBillNos: readonly string[]): string[] {
  const { sourceOf } = SETTLEMENT_SOURCES[direction];
  // Duplicates are removed after normalising, so `RCT-RC-1` and `RC-1` become one source.
  return distinct(sourceBillNos.map(sourceOf));
}

export function distinct(values: readonly (string | null | undefined)[]): string[] {
  // An empty array flattens away, which removes null, undefined and empty values. The first
  // appearance decides the order.
  return [...new Set(values.flatMap((value) => value || []))];
}

export function splitSources(
  direction: SettlementDirection,
  sourceBillNos: readonly string[],
): { readonly money: string[]; readonly credits: string[] } {
  // One test decides both lists, so a source lands in exactly one of them.
  const isCredit = (source: string) => isReturnCreditAllocationSource(direction, source);
  return {
    money: sourceBillNos.filter((source) => !isCredit(source)),
    credits: sourceBillNos.filter(isCredit),
  };
}

/** The sources that no longer settle anything: money that was reversed, and returns that were cancelled. */
export function loadCancelledSettlementSourceBillNos({
  database,
  tenantId,
  direction,
  sourceBillNos,
}: {
  readonly database: Database;
  readonly tenantId: string;
  readonly direction: SettlementDirection;
  readonly sourceBillNos: readonly string[];
}): Set<string> {
  const { moneyModel, returnModel, sourceOf, tryBillNoOf } = SETTLEMENT_SOURCES[direction];
  // The names are made distinct but not normalised, so the result holds them just as the caller
  // wrote them and can be checked against the caller's own values.
  const { money, credits } = splitSources(direction, distinct(sourceBillNos));

  // The number that a reversal of this money would carry, such as `RCT-CAN-RC-1` for `RC-1`. It
  // can be absent when no such number can be built.
  const reversalOf = (source: string) => tryBillNoOf(sourceOf(source), 'cancel');
  const reversals = fetchByTenantAndFieldChunks<Receipt | Payment>(
    database,
    moneyModel,
    tenantId,
    'bill_no',
    money.map(reversalOf),
    [eq('is_deleted', false)],
  );
  const returns = fetchByTenantAndFieldChunks<SalesExchange | PurchaseReturn>(
    database,
    returnModel,
    tenantId,
    'bill_no',
    credits.map(sourceOf),
    [eq('is_latest', true), eq('is_deleted', false)],
  );
  // The existence of a reversal is enough; its amount isn't compared with that of the original.
  const reversed = new Set(reversals.map((row) => row.bill_no));
  // A return that isn't found is not in this set, so its credit goes on counting.
  const cancelled = new Set(returns.filter(isCancelledRow).map((row) => row.bill_no));
  return new Set([
    ...money.filter((source) => reversed.has(reversalOf(source) ?? '')),
    ...credits.filter((source) => cancelled.has(sourceOf(source))),
  ]);
}
