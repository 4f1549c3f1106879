/*
 * Books a retail sale at a counter and voids one again. A sale and a void take the same course:
 * the stored state is read, shared code compiles the ledger inside `byTheRules`, and the rows go
 * to `counter.save` last. The sums in a sale's answer come from that compiled ledger and not from
 * the request. The helpers at the end turn stored rows into the answer and into the lines of a
 * reversal.
 */
import { isDocumentTerminalCancelled, pickOpeningHeaderRow } from '@marwinto/shared/documents';
import {
  type CancelSaleLedgerInput,
  compileCancelSaleLedger,
  compileSaleLedger,
} from '@marwinto/shared/ledger';
import type {
  RetailSaleResult,
  retailCreateSaleInputSchema,
  V2EndpointOutput,
} from '@marwinto/shared/server-api';
import type { SyncRecord } from '@marwinto/shared/sync';
import { assertSalesOrderForPersistence } from '@marwinto/shared/validation';
import type { z } from 'zod';
import { saleRows } from '../books/index.ts';
import { businessRefusal } from '../http/refusal.ts';
import { readAssetBalance } from './assets.ts';
import type { Counter } from './counter.ts';
import { findLiveExchanges } from './linked-exchanges.ts';
import { byTheRules } from './rules.ts';

export type SaleInput = z.output<typeof retailCreateSaleInputSchema>;

export function createSale(counter: Counter, input: SaleInput): RetailSaleResult {
  const { backend, policy } = counter;
  const customer = counter.customer(input.customerId);
  // One bill serves the whole sale: its fields go into the check, the ledger and the rows, so that
  // all three work from the same number and date.
  const bill = counter.bill('SO', 'sales_orders', input.businessDate);
  const { paymentMethod, remark, paidAmount, discount: discountAmount } = input;
  // The amount of a line is worked out from price and quantity, so that the lines always add up to the bill.
  const items = counter.goods(input.items).map((item) => ({ ...item, amount: undefined }));
  byTheRules(() =>
    assertSalesOrderForPersistence({
      ...bill,
      customerId: customer.id,
      discountAmount,
      paidAmount,
      paymentMethod,
      remark,
      items,
    }),
  );
  // Both balances are read before this sale's own rows are saved, since they have to show what the
  // customer can still spend. With 0 in stored value, a sale of 200 paid from the balance is
  // refused here, and `counter.save` is not reached.
  const ledger = byTheRules(() =>
    compileSaleLedger({
      ...bill,
      operatedAt: new Date(backend.now()),
      customerId: customer.id,
      customerName: customer.name,
      walkIn: customer.walkIn,
      paymentMethod,
      paidAmount,
      discountAmount,
      remark,
      items,
      retailEnabled: policy.retailEnabled,
      storedValueBalance: readAssetBalance(backend, counter.holder(customer.id), 'stored_value'),
      effectivePointsEnabled: policy.pointsEnabled,
      pointsSettings: policy.pointsRules,
      availablePointsBefore: readAssetBalance(backend, counter.holder(customer.id), 'points'),
      requestedPointsUsed: input.pointsRedeemed,
    }),
  );
  const { header, rows } = saleRows(counter.write, bill, { customer, ledger, paymentMethod, remark });
  counter.save(rows);

  const { totals } = ledger;
  return {
    saleId: header.id,
    billNo: bill.billNo,
    totalAmount: totals.totalAmount,
    totalQuantity: totals.totalQuantity,
    discount: totals.discountAmount,
    pointsRedeemed: totals.pointsUsed,
    pointsEarned: totals.pointsEarned,
    finalAmount: totals.finalAmount,
    paidAmount: totals.paidAmount,
    status: ledger.status,
    printSnapshot: {
      billDate: bill.billDate.toISOString(),
      customerName: customer.name,
      paymentMethod,
      pointsDiscountAmount: totals.pointsDiscountAmount,
      remark: remark ?? null,
    },
  };
}

export function cancelSale(
  counter: Counter,
  { billNo, remark }: { readonly billNo: string; readonly remark?: string | undefined },
): V2EndpointOutput<'retail.cancelSale'> {
  const { backend, tenantId } = counter;
  const sale = counter.document('sales_orders', billNo, `未找到销售单 ${billNo}`);
  // A client that has lost the answer repeats its request, and gets the same answer.
  if (isDocumentTerminalCancelled(sale)) return { saleId: String(sale.id), ...outcomeOf(sale) };
  // Goods that came back in a live exchange would be returned a second time by the void, so the
  // exchange has to be voided first.
  const exchanges = findLiveExchanges(backend.rows, tenantId, sale);
  if (exchanges.length > 0) {
    const billNos = exchanges.map((exchange) => exchange.billNo).join('、');
    throw businessRefusal(`销售单有关联退换货单 ${billNos}，暂不能作废`);
  }

  const versions = backend.rows.select('sales_orders', tenantId, { bill_no: billNo });
  const lines = counter.lines('sales_order_details', billNo);
  const voided = counter.void('sales_orders', sale, remark);
  const entry = counter.entry(billNo);
  // The paid amount comes from the opening header, because a later version may include money that
  // has a receipt of its own. If the first version says 4 and a later one 10, the reversal gets 4
  // here.
  const ledger = byTheRules(() =>
    compileCancelSaleLedger({
      ...entry,
      customerId: String(sale.customerId),
      customerName: String(sale.customerName ?? ''),
      cancelledBy: entry.operatedBy,
      cancelledAt: entry.billDate,
      finalAmount: Number(sale.finalAmount),
      embeddedPaidAmount: Number(pickOpeningHeaderRow(versions, sale).paidAmount),
      paymentMethod: String(sale.paymentMethod ?? ''),
      details: lines.map(movedLineOf),
    }),
  );
  counter.save(counter.write.ledger(entry, ledger));
  return { saleId: String(voided.id), ...outcomeOf(voided) };
}

/**
 * A first void and a repeated one both answer from the voided version, so its `eventId` gives the
 * same operation number each time.
 */
export function outcomeOf(version: SyncRecord) {
  return { billNo: String(version.billNo), operationId: String(version.eventId) };
}

/** A stored line in the form in which its goods move back. */
export function movedLineOf(line: SyncRecord): CancelSaleLedgerInput['details'][number] {
  // The cost is passed as a magnitude: -30 becomes 30, and a missing one 0. Pack fields of another
  // type than expected turn into null instead of being converted.
  return {
    skuBusinessId: String(line.skuBusinessId),
    sku: String(line.sku),
    quantity: Number(line.quantity),
    unitCost: Number(line.unitCostSnapshot),
    totalCost: Math.abs(Number(line.totalCost ?? 0)),
    isPackPrice: line.isPackPrice === true,
    packRatio: typeof line.packRatio === 'number' ? line.packRatio : null,
    packUnitName: typeof line.packUnitName === 'string' ? line.packUnitName : null,
  };
}
