import type { CatalogView, TimelineDocumentRow } from '@marwinto/shared/bridge';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { account } from '../account.ts';

const VOIDS: Readonly<Record<DocumentCenterType, (billNo: string) => Promise<object>>> = {
  sales: (billNo) => account.voidSale(billNo),
  purchase: (billNo) => account.voidPurchaseOrder(billNo),
  salesReturn: (billNo) => account.voidSalesExchange(billNo),
  purchaseReturn: (billNo) => account.voidPurchaseReturn(billNo),
  inventoryCheck: (billNo) => account.voidInventoryCheck(billNo),
  inventoryTransfer: (billNo) => account.voidInventoryTransfer(billNo),
  receipt: (billNo) => account.voidReceiptDoc(billNo),
  payment: (billNo) => account.voidPaymentDoc(billNo),
  expense: (billNo) => account.voidExpenseDoc(billNo),
};

/** Only some answers say what the void has meant for other documents. */
export function voidDocument({
  documentType,
  billNo,
}: Pick<TimelineDocumentRow, 'documentType' | 'billNo'>): Promise<Partial<Pick<CatalogView, 'original'>>> {
  return VOIDS[documentType](billNo);
}
