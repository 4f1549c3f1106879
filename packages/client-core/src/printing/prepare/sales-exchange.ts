/*
 * Builds the print options of a sales exchange: the goods that came back, the goods that went out,
 * the difference and the customer's account after it. Header and lines come from the opening
 * version, while the cancelled state and the link to the original sale come from the current row.
 * The account part is worked out separately and spread over the options, and markVoidedPrint has
 * the last word, so that it can strip the debts again.
 */
import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { resolveDocumentPrintPolicy } from '@marwinto/shared/finance';
import { retailSettlementAmounts } from '@marwinto/shared/retail';
import {
  findOptionalById,
  listLatestDetailsByBillNo,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
} from '../../database/index.ts';
import { readDocumentDebt } from '../../partner-reports/index.ts';
import {
  isCancelledRow,
  queryDocumentAssetAfter,
  queryOpeningSalesExchangePointsSummary,
} from '../../reads/index.ts';
import type { SalesExchangePrintOptions } from '../formatters/index.ts';
import { findTicketCustomer } from './customer.ts';
import { isPartnerDeleted, markVoidedPrint, resolveRequiredPrintBillDate } from './frame.ts';
import { readOpeningHeader, readOpeningLines } from './opening-version.ts';
import { type GoodsTexts, goodsDescriber } from './print-items.ts';

interface ExchangePrintSettings extends GoodsTexts {
  readonly retailMode: boolean;
}

/** The exchange as it was made, with the customer's account right after it. */
export function prepareSalesExchangePrint(
  database: Database,
  current: RowOf<SalesExchange>,
  settings: ExchangePrintSettings,
): SalesExchangePrintOptions {
  const key = { tenantId: current.tenant_id, billNo: current.bill_no };
  const exchange = readOpeningHeader(database, SalesExchange, current);
  // The amount is signed from the shop's side: above zero the customer pays more, below zero money
  // goes back.
  const { externalAmount } = retailSettlementAmounts(
    exchange.net_amount,
    exchange.paid_amount,
    exchange.payment_method,
  );
  // The signed amount is split into two fields, at most one of which is above zero. An amount of
  // 30 gives a payment of 30 and a refund of 0; -30 gives a payment of 0 and a refund of 30.
  const options: SalesExchangePrintOptions = {
    billNo: exchange.bill_no,
    billDate: resolveRequiredPrintBillDate(exchange.bill_date, exchange.created_at),
    customerName: exchange.customer_name || undefined,
    partnerDeleted: isPartnerDeleted(database, 'sales_exchanges', key.tenantId, exchange.customer_id),
    originalBillNo: findSaleBillNo(database, current),
    returnItems: printLines(database, SalesExchangeReturnDetail, key, settings),
    outItems: printLines(database, SalesExchangeOutDetail, key, settings),
    returnTotal: exchange.return_total_amount,
    outTotal: exchange.out_total_amount,
    difference: exchange.net_amount,
    paymentMethod: exchange.payment_method ?? undefined,
    additionalPayment: Math.max(0, externalAmount),
    refundAmount: Math.max(0, -externalAmount),
    remark: exchange.remark ?? undefined,
    ...customerAccount(database, exchange, settings.retailMode, isCancelledRow(current)),
  };
  return markVoidedPrint(database, 'sales_exchanges', key, options);
}

function findSaleBillNo(database: Database, exchange: RowOf<SalesExchange>): string | undefined {
  const sales = database.collection(SalesOrder);
  const tenant = eq('tenant_id', exchange.tenant_id);
  // An exchange without a linked sale, or with one that isn't found, simply has no original
  // number.
  return findOptionalById(sales, exchange.original_order_id ?? '', tenant)?.billNo;
}

/**
 * Serves returned and outgoing goods alike; the model decides which table is read. Each call
 * creates its own describer, so the products are read once for each side.
 */
function printLines(
  database: Database,
  model: typeof SalesExchangeReturnDetail | typeof SalesExchangeOutDetail,
  key: { readonly tenantId: string; readonly billNo: string },
  texts: GoodsTexts,
) {
  // These lines are the fallback for an exchange whose history has no created lines.
  const current = listLatestDetailsByBillNo<SalesExchangeReturnDetail | SalesExchangeOutDetail>(
    database,
    model,
    key,
  );
  const lines = readOpeningLines<SalesExchangeReturnDetail | SalesExchangeOutDetail>(
    database,
    model,
    key,
    current,
  );
  const describe = goodsDescriber(database, key.tenantId, lines, texts);
  return lines.map((line) => ({
    ...describe(line),
    quantity: line.quantity,
    unitPrice: line.unit_price,
    amount: line.amount,
  }));
}

/**
 * Receives the opening row but the present voided state, because the amounts must be those of the
 * opening while the policy depends on whether the exchange still stands.
 */
function customerAccount(
  database: Database,
  exchange: RowOf<SalesExchange>,
  retailMode: boolean,
  isVoided: boolean,
): Partial<SalesExchangePrintOptions> {
  const { tenant_id: tenantId, shop_id: shopId, bill_no: billNo, payment_method: paymentMethod } = exchange;
  const points = queryOpeningSalesExchangePointsSummary(database, { tenantId, shopId, billNo });
  // One points figure above zero is enough to count as activity. This is worked out before the
  // policy, which takes it as an input.
  const hasPointsActivity = Object.values(points).some((moved) => moved > 0);
  const policy = resolveDocumentPrintPolicy({ retailMode, paymentMethod, hasPointsActivity, isVoided });
  // This part doesn't need an account, so it is returned for the walk-in customer as well.
  const account = {
    showStoredValue: policy.showStoredValueSettlement,
    legacySignedDebt: policy.legacySignedDebtLabels,
    ...points,
  };
  const { accountId } = findTicketCustomer(database, tenantId, exchange.customer_id);
  // Without an account, neither debts nor balances are queried, and their fields stay absent.
  if (!accountId) return account;

  // The opening amounts are passed in, so the debt matches the figures printed above it. The
  // creation time is preferred as the fallback cutoff, and the bill date is used if there is none.
  const debt = readDocumentDebt(
    database,
    { tenantId, shopId, customerId: accountId },
    {
      kind: 'sales_exchange',
      billNo,
      paymentMethod,
      netAmount: exchange.net_amount,
      paidAmount: exchange.paid_amount,
      fallbackCutoff: new Date(exchange.created_at || exchange.bill_date),
    },
  );
  const document = { tenantId, shopId, customerId: accountId, referenceNo: billNo };
  // The two balances are looked up under different reference types: stored value under the
  // outgoing side and points under the incoming one. Swapping them would search for the wrong
  // movements. A balance that the policy doesn't allow stays undefined, and its query isn't run.
  return {
    ...account,
    ...debt,
    storedValueAfter: policy.allowStoredValueBalance
      ? queryDocumentAssetAfter(database, {
          ...document,
          assetType: 'stored_value',
          referenceType: 'sales_exchange_out',
        })
      : undefined,
    pointsAfter: policy.allowPoints
      ? queryDocumentAssetAfter(database, {
          ...document,
          assetType: 'points',
          referenceType: 'sales_exchange_in',
        })
      : undefined,
  };
}
