/*
 * Gathers what a printed sales ticket shows into one options object: header fields, lines, amounts
 * and the customer's account. The sale arrives as a pair of order row and detail rows; the reader
 * of the opening version takes such a pair and returns one of the same shape, so its result can go
 * straight into the preparing function. The customer is looked up once, and the account id found
 * there governs both the repurchase marks on the lines and the balances. Database reads go through
 * imported helpers, and no state is kept between calls.
 */
import type { Database, RowOf } from '@marwinto/object-store';
import { getOrderUnpaid } from '@marwinto/shared/documents';
import { resolveDocumentPrintPolicy, resolveSalesOrderPrintSettlement } from '@marwinto/shared/finance';
import { retailSettlementAmounts } from '@marwinto/shared/retail';
import type { SpecAxisLabels } from '@marwinto/shared/sku';
import { SalesOrder, SalesOrderDetail } from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import { readDocumentDebt } from '../../partner-reports/index.ts';
import {
  fetchProductsByBusinessIds,
  queryDocumentAssetAfter,
  queryOpeningSaleOrderPointsSummary,
} from '../../reads/index.ts';
import { findRepurchasedProducts } from '../../reports/index.ts';
import type { SalesOrderPrintItem, SalesOrderPrintOptions } from '../formatters/index.ts';
import { findTicketCustomer, type TicketCustomer } from './customer.ts';
import { isPartnerDeleted, markVoidedPrint, resolveRequiredPrintBillDate } from './frame.ts';
import { readOpeningHeader, readOpeningLines } from './opening-version.ts';
import { goodsDescriber } from './print-items.ts';

const log = createLogger('SalesOrderPrintSnapshot');

export interface OpeningSale {
  readonly order: RowOf<SalesOrder>;
  /** The lines in the order of the bill. */
  readonly details: readonly RowOf<SalesOrderDetail>[];
}

/**
 * retailMode matters just for the print policy, and specAxisLabels just for the wording of the
 * lines. isVoided is used twice: it is copied into the options and also passed to the policy.
 */
export interface SalePrintSettings {
  readonly retailMode: boolean;
  readonly isVoided: boolean;
  readonly specAxisLabels?: SpecAxisLabels | undefined;
}

/** The sale as it was made at the counter. */
export function readOpeningSale(database: Database, { order, details }: OpeningSale): OpeningSale {
  // Lines are found by tenant and bill number together. The rows passed in go along to both
  // readers.
  const key = { tenantId: order.tenant_id, billNo: order.bill_no };
  return {
    order: readOpeningHeader(database, SalesOrder, order),
    details: readOpeningLines(database, SalesOrderDetail, key, details),
  };
}

/** The data of a sale's ticket, the customer's account right after the sale included. */
export function salesOrderDetailPrintPrepare(
  database: Database,
  sale: OpeningSale,
  settings: SalePrintSettings,
): SalesOrderPrintOptions {
  const { order } = sale;
  const { tenant_id: tenantId, bill_no: billNo } = order;
  const customer = findTicketCustomer(database, tenantId, order.customer_id);
  // An empty customer name becomes undefined through ||, while an empty remark or payment method
  // stays an empty string, because ?? replaces just null and undefined. The two spreads come last,
  // so a key they share with the fields above would win.
  const options: SalesOrderPrintOptions = {
    billNo,
    billDate: resolveRequiredPrintBillDate(order.bill_date, order.created_at),
    customerName: order.customer_name || undefined,
    customerPhone: customer.phone,
    partnerDeleted: isPartnerDeleted(database, 'sales_orders', tenantId, order.customer_id),
    isVoided: settings.isVoided,
    items: printItems(database, sale, customer, settings),
    paymentMethod: order.payment_method ?? undefined,
    remark: order.remark ?? undefined,
    ...saleTicketAmounts(order),
    ...customerAccount(database, order, customer, settings),
  };
  return markVoidedPrint(database, 'sales_orders', { tenantId, billNo }, options);
}

function printItems(
  database: Database,
  { order, details }: OpeningSale,
  { accountId }: TicketCustomer,
  { specAxisLabels }: SalePrintSettings,
): SalesOrderPrintItem[] {
  // The cutoff for the repurchase lookup is the time the order was created, not its bill date,
  // which is a separate field.
  const { tenant_id: tenantId, shop_id: shopId, created_at: cutoffTime } = order;
  const describe = goodsDescriber(database, tenantId, details, { specAxisLabels });
  // Lines without a product id drop out here, but repeats stay: 'p1', null, 'p1' gives two entries
  // of 'p1'. The list therefore can't be matched to the lines by index.
  const productBusinessIds = details.flatMap((line) => line.product_business_id || []);
  const barcodes = loadProductBarcodes(database, order, productBusinessIds);
  // Without an account there is no purchase history to ask for, so the empty set leaves each line
  // unmarked and saves the query.
  const repurchased = accountId
    ? findRepurchasedProducts(database, {
        tenantId,
        shopId,
        customerId: accountId,
        productBusinessIds,
        cutoffTime,
      })
    : new Set<string>();
  // Keeps one item per line in the order given. The description is spread first, so the figures of
  // the line itself win over fields of the same name. The amount is the stored final amount and
  // isn't recalculated from quantity and price.
  return details.map((line) => {
    const productBusinessId = line.product_business_id || undefined;
    return {
      ...describe(line),
      productBusinessId,
      quantity: line.quantity,
      unitPrice: line.unit_price,
      amount: line.final_amount,
      isRepurchase: productBusinessId !== undefined && repurchased.has(productBusinessId),
      barcode: barcodes.get(productBusinessId ?? ''),
    };
  });
}

/** Barcodes that can't be read are left out, because a customer waits for the ticket. */
function loadProductBarcodes(
  database: Database,
  { tenant_id: tenantId, bill_no: billNo }: RowOf<SalesOrder>,
  productBusinessIds: readonly string[],
): ReadonlyMap<string, string> {
  try {
    const products = fetchProductsByBusinessIds(database, tenantId, productBusinessIds);
    // Barcodes are trimmed, and blank ones get no entry: ' 690 ' is stored as '690', while '  '
    // leaves the line's barcode undefined.
    return new Map(
      products.flatMap(({ business_id, barcode }) =>
        barcode?.trim() ? [[business_id, barcode.trim()]] : [],
      ),
    );
  } catch (error) {
    log.warn('Failed to load product barcodes for sales order print; omitting line barcodes', {
      billNo,
      tenantId,
      error,
    });
    // The failure costs the barcodes of all lines at once, since they are fetched in one call; the
    // rest of the ticket is unaffected.
    return new Map();
  }
}

/** Debt, stored value and points as the sale left them. */
function customerAccount(
  database: Database,
  order: RowOf<SalesOrder>,
  { accountId }: TicketCustomer,
  { retailMode, isVoided }: SalePrintSettings,
): Partial<SalesOrderPrintOptions> {
  const { tenant_id: tenantId, shop_id: shopId, bill_no: billNo, payment_method: paymentMethod } = order;
  // Points are read before the policy is resolved, because the policy needs to know whether this
  // bill used or earned any.
  const points = queryOpeningSaleOrderPointsSummary(database, { tenantId, shopId, billNo });
  const hasPointsActivity = points.pointsUsed > 0 || points.pointsEarned > 0;
  const policy = resolveDocumentPrintPolicy({ retailMode, paymentMethod, hasPointsActivity, isVoided });
  // This part is returned for a sale without an account too. A missing or negative points discount
  // becomes 0: null gives 0, -5 gives 0 and 3 stays 3.
  const account = {
    showStoredValue: policy.showStoredValueSettlement,
    legacySignedDebt: policy.legacySignedDebtLabels,
    pointsUsed: points.pointsUsed,
    pointsEarned: points.pointsEarned,
    pointsDiscountAmount: Math.max(0, order.points_discount_amount ?? 0),
  };
  // Debt and balances stay absent here rather than zero, so a formatter can tell "no account" from
  // "nothing owed".
  if (!accountId) return account;

  const { arDelta } = retailSettlementAmounts(order.final_amount, order.paid_amount, paymentMethod);
  // The bill is identified by its number, and the change it made to the debt is passed along. The
  // fallback cutoff is the creation time, or the bill date if that is empty or 0.
  const debt = readDocumentDebt(
    database,
    { tenantId, shopId, customerId: accountId },
    {
      kind: 'sales_order',
      billNo,
      openingArDelta: arDelta,
      fallbackCutoff: new Date(order.created_at || order.bill_date),
    },
  );
  // Both balances are asked for by the same bill reference and differ just in the asset type. When
  // the policy forbids one, its query isn't run and the field is undefined.
  const assetAfter = (assetType: 'stored_value' | 'points', isAllowed: boolean) =>
    isAllowed
      ? queryDocumentAssetAfter(database, {
          tenantId,
          shopId,
          customerId: accountId,
          assetType,
          referenceType: 'sales',
          referenceNo: billNo,
        })
      : undefined;
  return {
    ...account,
    previousDebt: debt.previousDebt,
    totalDebt: debt.totalDebt,
    storedValueAfter: assetAfter('stored_value', policy.allowStoredValueBalance),
    pointsAfter: assetAfter('points', policy.allowPoints),
  };
}

/**
 * Subtotal and discount are copied from the order and not summed from the lines. The unpaid amount
 * is worked out first because the settlement fields depend on it.
 */
function saleTicketAmounts(order: RowOf<SalesOrder>) {
  const { final_amount: finalAmount, paid_amount: paidAmount } = order;
  const orderUnpaid = getOrderUnpaid({ finalAmount, paidAmount });
  return {
    subtotal: order.total_amount,
    discount: order.discount_amount,
    total: finalAmount,
    paidAmount,
    ...resolveSalesOrderPrintSettlement({ finalAmount, paidAmount, orderUnpaid }),
  };
}
