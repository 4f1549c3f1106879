import type { Database, RowOf } from '@marwinto/object-store';
import { getOrderUnpaid } from '@marwinto/shared/documents';
import { buildVoidReopenOrderRemark } from '@marwinto/shared/finance';
import { safeSubtract } from '@marwinto/shared/money';
import { allocateSalesReturnLineAmounts, returnUnitPriceFromNetAmount } from '@marwinto/shared/returns';
import { findGivenPhone } from '@marwinto/shared/text';
import {
  Customer,
  findLatestHeaderByBillNo,
  findOptionalById,
  listLatestDetailsByBillNo,
  SalesOrder,
  SalesOrderDetail,
} from '../../database/index.ts';
import type { Logger } from '../../diagnostics/index.ts';
import {
  buildPrefillItems,
  type PrefillItem,
  type PrefillPackFields,
  readPrefillPackFields,
} from './items.ts';

export interface SalesOrderPrefill {
  readonly order: {
    readonly customerId: string;
    readonly customerName: string | null;
    readonly discountAmount: number;
    readonly remark: string;
  };
  readonly items: readonly PrefillItem[];
}

/** A line of a sale that comes back, at the price that was really paid for it. */
export interface ExchangePrefillLine extends PrefillPackFields {
  readonly id: string;
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly skuBusinessId: string;
  readonly colorName?: string;
  readonly sizeName?: string;
  readonly quantity: number;
  readonly unitPrice: number;
}

export interface ExchangePrefill {
  readonly order: {
    readonly id: string;
    readonly billNo: string;
    readonly customerId: string;
    readonly customerName?: string;
    readonly customerPhone?: string;
    readonly unpaidAmount: number;
    readonly remark?: string;
  };
  readonly details: readonly ExchangePrefillLine[];
}

/** The data that a voided sale is reopened with. */
export function getSalesOrderPrefillData(database: Database, orderId: string): SalesOrderPrefill {
  const { raw: order } = database.collection(SalesOrder).find(orderId);
  return {
    order: {
      customerId: order.customer_id,
      customerName: order.customer_name,
      discountAmount: manualDiscountOf(order),
      remark: buildVoidReopenOrderRemark(order.bill_no, order.remark),
    },
    items: buildPrefillItems(listLatestDetailsByBillNo(database, SalesOrderDetail, keyOf(order))),
  };
}

/** The discount without what points have paid: the customer has them back, or has spent them on the first sale. */
export function manualDiscountOf(order: RowOf<SalesOrder>): number {
  return safeSubtract(order.discount_amount, order.points_discount_amount ?? 0);
}

/** The goods of a sale that can be returned or exchanged. `orderId` is the row of any of its versions. */
export function getSalesExchangePrefillDataForOrder(
  database: Database,
  warn: Logger['warn'],
  orderId: string,
  { selectedDetailIds = [] }: { readonly selectedDetailIds?: readonly string[] | undefined } = {},
): ExchangePrefill {
  const { raw: version } = database.collection(SalesOrder).find(orderId);
  const order = findLatestHeaderByBillNo(database, SalesOrder, keyOf(version)) ?? version;
  const lines = listLatestDetailsByBillNo(database, SalesOrderDetail, keyOf(order));
  const netAmounts = spreadDiscount(order, lines, warn);
  const details = lines
    .filter(({ id }) => selectedDetailIds.length === 0 || selectedDetailIds.includes(id))
    .map((line) => toExchangeLine(line, netAmounts.get(lineIdOf(line))));
  const customer = findOptionalById(database.collection(Customer), order.customer_id);
  const customerPhone = findGivenPhone(customer);
  return {
    order: {
      id: order.id,
      billNo: order.bill_no,
      customerId: order.customer_id,
      ...(order.customer_name && { customerName: order.customer_name }),
      ...(customerPhone && { customerPhone }),
      unpaidAmount: getOrderUnpaid({ finalAmount: order.final_amount, paidAmount: order.paid_amount }),
      ...(order.remark && { remark: order.remark }),
    },
    details,
  };
}

/** The money that each line really brought; none when the sale doesn't add up. */
function spreadDiscount(
  order: RowOf<SalesOrder>,
  lines: readonly RowOf<SalesOrderDetail>[],
  warn: Logger['warn'],
): ReadonlyMap<string, number> {
  const { tenantId, billNo } = keyOf(order);
  const amounts = {
    tenantId,
    billNo,
    totalAmount: order.total_amount,
    discountAmount: order.discount_amount,
    finalAmount: order.final_amount,
  };
  const amountLines = lines.map((line) => ({
    tenantId,
    billNo,
    lineBusinessId: lineIdOf(line),
    amount: line.amount,
  }));
  try {
    const allocated = allocateSalesReturnLineAmounts(amounts, amountLines);
    return new Map(allocated.map(({ lineBusinessId, netAmount }) => [lineBusinessId, netAmount]));
  } catch (error) {
    warn('Sales exchange prefill discount allocation failed; using gross prices', {
      billNo,
      tenantId,
      error,
    });
    return new Map();
  }
}

function toExchangeLine(line: RowOf<SalesOrderDetail>, netAmount: number | undefined): ExchangePrefillLine {
  const netPrice =
    netAmount === undefined ? undefined : returnUnitPriceFromNetAmount(netAmount, line.quantity);
  return {
    id: line.id,
    productBusinessId: line.product_business_id ?? '',
    productCode: line.product_code,
    skuBusinessId: line.sku_business_id,
    ...(line.color_name && { colorName: line.color_name }),
    ...(line.size_name && { sizeName: line.size_name }),
    quantity: line.quantity,
    unitPrice: netPrice ?? line.unit_price,
    ...readPrefillPackFields(line),
  };
}

/** Lines from before lines had an identity are told apart by their rows. */
function lineIdOf(line: RowOf<SalesOrderDetail>): string {
  return line.line_business_id || line.id;
}

function keyOf({ tenant_id: tenantId, bill_no: billNo }: RowOf<SalesOrder>) {
  return { tenantId, billNo };
}
