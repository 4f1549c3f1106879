import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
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
import { completeRecord } from '../store/index.ts';
import { type PushContext, type PushedRow, textField } from './batch.ts';
import type { Verdict } from './verdict.ts';

type Header = ReportOrder & ReportExchange & ReportSupplier;

/** Nobody could tell what a document came to whose lines come to something else. */
export function checkSums({ backend, tenantId }: PushContext, row: PushedRow, verdict: Verdict): void {
  const { table, operation, record } = row;
  if (operation !== 'create' || isTerminalDocumentEventType(record.eventType)) return;
  // What is settled keeps its amounts.
  if (record.sequence !== 1 && record.eventType === 'modified' && isPaymentAllocationHeaderTable(table)) {
    return;
  }
  const match = { bill_no: textField(row, 'billNo'), is_latest: 1 };
  const linesOf = (lineTable: string) => backend.rows.selectLive<ReportLine>(lineTable, tenantId, match);
  try {
    shareOutAmounts(table, completeRecord(table, { ...record, tenantId }) as unknown as Header, linesOf);
  } catch (error) {
    if (!(error instanceof ReportDataError)) throw error;
    verdict.reject(row, {
      code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
      message: '单据的合计与明细不一致，未保存',
      context: { detail: error.message },
    });
  }
}

/** As reports do it, which fails where a document doesn't add up. */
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
