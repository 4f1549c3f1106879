export const PRODUCT_STATUS = {
  ACTIVE: 'active',
  INACTIVE: 'inactive',
  DISCONTINUED: 'discontinued',
} as const;
export type ProductStatus = (typeof PRODUCT_STATUS)[keyof typeof PRODUCT_STATUS];

export const ORDER_STATUS = {
  DRAFT: 'draft',
  CONFIRMED: 'confirmed',
  COMPLETED: 'completed',
  CANCELLED: 'cancelled',
} as const;

export const USER_STATUS = {
  ACTIVE: 'active',
  PENDING_PASSWORD: 'pending_password',
  DISABLED: 'disabled',
} as const;

export const STOCK_MOVEMENT_TYPES = {
  PURCHASE: 'purchase',
  SALE_RETURN: 'sale_return',
  TRANSFER_IN: 'transfer_in',
  CHECK_GAIN: 'check_gain',
  INIT: 'init',
  SALE: 'sale',
  PURCHASE_RETURN: 'purchase_return',
  TRANSFER_OUT: 'transfer_out',
  CHECK_LOSS: 'check_loss',
} as const;
export type StockMovementType = (typeof STOCK_MOVEMENT_TYPES)[keyof typeof STOCK_MOVEMENT_TYPES];

export const STOCK_MOVEMENT_LABELS: Readonly<Record<StockMovementType, string>> = {
  purchase: '进货入库',
  sale_return: '销售退货',
  transfer_in: '调拨入库',
  check_gain: '盘点盈余',
  init: '建档期初',
  sale: '销售出库',
  purchase_return: '采购退货',
  transfer_out: '调拨出库',
  check_loss: '盘点损耗',
};

/** The types whose movements add stock. Lists of texts, so that a stored type can be looked up unchecked. */
export const INBOUND_TYPES: readonly string[] = [
  STOCK_MOVEMENT_TYPES.PURCHASE,
  STOCK_MOVEMENT_TYPES.SALE_RETURN,
  STOCK_MOVEMENT_TYPES.TRANSFER_IN,
  STOCK_MOVEMENT_TYPES.CHECK_GAIN,
  STOCK_MOVEMENT_TYPES.INIT,
];

/** The types whose movements remove stock. */
export const OUTBOUND_TYPES: readonly string[] = [
  STOCK_MOVEMENT_TYPES.SALE,
  STOCK_MOVEMENT_TYPES.PURCHASE_RETURN,
  STOCK_MOVEMENT_TYPES.TRANSFER_OUT,
  STOCK_MOVEMENT_TYPES.CHECK_LOSS,
];

/**
 * The payment methods of receipts, payments and expenses. Documents can also be paid with stored value, `balance`. A till
 * that doesn't know a new method yet can't take back goods that were paid by it, so all tills are updated first.
 */
export const PAYMENT_METHODS = {
  CASH: 'cash',
  WECHAT: 'wechat',
  ALIPAY: 'alipay',
  OTHER: 'other',
} as const;
export type PaymentMethod = (typeof PAYMENT_METHODS)[keyof typeof PAYMENT_METHODS];

interface PaymentMethodRules {
  readonly label: string;
  /** The method's place among those that retail shops accept; null where they don't. */
  readonly retailPlace: number | null;
}

/** Every payment method may be used for receipts, payments, expenses and the bills of wholesalers. */
export const PAYMENT_METHOD_RULES = {
  cash: { label: '现金', retailPlace: 3 },
  wechat: { label: '微信', retailPlace: 1 },
  alipay: { label: '支付宝', retailPlace: 2 },
  other: { label: '其他', retailPlace: null },
} as const satisfies Readonly<Record<PaymentMethod, PaymentMethodRules>>;

export const PAYMENT_METHOD_LABELS: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(PAYMENT_METHOD_RULES).map(([method, { label }]) => [method, label]),
);

/**
 * The document or operation that a ledger row comes from. Rows also carry types outside this table (a sale's
 * stock movements say `sale`, a transfer's `inventory_transfer`), so whoever reads one accepts any text.
 */
export const REFERENCE_TYPES = {
  PURCHASE: 'purchase',
  PURCHASE_RETURN: 'purchase_return',
  PURCHASE_CANCELLATION: 'purchase_cancellation',
  PURCHASE_RETURN_CANCELLATION: 'purchase_return_cancellation',
  MANUAL_PAYMENT: 'manual_payment',
  MANUAL_PAYMENT_CANCELLATION: 'manual_payment_cancellation',
  SALES: 'sales',
  /** An older kind of refund: still read, never written. */
  SALES_RETURN: 'sales_return',
  SALES_EXCHANGE_IN: 'sales_exchange_in',
  SALES_EXCHANGE_OUT: 'sales_exchange_out',
  SALES_CANCELLATION: 'sales_cancellation',
  SALES_EXCHANGE_IN_CANCEL: 'sales_exchange_in_cancel',
  SALES_EXCHANGE_OUT_CANCEL: 'sales_exchange_out_cancel',
  MANUAL_RECEIPT: 'manual_receipt',
  /** A user cancelled the receipt. */
  MANUAL_RECEIPT_CANCELLATION: 'manual_receipt_cancellation',
  /** The void of its sale cancelled the receipt. */
  AUTO_RECEIPT_CANCELLATION: 'auto_receipt_cancellation',
  DEPOSIT: 'deposit',
  DEPOSIT_CANCELLATION: 'deposit_cancellation',
  WITHDRAW: 'withdraw',
  BALANCE_ADJUST: 'balance_adjust',
  POINTS_MANUAL_ADJUST: 'points_manual_adjust',
  ADJUSTMENT: 'adjustment',
  CHECK: 'inventory_check',
  CHECK_CANCELLATION: 'inventory_check_cancellation',
  TRANSFER: 'transfer',
  TRANSFER_CANCELLATION: 'transfer_cancellation',
} as const;
export type ReferenceType = (typeof REFERENCE_TYPES)[keyof typeof REFERENCE_TYPES];

export const BUSINESS_CONFIG = {
  /** Retail price of a product created with a cost price only, as a multiple of it. */
  DEFAULT_RETAIL_PRICE_MARKUP: 1.5,
} as const;

export const PRODUCT_SHOP_ACTIVITY_LOOKBACK_DAYS = 90;

/** An activity hint names the first of these windows that holds the age of the activity. */
export const PRODUCT_SHOP_ACTIVITY_HINT_DAYS = [7, 30, 90] as const;

export const PARTNER_TYPES = ['customer', 'supplier'] as const;
export type PartnerType = (typeof PARTNER_TYPES)[number];
