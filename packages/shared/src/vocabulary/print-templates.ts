/**
 * Lists the documents that can be printed and the paper they are printed on. Each constant list
 * feeds both a union type and a runtime guard, so the guard accepts a new entry at once, while the
 * tables keyed by that type don't compile until they cover it.
 */
export const PRINT_TEMPLATE_TYPES = [
  'sales_orders',
  'sales_exchanges',
  'purchase_orders',
  'purchase_returns',
  'payments',
  'receipts',
  'expenses',
  'inventory_checks',
  'inventory_transfers',
  'preorders',
] as const;
export type PrintTemplateType = (typeof PRINT_TEMPLATE_TYPES)[number];

export const TEMPLATE_TYPE_NAMES: Readonly<Record<PrintTemplateType, string>> = {
  sales_orders: '销售小票',
  sales_exchanges: '退换货单',
  purchase_orders: '进货单',
  purchase_returns: '采购退货单',
  payments: '付款单',
  receipts: '收款单',
  expenses: '费用单',
  inventory_checks: '盘点单',
  inventory_transfers: '调拨单',
  preorders: '预订单',
};

export const PAPER_SIZES = ['58mm', '80mm', '110mm'] as const;
export type PaperSize = (typeof PAPER_SIZES)[number];

export const DEFAULT_PAPER_SIZE: PaperSize = '58mm';

/** The characters on one line; a Chinese character takes two. */
export const PAPER_LINE_WIDTH: Readonly<Record<PaperSize, number>> = { '58mm': 32, '80mm': 48, '110mm': 64 };

/**
 * `some` with `===` takes a value of any type, whereas `includes` on the typed list would not
 * accept an `unknown`.
 */
export function isPrintTemplateType(value: unknown): value is PrintTemplateType {
  return PRINT_TEMPLATE_TYPES.some((type) => type === value);
}

export function isPaperSize(value: unknown): value is PaperSize {
  return PAPER_SIZES.some((size) => size === value);
}

/** Whether the paper is wide enough for the item table of a wholesale ticket. */
export function isWholesalePaperSize(paperSize: string | null | undefined): boolean {
  return paperSize === '80mm' || paperSize === '110mm';
}

export function getLineWidth(paperSize: string | null | undefined): number {
  // The guard has to run before the lookup: `80MM` would otherwise give undefined and `toString`
  // an inherited function. Both get the 32 characters of the default paper.
  return PAPER_LINE_WIDTH[isPaperSize(paperSize) ? paperSize : DEFAULT_PAPER_SIZE];
}
