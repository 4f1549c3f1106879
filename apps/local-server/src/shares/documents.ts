import { formatBusinessCalendarDay } from '@marwinto/shared/calendar';
import { topUpReceiptLabel } from '@marwinto/shared/retail';
import type { CustomerStatementSnapshot } from '@marwinto/shared/server-api';
import type { SyncRecord } from '@marwinto/shared/sync';
import { getDetailTablesForHeader } from '@marwinto/shared/tables';
import type { RowStore } from '../store/index.ts';

export type StatementDocument = CustomerStatementSnapshot['documents'][number];
export type StatementEvent = StatementDocument['eventType'];

const LABELS: Readonly<Record<StatementEvent, string>> = {
  sales_order: '销售单',
  sales_exchange: '退换货单',
  receipt: '收款单',
  balance_adjustment: '余额调整',
};

const TABLES = { sales_order: 'sales_orders', sales_exchange: 'sales_exchanges' } as const;
const MOST_LINES = 200;

export function labelOf(eventType: StatementEvent): string {
  return LABELS[eventType];
}

/** A sale or an exchange as the customer may see it. */
export function describeTrade(
  rows: RowStore,
  eventType: keyof typeof TABLES,
  header: SyncRecord,
): StatementDocument {
  const table = TABLES[eventType];
  const billNo = String(header.billNo);
  const lines = getDetailTablesForHeader(table).flatMap(({ detailTable }) =>
    rows
      .selectLive(detailTable, String(header.tenantId), { bill_no: billNo, is_latest: 1 })
      .map((line) => describeLine(line, sideOf(detailTable))),
  );
  const amount = Number(eventType === 'sales_order' ? header.finalAmount : header.netAmount);
  const paid = Number(header.paidAmount);
  const isStoredValue = header.paymentMethod === 'balance';
  return {
    id: String(header.id),
    eventType,
    eventNo: billNo,
    eventDate: formatBusinessCalendarDay(new Date(Number(header.billDate))),
    title: LABELS[eventType],
    description: '',
    accountImpact: {
      label: amount < 0 ? '应退' : '应收',
      amount: Math.abs(amount),
      direction: amount < 0 ? 'decrease' : 'increase',
    },
    ...(paid !== 0 && !isStoredValue && { moneyImpact: moneyOf(paid) }),
    arDelta: isStoredValue ? 0 : amount - paid,
    ...(isStoredValue && { storedValueDelta: -amount }),
    remark: header.remark ? String(header.remark) : null,
    lines: lines.slice(0, MOST_LINES),
  };
}

export function describeReceipt(receipt: SyncRecord): StatementDocument {
  const amount = Number(receipt.amount);
  const topUpLabel = topUpReceiptLabel(receipt.receiptKind as string | null, amount);
  return {
    id: String(receipt.id),
    eventType: 'receipt',
    eventNo: String(receipt.billNo),
    eventDate: formatBusinessCalendarDay(new Date(Number(receipt.receiptDate))),
    title: topUpLabel ?? LABELS.receipt,
    description: '',
    moneyImpact: moneyOf(amount),
    arDelta: topUpLabel ? 0 : -amount,
    ...(topUpLabel && { storedValueDelta: amount, receiptKind: String(receipt.receiptKind) }),
    remark: receipt.remark ? String(receipt.remark) : null,
  };
}

function moneyOf(amount: number) {
  const isRefund = amount < 0;
  return {
    label: isRefund ? '实退' : '实收',
    amount: Math.abs(amount),
    direction: isRefund ? 'out' : 'in',
  } as const;
}

function sideOf(detailTable: string): 'return' | 'out' | undefined {
  if (detailTable === 'sales_exchange_return_details') return 'return';
  return detailTable === 'sales_exchange_out_details' ? 'out' : undefined;
}

function describeLine(line: SyncRecord, side: 'return' | 'out' | undefined) {
  return {
    productCode: String(line.productCode),
    colorName: String(line.colorName ?? ''),
    sizeName: String(line.sizeName ?? ''),
    quantity: Number(line.quantity),
    unitPrice: Number(line.unitPrice),
    amount: Number(line.amount),
    isPackPrice: line.isPackPrice === true,
    packRatio: typeof line.packRatio === 'number' ? line.packRatio : null,
    packUnitName: line.packUnitName ? String(line.packUnitName) : null,
    ...(side && { side }),
  };
}
