/*
 * Judges how much money a return may pay out, and by what method. The debt before the return is
 * worked out from the account and the sale's open amount; for an exchange that is already booked,
 * its own effects are taken out again. With a linked sale the whole history of returns counts;
 * without one only the method of refund can be judged.
 */
import { type BalanceFlow, calculateBalanceFromFlows } from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import { originalSaleRefundMethod, type TenantRetailPolicySnapshot } from '@marwinto/shared/retail';
import {
  evaluateRetailReturnRefundMethod,
  evaluateRetailReturnRefundPolicy,
  type ReturnDebt,
  shouldEnforceRetailReturnRefundPolicy,
} from '@marwinto/shared/returns';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { findObjection } from './rules.ts';
import { openAmountOf } from './settlement.ts';
import { type Books, findReturnedSale, readOriginalOrder, readSoldGoods } from './sold-goods.ts';

type RetailMode = Pick<TenantRetailPolicySnapshot, 'retailEnabled' | 'retailEverEnabled'>;

/** The customer's debt before goods came back; `billNo` is the number of their exchange, if it is booked already. */
export function readReturnDebt(
  { backend: { rows }, tenantId, shopId }: Books,
  customer: { readonly id: string; readonly walkIn: boolean },
  sale: SyncRecord | undefined,
  billNo?: string,
): ReturnDebt {
  const match = { partner_id: customer.id, shop_id: shopId };
  // All walk-ins share one account, so it doesn't tell what this one owes.
  const flows = customer.walkIn
    ? []
    : rows.selectLive<BalanceFlow & SyncRecord>('partner_ar_flows', tenantId, match);
  // Flows of the exchange itself are left out; otherwise its credit would already have lowered the
  // debt that the refund is judged by.
  const owed = calculateBalanceFromFlows(flows.filter(({ referenceNo }) => referenceNo !== billNo));
  if (!sale) return { owed };
  // Before booking there is no number to search by and no credit to undo.
  const credits = billNo
    ? rows.selectLive('settlement_allocations', tenantId, { source_bill_no: billNo })
    : [];
  const ofSale = credits.filter(({ orderBillNo }) => orderBillNo === sale.billNo);
  const unpaid = openAmountOf(rows, tenantId, 'sales_orders', sale);
  // The credit that this exchange has paid towards the sale is added back. If 20 is open now and
  // 30 of credit went to the sale, 50 was unpaid before the return.
  return { owed, unpaidOfSale: safeAdd(unpaid, ...ofSale.map(({ amount }) => Number(amount))) };
}

/**
 * Finds a fault in the refund of a booked exchange. However often goods of a sale come back, no more money goes out for
 * them than came in.
 */
export function evaluateRefund(books: Books, exchange: SyncRecord, retail: RetailMode): string | undefined {
  // A rule that throws a refusal and a verdict that isn't ok both end up as a sentence; undefined
  // means no objection.
  return findObjection(() => {
    const verdict = judgeRefund(books, exchange, retail);
    return verdict.ok ? undefined : verdict.message;
  });
}

function judgeRefund(books: Books, exchange: SyncRecord, retail: RetailMode) {
  const sale = findReturnedSale(books, exchange);
  const settlement = {
    ...retail,
    originalOrderMethod: sale && originalSaleRefundMethod(readOriginalOrder(books, sale)),
    paymentMethod: String(exchange.paymentMethod),
    netAmount: Number(exchange.netAmount),
    paidAmount: Number(exchange.paidAmount),
  };
  // Settles the cases that the policy doesn't cover before the debt and the goods of the sale are
  // read.
  if (!shouldEnforceRetailReturnRefundPolicy(settlement)) return { ok: true } as const;

  const billNo = String(exchange.billNo);
  const id = String(exchange.customerId);
  const walkIn = isDefaultCustomerByRecord(books.backend.rows.get('customers', books.tenantId, id));
  // The number is passed because this exchange is in the books by now, and its own entries would
  // distort the debt.
  const refund = { ...settlement, ...readReturnDebt(books, { id, walkIn }, sale, billNo) };
  if (!sale) return evaluateRetailReturnRefundMethod({ ...refund, walkIn });

  const sold = readSoldGoods(books, sale, id);
  const { openingIdByEventId } = sold.source;
  // The lines of this exchange alone decide which openings it touches, while the rule below also
  // gets those of all the sale's exchanges, so that earlier refunds count.
  const returned = sold.returnedLines.filter((line) => line.billNo === billNo);
  return evaluateRetailReturnRefundPolicy({
    ...refund,
    originalOrder: sold.originalOrder,
    originalOpeningDetails: sold.openings,
    openingIdByEventId,
    touchedOpeningIds: returned.map(
      ({ originalDetailId }) => openingIdByEventId.get(originalDetailId ?? '') ?? '',
    ),
    activeExchanges: sold.exchanges,
    activeReturnDetails: sold.returnedLines,
    activeOutDetails: sold.exchangedLines,
  });
}
