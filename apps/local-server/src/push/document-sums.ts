import {
  type SalesExchangeAmounts,
  validateDiscount,
  validatePayment,
  validateSalesExchangeAmounts,
} from '@marwinto/shared/checks';
import { BusinessValidationError, SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import {
  allocatePurchaseReportAmounts,
  allocateSalesReportAmounts,
  ReportDataError,
  type ReportExchange,
  type ReportLine,
  type ReportOrder,
  type ReportSupplier,
} from '@marwinto/shared/reports';
import { isTerminalDocumentEventType } from '@marwinto/shared/tables';
import { isPaymentAllocationHeaderTable } from '@marwinto/shared/write-policy';
import { type PushContext, type PushedRow, textField } from './batch.ts';
import type { Verdict } from './verdict.ts';

type Header = ReportOrder & ReportExchange & ReportSupplier & SalesExchangeAmounts;

/**
 * Refuses a document whose lines come to something else than its amounts, which no report could share out. A sale of
 * less than nothing would pay money out.
 */
export function checkSums({ backend, tenantId }: PushContext, row: PushedRow, verdict: Verdict): void {
  const { table, operation, record } = row;
  if (operation !== 'create' || isTerminalDocumentEventType(record.eventType)) return;
  // Later versions can only settle the document, and keep its amounts.
  if (record.sequence !== 1 && record.eventType === 'modified' && isPaymentAllocationHeaderTable(table)) {
    return;
  }
  const match = { bill_no: textField(row, 'billNo'), is_latest: 1 };
  const linesOf = (lineTable: string) => backend.rows.selectLive<ReportLine>(lineTable, tenantId, match);
  try {
    shareOutAmounts(table, record as unknown as Header, linesOf);
    requireTradeAmounts(table, record as unknown as Header, linesOf);
  } catch (error) {
    const isUnsound = error instanceof BusinessValidationError;
    if (!isUnsound && !(error instanceof ReportDataError)) throw error;
    verdict.reject(row, {
      code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
      message: isUnsound ? `${error.message}，未保存` : '单据的合计与明细不一致，未保存',
      context: { detail: error.message },
    });
  }
}

const SOLD_LINES: Readonly<Record<string, readonly string[]>> = {
  sales_orders: ['sales_order_details'],
  sales_exchanges: ['sales_exchange_out_details', 'sales_exchange_return_details'],
};

/** Checks the amounts as every form of a sale or an exchange does. */
function requireTradeAmounts(
  table: string,
  header: Header,
  linesOf: (lineTable: string) => readonly ReportLine[],
): void {
  const lines = SOLD_LINES[table]?.flatMap(linesOf) ?? [];
  if (lines.some(({ quantity, amount }) => !(Number(quantity) > 0) || amount < 0)) {
    throw new BusinessValidationError('商品的数量必须大于 0，价格不能为负数');
  }
  if (table === 'sales_exchanges') validateSalesExchangeAmounts(header);
  if (table !== 'sales_orders') return;
  validateDiscount(header.discountAmount, header.totalAmount);
  validatePayment(Number(header.paidAmount), header.finalAmount);
}

/** Shares out the amounts as reports do, which fails where a document doesn't add up. */
function shareOutAmounts(
  table: string,
  header: Header,
  linesOf: (lineTable: string) => readonly ReportLine[],
): void {
  const noSales = { orders: [], orderDetails: [], exchanges: [], outDetails: [], returnDetails: [] };
  const noPurchases = { orders: [], orderDetails: [], returns: [], returnDetails: [] };
  switch (table) {
    case 'sales_orders': {
      const orderDetails = linesOf('sales_order_details');
      allocateSalesReportAmounts({ ...noSales, orders: [header], orderDetails });
      break;
    }
    case 'sales_exchanges': {
      const outDetails = linesOf('sales_exchange_out_details');
      const returnDetails = linesOf('sales_exchange_return_details');
      allocateSalesReportAmounts({ ...noSales, exchanges: [header], outDetails, returnDetails });
      break;
    }
    case 'purchase_orders': {
      const orderDetails = linesOf('purchase_order_details');
      allocatePurchaseReportAmounts({ ...noPurchases, orders: [header], orderDetails });
      break;
    }
    case 'purchase_returns': {
      const returnDetails = linesOf('purchase_return_details');
      allocatePurchaseReportAmounts({ ...noPurchases, returns: [header], returnDetails });
    }
  }
}
