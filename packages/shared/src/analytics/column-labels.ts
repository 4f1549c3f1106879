/*
 * Gives query columns their Chinese labels and tells from a key whether its column holds figures.
 * The label table is inverted once on load into a map by normalised name, and lookups normalise
 * their input in the same way, so the two sides meet. Columns of colours and sizes can then take a
 * further step that swaps the general label for the shop's own axis name. That step also
 * recognises the Chinese labels, so it can run on labels that are already resolved.
 */
import { resolveSpecAxisLabels, type SpecAxisLabelsInput } from '../sku/spec-axis-labels.ts';
import { hasChineseCharacter } from '../text/chinese.ts';

/**
 * Written by label for easy reading, but looked up by key. Keep each key under one label: after
 * the inversion a repeated name would keep just the later label. Whole names are matched, so 'qty'
 * gives 销量 and 'quantity' gives 数量.
 */
const KEYS_BY_LABEL: Readonly<Record<string, readonly string[]>> = {
  款号: ['product_code', 'spu_code', 'style_no', 'item_no'],
  商品: ['product', 'product_name', 'spu_name'],
  货号: ['sku', 'sku_code'],
  条码: ['barcode'],
  分类: ['category', 'category_name'],
  颜色: ['color', 'colour', 'color_name'],
  尺码: ['size', 'size_name'],
  单位: ['unit', 'unit_name', 'base_unit_name'],
  客户: ['customer', 'customer_name'],
  供应商: ['supplier', 'supplier_name'],
  往来单位: ['partner', 'partner_name'],
  电话: ['phone', 'mobile', 'customer_phone', 'supplier_phone'],
  门店: ['shop', 'shop_name', 'store', 'store_name'],
  经手人: ['operator', 'operator_name', 'staff', 'staff_name'],
  单号: ['bill_no', 'order_no'],
  单据日期: ['bill_date', 'order_date'],
  日期: ['date', 'day', 'business_date'],
  周: ['week'],
  月份: ['month'],
  年份: ['year'],
  时间: ['time', 'created_at'],
  状态: ['status'],
  备注: ['remark', 'notes'],
  排名: ['rank', 'ranking'],
  名称: ['name', 'title', 'label'],
  支付方式: ['payment_method', 'pay_method'],
  费用类别: ['expense_category', 'expense_type'],
  数量: ['quantity', 'total_quantity'],
  销量: ['qty', 'sales_qty', 'sales_quantity', 'sold_qty', 'sold_quantity', 'net_quantity'],
  采购数量: ['purchase_qty', 'purchase_quantity'],
  退货数量: ['return_qty', 'return_quantity'],
  单价: ['price', 'unit_price'],
  平均单价: ['avg_price', 'average_price'],
  进价: ['cost', 'cost_price', 'unit_cost'],
  零售价: ['retail_price', 'sale_price'],
  金额: ['amount', 'total_amount'],
  销售额: ['sales', 'sales_amount', 'revenue', 'net_revenue', 'net_sales', 'total_sales'],
  采购额: ['purchase_amount', 'total_purchase'],
  退货额: ['return_amount', 'refund_amount'],
  优惠金额: ['discount', 'discount_amount'],
  应收金额: ['final_amount', 'receivable', 'receivable_amount'],
  实收金额: ['paid_amount', 'received_amount'],
  应付金额: ['payable', 'payable_amount'],
  欠款: ['debt', 'debt_amount', 'arrears', 'owed_amount'],
  余额: ['balance'],
  费用: ['expense', 'expense_amount'],
  成本: ['total_cost', 'cost_amount', 'cost_of_goods'],
  毛利: ['profit', 'gross_profit'],
  毛利率: ['profit_rate', 'gross_margin', 'margin'],
  占比: ['percent', 'percentage', 'ratio', 'share'],
  增长率: ['growth', 'growth_rate'],
  单数: ['order_count', 'orders', 'bill_count'],
  客户数: ['customer_count', 'customers'],
  款数: ['product_count', 'style_count'],
  客单价: ['avg_order_amount', 'average_order_value'],
  库存: ['stock', 'stock_qty', 'stock_quantity', 'inventory', 'current_stock'],
  库存金额: ['stock_amount', 'stock_value', 'inventory_value'],
  库存天数: ['stock_days', 'days_of_stock'],
  最近销售: ['last_sale_date', 'last_sold_at'],
  最近采购: ['last_purchase_date'],
  未动销天数: ['idle_days', 'days_since_last_sale'],
};

/**
 * The Chinese words are listed so that a column with an unknown key is still recognised by its
 * label.
 */
const AXIS_NAMES = {
  color: ['color', 'colour', 'color_name', 'color_id', 'axis1', '颜色'],
  size: ['size', 'size_name', 'size_id', 'axis2', '尺码'],
};

/** The last words of the keys whose columns hold figures. */
const FIGURE_WORDS: ReadonlySet<string> = new Set(
  (
    'amount balance cost count customers days debt discount expense growth inventory margin orders payable ' +
    'percent percentage price profit qty quantity rank rate ratio receivable revenue sales share stock total value'
  ).split(' '),
);

/** `productCode`, `product_code` and `Product code` are one name. */
function normalizeLabelLookupKey(name: string): string {
  // Both the table's keys and the names looked up pass through here; changing one side alone would
  // break every match that relies on it.
  return name.replace(/[\s_-]+/g, '').toLowerCase();
}

/** The labels of columns and figures on a card, by the normalised names that queries give them. */
export const ANALYTICS_COLUMN_LABELS: ReadonlyMap<string, string> = new Map(
  Object.entries(KEYS_BY_LABEL).flatMap(([label, keys]) =>
    keys.map((key) => [normalizeLabelLookupKey(key), label] as const),
  ),
);

const COLOR_AXIS_LOOKUP_KEYS: ReadonlySet<string> = new Set(AXIS_NAMES.color.map(normalizeLabelLookupKey));
const SIZE_AXIS_LOOKUP_KEYS: ReadonlySet<string> = new Set(AXIS_NAMES.size.map(normalizeLabelLookupKey));

/**
 * The last word made of letters decides. 'salesQty' becomes 'sales_qty' and ends in 'qty', so it
 * is numeric; 'order_no' ends in 'no', so it is not. A trailing number is skipped: 'qty_7' still
 * gives 'qty'. The split at capitals must come before lower-casing, which erases them. A key
 * without Latin letters yields an empty word and false.
 */
export function looksNumericColumnKey(key: string): boolean {
  const words = key
    .replace(/(?<=[a-z0-9])(?=[A-Z])/g, '_')
    .toLowerCase()
    .split(/[^a-z]+/);
  return FIGURE_WORDS.has(words.findLast((word) => word !== '') ?? '');
}

/** A Chinese label stands; another one, and then the key, is looked up. */
export function resolveAnalyticsDisplayLabel(key: string, label?: string | null): string {
  // Null, undefined and blank labels all become an empty string, which the `||` chain below passes
  // over.
  const given = label?.trim() ?? '';
  // With key 'sku_code', a label '编号' is returned here as given, whereas 'Bar code' goes on to the
  // lookup and becomes 条码 before the key is tried.
  if (hasChineseCharacter(given)) return given;
  return (
    (given && ANALYTICS_COLUMN_LABELS.get(normalizeLabelLookupKey(given))) ||
    ANALYTICS_COLUMN_LABELS.get(normalizeLabelLookupKey(key)) ||
    given ||
    key
  );
}

/** Columns of colours and sizes bear the names that the shop gave its two axes. */
export function remapAnalyticsAxisDisplayLabel(
  key: string,
  label: string,
  labels?: SpecAxisLabelsInput,
): string {
  const { color, size } = resolveSpecAxisLabels(labels);
  // Either name is enough: key 'c1' with label '颜色' counts as a colour column.
  const names = [key, label].map(normalizeLabelLookupKey);
  // Colour is tested first, so it wins if key and label point to different axes.
  if (names.some((name) => COLOR_AXIS_LOOKUP_KEYS.has(name))) return color;
  if (names.some((name) => SIZE_AXIS_LOOKUP_KEYS.has(name))) return size;
  return label;
}
