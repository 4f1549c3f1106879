import type { AnyRow } from '@marwinto/object-store';
import { camelToSnake } from '@marwinto/shared/text';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';

const TEXT_FIELDS = [
  ...(['status', 'tenantId', 'customerId', 'supplierId', 'customerName', 'supplierName'] as const),
  ...(['paymentMethod', 'receiptKind', 'referenceType', 'referenceNo', 'payee', 'expenseType'] as const),
  ...(['remark', 'sourceShopId', 'targetShopId', 'sourceShopName', 'targetShopName'] as const),
] as const;
const NUMBER_FIELDS = [
  ...(['cancelledAt', 'finalAmount', 'netAmount', 'paidAmount', 'totalQuantity', 'totalAmount'] as const),
  ...(['returnTotalAmount', 'outTotalAmount', 'diffQuantity', 'amount'] as const),
] as const;

type Fields<Names extends readonly string[], Value> = {
  readonly [Name in Names[number]]?: Value | undefined;
};

/** The header data of a document. Each kind fills the fields that it has. */
export interface DocumentCardData
  extends Fields<typeof TEXT_FIELDS, string>,
    Fields<typeof NUMBER_FIELDS, number> {
  readonly id: string;
  readonly billNo: string;
  /** The business date. */
  readonly date: Date;
  readonly createdAt: Date;
}

export const BUSINESS_DATE_COLUMNS: Readonly<Record<DocumentCenterType, string>> = {
  sales: 'bill_date',
  purchase: 'bill_date',
  salesReturn: 'bill_date',
  purchaseReturn: 'bill_date',
  inventoryCheck: 'check_date',
  inventoryTransfer: 'bill_date',
  receipt: 'receipt_date',
  payment: 'payment_date',
  expense: 'expense_date',
};

export function toDocumentCardData(
  documentType: DocumentCenterType,
  row: Readonly<AnyRow>,
): DocumentCardData {
  const pick = (names: readonly string[], type: 'string' | 'number') =>
    names.flatMap((name) => {
      const value = row[camelToSnake(name)];
      return typeof value === type ? [[name, value]] : [];
    });
  return {
    ...Object.fromEntries([...pick(TEXT_FIELDS, 'string'), ...pick(NUMBER_FIELDS, 'number')]),
    id: row.id,
    billNo: String(row.bill_no ?? ''),
    date: new Date(Number(row[BUSINESS_DATE_COLUMNS[documentType]])),
    createdAt: new Date(Number(row.created_at)),
  };
}
