import type { DocumentCenterType } from '@marwinto/shared/vocabulary';

const CATEGORIES: Readonly<Record<string, DocumentCenterType>> = {
  sales_order: 'sales',
  sales_orders: 'sales',
  sales_exchange: 'salesReturn',
  sales_exchanges: 'salesReturn',
  purchase_order: 'purchase',
  purchase_orders: 'purchase',
  purchase_return: 'purchaseReturn',
  receipt: 'receipt',
  payment: 'payment',
};

/** Where the document centre has a document, by its kind of event or its table. Other events have no document. */
export function documentCategoryOf(type: string): DocumentCenterType | undefined {
  return CATEGORIES[type];
}
