import type { DocumentEventType } from '../documents/versions.ts';
import type { VoidedMoney } from '../finance/voided-money.ts';
import type { PaymentMethod } from '../vocabulary/codes.ts';
import type { DocumentLineGoods, PurchaseItem } from './lines.ts';
import type { AdminProductRecord } from './products.ts';
import type { DocumentSettlementTarget } from './sales.ts';

export interface PurchaseOrderInput {
  readonly supplierId: string;
  readonly items: readonly PurchaseItem[];
  readonly discountAmount?: number;
  readonly paidAmount: number;
  readonly paymentMethod?: PaymentMethod;
  readonly clientRequestId: string;
  readonly remark?: string;
  /** "YYYY-MM-DD"; today when absent. */
  readonly businessCalendarDay?: string;
  /** The voided order that this one replaces. */
  readonly replacesBillNo?: string;
}

export interface PurchaseReturnInput {
  readonly supplierId: string;
  readonly items: readonly PurchaseItem[];
  readonly clientRequestId: string;
  readonly originalOrderId?: string;
  readonly reason?: string;
  readonly remark?: string;
}

/** Prices are null for a user who may not see what goods cost. */
export interface PurchaseLineSummary extends DocumentLineGoods {
  readonly quantity: number;
  readonly unitPrice: number | null;
  readonly amount: number | null;
}

interface PurchaseDocumentItem {
  readonly billNo: string;
  readonly supplierId: string;
  readonly supplierName: string;
  /** Epoch milliseconds. */
  readonly billDate: number;
  readonly totalQuantity: number;
  readonly eventType: DocumentEventType;
  readonly cancelled: boolean;
  readonly synced: boolean;
  readonly canVoid: boolean;
  readonly remark: string | null;
  readonly lines: readonly PurchaseLineSummary[];
}

export interface PurchaseOrderListItem extends PurchaseDocumentItem {
  readonly finalAmount: number | null;
  readonly paidAmount: number;
  /** The part of `paidAmount` that returned goods have paid. */
  readonly returnCredit: number;
  readonly unpaidAmount: number | null;
  /** Null for a user who may not see prices. */
  readonly voidedMoney: VoidedMoney | null;
  readonly settlementTarget?: DocumentSettlementTarget;
}

export interface PurchaseReturnListItem extends PurchaseDocumentItem {
  readonly totalAmount: number | null;
}

export type RestockReason =
  'recent_sales_out_of_stock' | 'recent_sales_low_stock' | 'recent_sales_supplier_pick' | 'supplier_catalog';

export interface RestockRecommendation {
  readonly product: AdminProductRecord;
  readonly recentSalesQuantity: number;
  readonly recommendationReason: RestockReason;
}
