/*
 * Turns stored codes into the words shown to users. Expense types, payment methods and reference
 * types each bring their own table to `resolveDisplayLabel`, which trims the code, looks it up and
 * settles what unknown text becomes. Stock movements first try a small table by reference type and
 * take the same path only when that has no entry.
 */
import { hasChineseCharacter } from '../text/chinese.ts';
import { PAYMENT_METHOD_LABELS, type ReferenceType, STOCK_MOVEMENT_LABELS } from './codes.ts';

type Labels = Readonly<Record<string, string>>;

export const EXPENSE_TYPE_LABELS: Labels = {
  rent: '租金',
  utilities: '水电费',
  salary: '工资',
  marketing: '营销推广',
  office: '办公用品',
  maintenance: '维修维护',
  transportation: '交通运输',
  logistics: '物流费',
  other: '其他',
};

/** The expense types in the order in which they are offered. */
export const EXPENSE_TYPE_PICKER_VALUES: readonly string[] = Object.keys(EXPENSE_TYPE_LABELS);

/**
 * `balance` is no member of `PAYMENT_METHODS`, so its label is added to this copy and the shared
 * table stays as it is.
 */
export const PAYMENT_METHOD_DISPLAY_LABELS: Labels = { ...PAYMENT_METHOD_LABELS, balance: '余额' };

/** The words of money flows: a sale reads as its receipt, a purchase as its payment. */
export const REFERENCE_TYPE_LABELS: Labels = {
  sales: '销售收款',
  manual_receipt: '收尾款',
  manual_receipt_cancellation: '收尾款作废',
  auto_receipt_cancellation: '收尾款作废',
  sales_return: '销售退款',
  sales_exchange_in: '退换货(退回)',
  sales_exchange_out: '退换货(换出)',
  sales_exchange_out_cancel: '退换货(换出)作废',
  sales_exchange_in_cancel: '退换货(退回)作废',
  sales_cancellation: '销售单作废',
  purchase: '采购付款',
  purchase_cancellation: '采购付款作废',
  purchase_return: '采购退货',
  purchase_return_cancellation: '采购退货作废',
  manual_payment: '付款',
  manual_payment_cancellation: '付款作废',
  deposit: '储值/预付',
  deposit_cancellation: '储值/预付作废',
  withdraw: '提现',
  balance_adjust: '余额调整',
  points_manual_adjust: '积分调整',
  adjustment: '账务调整',
  inventory_check: '盘点',
  inventory_check_cancellation: '盘点作废',
  transfer: '调拨',
  transfer_cancellation: '调拨作废',
  expense: '日常支出',
  other: '其他',
} satisfies Record<ReferenceType | 'expense' | 'other', string>;

// Cancelling an exchange moves stock by `sale` and `sale_return`, which would read as a trade of its own.
const STOCK_MOVEMENT_REFERENCE_TYPE_LABELS: Labels = {
  sales_exchange_in_cancel: '退换货作废',
  sales_exchange_out_cancel: '退换货作废',
};

export function resolveDisplayLabel(
  value: string | null | undefined,
  labels: Labels,
  fallback: string,
): string {
  const text = value?.trim();
  // Null, undefined and text of nothing but blanks all end here; `trim` also removes the
  // full-width space U+3000.
  if (!text) return fallback;
  // Text that is no code but holds a Chinese character can be read as it stands, so `T恤` is kept
  // while `rent2` gives the fallback. Codes match by exact case: `WECHAT` finds no label.
  return ownLabel(labels, text) ?? (hasChineseCharacter(text) ? text : fallback);
}

export function formatExpenseTypeLabel(value: string | null | undefined): string {
  return resolveDisplayLabel(value, EXPENSE_TYPE_LABELS, '其他');
}

export function formatPaymentMethodLabel(value: string | null | undefined): string {
  return resolveDisplayLabel(value, PAYMENT_METHOD_DISPLAY_LABELS, '其他');
}

export function formatReferenceTypeLabel(value: string | null | undefined): string {
  return resolveDisplayLabel(value, REFERENCE_TYPE_LABELS, '其他');
}

export function formatStockMovementLabel(
  type: string | null | undefined,
  referenceType?: string | null,
): string {
  const exchangeLabel = referenceType && ownLabel(STOCK_MOVEMENT_REFERENCE_TYPE_LABELS, referenceType);
  // `||` and not `??`, because an empty `referenceType` makes `exchangeLabel` an empty string,
  // which must also give way to the movement type.
  return exchangeLabel || resolveDisplayLabel(type, STOCK_MOVEMENT_LABELS, '库存变动');
}

function ownLabel(labels: Labels, code: string): string | undefined {
  // A plain lookup of `constructor` or `toString` would return a function inherited from the
  // object prototype instead of a label.
  return Object.hasOwn(labels, code) ? labels[code] : undefined;
}
