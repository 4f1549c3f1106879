/*
 * Checks the texts and numbers of a sync record against limits kept per table, and reports each
 * misfit through a callback with the field's name and a Chinese message. The two literal tables of
 * limits are turned once, on load, into maps from table to a list of fields, and both validators
 * look their table up there. They go on after a misfit, so one record may yield several. Numbers
 * take a longer way: the value is sought under its wire name and then its aliases, converted, and
 * only then tested for being finite, in bounds and within its scale.
 */
import { fitsDecimalBounds, formatDecimalBoundsMessage } from '../money/decimal-bounds.ts';
import type { SyncTable } from '../tables/manifest-entries.ts';
import type { SyncRecord } from './payload.ts';

/** The widths and types of the server's columns. The fields of a record are checked in the order in which they stand. */

type TextLimits = Readonly<Record<string, number>>;

/**
 * Precision counts the digits in all and scale those after the point, as in SQL's DECIMAL, so 15
 * and 2 leave 13 digits before the point.
 */
interface DecimalType {
  readonly precision: number;
  readonly scale: number;
}
type DecimalTypes = Readonly<Record<string, DecimalType>>;

/**
 * A spread keeps the order of these keys, which is also the order of the reports.
 * purchase_order_details spreads this set and not LINE_TEXTS, because its barcode stands before
 * packUnitName.
 */
const COMMON_LINE_TEXTS = {
  billNo: 50,
  eventType: 20,
  productCode: 500,
  sku: 500,
  colorName: 500,
  sizeName: 500,
} as const;
/**
 * Shared by five line tables, so a width changed here changes the check of them all.
 */
const LINE_TEXTS = { ...COMMON_LINE_TEXTS, packUnitName: 50 } as const;
const PARTNER_FLOW_TEXTS = { partnerType: 20, flowType: 20, referenceType: 50, referenceNo: 500 } as const;
const SUPPLIER_LINK_TEXTS = { eventType: 20, supplierProductCode: 500, packUnitName: 50 } as const;

/**
 * The type check admits only names of sync tables, but takes any text as a field name: a misspelt
 * field still compiles and then matches nothing in a record. A table that isn't listed has no
 * length check here.
 */
export const SYNC_FIELD_MAX_LENGTHS = {
  tenants: { name: 500, status: 20 },
  shops: { code: 500, name: 500, phone: 20, mobile: 20, status: 20 },
  users: {
    username: 500,
    password: 255,
    name: 500,
    email: 500,
    phone: 20,
    inviterPhone: 20,
    status: 20,
    lastLoginIp: 50,
    passwordHash: 255,
  },
  roles: { code: 50, name: 500 },
  warehouse_locations: { name: 500, type: 20, status: 20 },
  brands: { name: 500, pinyin: 500 },
  product_categories: { name: 500 },
  colors: { name: 500, hexCode: 7 },
  sizes: { name: 500 },
  product_unit_conversions: { packUnitName: 50 },
  member_levels: { name: 500 },
  suppliers: {
    name: 500,
    pinyin: 500,
    contact: 500,
    phone: 20,
    mobile: 20,
    email: 500,
    bankName: 500,
    bankAccount: 500,
  },
  customers: {
    name: 500,
    phone: 20,
    email: 500,
    memberNo: 500,
    gender: 10,
    mobile: 20,
    pinyin: 500,
    overCreditAction: 20,
  },
  products: {
    code: 500,
    eventType: 20,
    pinyin: 500,
    barcode: 500,
    status: 20,
    specMode: 10,
    originBillNo: 50,
    measureUnit: 16,
    baseUnitName: 12,
    axis1Label: 20,
    axis2Label: 20,
  },
  product_skus: { sku: 500, eventType: 20, barcode: 500, originBillNo: 50 },
  product_suppliers: SUPPLIER_LINK_TEXTS,
  product_sku_suppliers: SUPPLIER_LINK_TEXTS,
  purchase_orders: { billNo: 50, eventType: 20, supplierName: 500, status: 20 },
  purchase_order_details: { ...COMMON_LINE_TEXTS, barcode: 500, packUnitName: 50 },
  sales_orders: {
    billNo: 50,
    eventType: 20,
    customerName: 500,
    status: 20,
    paymentType: 20,
    paymentMethod: 20,
  },
  sales_order_details: LINE_TEXTS,
  purchase_returns: { billNo: 50, eventType: 20, supplierName: 500, status: 20 },
  purchase_return_details: {
    billNo: 50,
    eventType: 20,
    sku: 500,
    productCode: 500,
    colorName: 500,
    sizeName: 500,
    packUnitName: 50,
  },
  sales_exchanges: { paymentMethod: 20, billNo: 50, eventType: 20, customerName: 500, status: 20 },
  sales_exchange_return_details: LINE_TEXTS,
  sales_exchange_out_details: LINE_TEXTS,
  inventory_checks: { billNo: 50, eventType: 20, status: 20 },
  inventory_check_details: LINE_TEXTS,
  inventory_transfers: { billNo: 50, eventType: 20, status: 20 },
  inventory_transfer_details: LINE_TEXTS,
  stock_movements: { sku: 500, type: 50, referenceType: 50, referenceNo: 500, packUnitName: 50 },
  payments: { billNo: 50, supplierName: 500, paymentMethod: 20, referenceType: 50, referenceNo: 500 },
  receipts: {
    receiptKind: 20,
    billNo: 50,
    customerName: 500,
    paymentMethod: 20,
    referenceType: 50,
    referenceNo: 500,
  },
  expenses: { billNo: 50, expenseType: 500, paymentMethod: 20, payee: 500 },
  partner_ar_flows: PARTNER_FLOW_TEXTS,
  customer_asset_flows: { assetType: 30, flowType: 20, referenceType: 50, referenceNo: 500 },
  settlement_allocations: {
    direction: 10,
    sourceType: 30,
    sourceBillNo: 50,
    orderTable: 40,
    orderBillNo: 50,
    allocationKey: 120,
    action: 10,
    origin: 20,
  },
  partner_wallet_flows: PARTNER_FLOW_TEXTS,
  stock_alerts: { alertType: 20, status: 20 },
  operation_logs: { operationType: 50, module: 50, action: 50, resourceType: 50 },
  customer_tags: { name: 500, color: 20 },
  print_templates: { name: 500, templateType: 50, paperSize: 20 },
  sales_drafts: { status: 20 },
} as const satisfies Partial<Record<SyncTable, TextLimits>>;

/**
 * Eight decimals leave 11 digits before the point, against 13 for an AMOUNT.
 */
const UNIT_PRICE: DecimalType = { precision: 19, scale: 8 };
const AMOUNT: DecimalType = { precision: 15, scale: 2 };
const QUANTITY: DecimalType = { precision: 15, scale: 4 };
/**
 * One decimal fewer than QUANTITY: 1.2345 passes there but is refused here.
 */
const ALERT_QUANTITY: DecimalType = { precision: 15, scale: 3 };
const CREDIT_LIMIT: DecimalType = { precision: 12, scale: 2 };
/**
 * One digit before the point, so 9.9999 is the largest rate that fits; a POINTS_RATE has three and
 * takes 100 as well.
 */
const DISCOUNT_RATE: DecimalType = { precision: 5, scale: 4 };
const POINTS_RATE: DecimalType = { precision: 5, scale: 2 };

/**
 * Both sides of an exchange share it. sales_order_details lists its own fields, as it has a
 * finalAmount besides.
 */
const EXCHANGE_LINE_NUMBERS = {
  quantity: QUANTITY,
  unitPrice: UNIT_PRICE,
  amount: AMOUNT,
  unitCostSnapshot: UNIT_PRICE,
  totalCost: AMOUNT,
} as const;

/**
 * The order within a table decides which misfit is reported first, as with the texts. A number in
 * a field that isn't listed passes here unchecked.
 */
export const SYNC_FIELD_DECIMAL_LIMITS = {
  member_levels: { discount: DISCOUNT_RATE, minAmount: AMOUNT, pointsRate: POINTS_RATE },
  customers: { creditLimit: CREDIT_LIMIT },
  products: {
    costPrice: UNIT_PRICE,
    retailPrice: UNIT_PRICE,
    price1: UNIT_PRICE,
    price2: UNIT_PRICE,
    price3: UNIT_PRICE,
  },
  product_skus: { costPrice: UNIT_PRICE, retailPrice: UNIT_PRICE },
  product_suppliers: { supplierPrice: UNIT_PRICE },
  product_sku_suppliers: { supplierPrice: UNIT_PRICE },
  purchase_orders: {
    totalQuantity: QUANTITY,
    totalAmount: AMOUNT,
    paidAmount: AMOUNT,
    discountAmount: AMOUNT,
    finalAmount: AMOUNT,
  },
  purchase_order_details: { quantity: QUANTITY, unitPrice: UNIT_PRICE, amount: AMOUNT },
  sales_orders: {
    totalAmount: AMOUNT,
    totalQuantity: QUANTITY,
    discountAmount: AMOUNT,
    pointsDiscountAmount: AMOUNT,
    finalAmount: AMOUNT,
    paidAmount: AMOUNT,
  },
  sales_order_details: {
    quantity: QUANTITY,
    unitPrice: UNIT_PRICE,
    amount: AMOUNT,
    finalAmount: AMOUNT,
    unitCostSnapshot: UNIT_PRICE,
    totalCost: AMOUNT,
  },
  purchase_returns: { totalQuantity: QUANTITY, totalAmount: AMOUNT },
  purchase_return_details: {
    quantity: QUANTITY,
    unitPrice: UNIT_PRICE,
    unitCostSnapshot: UNIT_PRICE,
    totalCost: AMOUNT,
    amount: AMOUNT,
  },
  sales_exchanges: {
    returnTotalAmount: AMOUNT,
    outTotalAmount: AMOUNT,
    netAmount: AMOUNT,
    discountAmount: AMOUNT,
    totalQuantity: QUANTITY,
    paidAmount: AMOUNT,
  },
  sales_exchange_return_details: EXCHANGE_LINE_NUMBERS,
  sales_exchange_out_details: EXCHANGE_LINE_NUMBERS,
  inventory_checks: { totalQuantity: QUANTITY, diffQuantity: QUANTITY, diffAmount: AMOUNT },
  inventory_check_details: { bookQuantity: QUANTITY, actualQuantity: QUANTITY, costPrice: UNIT_PRICE },
  inventory_transfers: { totalQuantity: QUANTITY },
  inventory_transfer_details: { quantity: QUANTITY, unitCostSnapshot: UNIT_PRICE, totalCost: AMOUNT },
  stock_movements: { quantity: QUANTITY, unitCost: UNIT_PRICE, totalCost: AMOUNT, unitPrice: UNIT_PRICE },
  payments: { amount: AMOUNT },
  receipts: { amount: AMOUNT },
  expenses: { amount: AMOUNT },
  partner_ar_flows: { amount: AMOUNT },
  customer_asset_flows: { delta: AMOUNT },
  settlement_allocations: { amount: AMOUNT },
  partner_wallet_flows: { amount: AMOUNT, depositAmount: AMOUNT, creditAmount: AMOUNT },
  stock_alerts: { currentQuantity: ALERT_QUANTITY, deficit: ALERT_QUANTITY },
} as const satisfies Partial<Record<SyncTable, DecimalTypes>>;

/**
 * Only the message on lengths uses these names; a field without one, such as hexCode, appears
 * under its wire name. The messages on decimals don't translate the field.
 */
export const SYNC_FIELD_LABELS: ReadonlyMap<string, string> = new Map([
  ['billNo', '单据号'],
  ['code', '编码'],
  ['name', '名称'],
  ['pinyin', '拼音'],
  ['email', '邮箱'],
  ['memberNo', '会员编号'],
  ['customerName', '客户名称'],
  ['supplierName', '供应商名称'],
  ['productCode', '商品货号'],
  ['sku', 'SKU'],
  ['colorName', '颜色'],
  ['sizeName', '尺码'],
  ['barcode', '条码'],
  ['supplierProductCode', '供应商货号'],
  ['referenceNo', '关联单号'],
  ['referenceType', '关联类型'],
  ['expenseType', '费用类型'],
  ['payee', '收款人'],
  ['username', '用户名'],
  ['contact', '联系人'],
  ['bankName', '开户行'],
  ['bankAccount', '银行账号'],
  ['phone', '手机号'],
  ['mobile', '手机'],
  ['status', '状态'],
  ['eventType', '事件类型'],
  ['paymentMethod', '支付方式'],
]);

/** Names under which a row may hold the value when the wire name is absent. */
export const SYNC_DECIMAL_FIELD_ALIASES: ReadonlyMap<string, readonly string[]> = new Map([
  ['totalCost', ['total_cost']],
  ['unitCost', ['unit_cost']],
  ['unitCostSnapshot', ['unit_cost_snapshot']],
]);

export type ReportFieldIssue = (field: string, message: string) => void;

/**
 * Has to stand below the limits it reads, since it runs on load; entriesByTable may follow,
 * because a function declaration is hoisted.
 */
const TEXT_LIMITS = entriesByTable(SYNC_FIELD_MAX_LENGTHS);
const DECIMAL_TYPES = entriesByTable(SYNC_FIELD_DECIMAL_LIMITS);

function entriesByTable<Limit>(
  limitsByTable: Readonly<Record<string, Readonly<Record<string, Limit>>>>,
): ReadonlyMap<string, readonly (readonly [field: string, limit: Limit])[]> {
  // A Map finds only what was put in, so a table named 'constructor' gets no limits instead of an
  // inherited member. Object.entries keeps the order in which the fields are written.
  return new Map(Object.entries(limitsByTable).map(([table, limits]) => [table, Object.entries(limits)]));
}

/** Lengths are those of the text as it is stored, in UTF-16 code units. */
export function validateSyncRecordFieldLengths(
  table: string,
  record: SyncRecord,
  addIssue: ReportFieldIssue,
): void {
  for (const [field, maxLength] of TEXT_LIMITS.get(table) ?? []) {
    const value = record[field];
    // A value that isn't text is passed over, not refused. The limit itself is allowed: at width
    // 7, '#a1b2c3' fits and '#a1b2c3d' is reported with 8.
    if (typeof value !== 'string' || value.length <= maxLength) continue;
    addIssue(field, formatFieldLengthMessage(field, value.length, maxLength));
  }
}

export function formatFieldLengthMessage(field: string, actualLength: number, maxLength: number): string {
  const label = SYNC_FIELD_LABELS.get(field) ?? field;
  return `${label}内容过长（当前 ${actualLength} 个字符，最多 ${maxLength} 个字符），请缩短后重试。`;
}

export function validateSyncRecordDecimalBounds(
  table: string,
  record: SyncRecord,
  addIssue: ReportFieldIssue,
): void {
  for (const [field, type] of DECIMAL_TYPES.get(table) ?? []) {
    const stored = resolveSyncDecimalFieldValue(record, field);
    // Absent and null mean no value and pass; 0 and false go on to the checks.
    if (stored == null) continue;
    const problem = findDecimalProblem(field, readWireNumber(stored), type);
    if (problem !== undefined) addIssue(field, problem);
  }
}

function findDecimalProblem(field: string, value: number, type: DecimalType): string | undefined {
  const { precision, scale } = type;
  // NaN and the infinities have to go first: NaN doesn't equal itself, so the last test would
  // blame its decimals.
  if (!Number.isFinite(value)) return `${field} 必须是有效数字`;
  if (!fitsDecimalBounds(value, precision, scale)) return formatDecimalBoundsMessage(field, precision, scale);
  // Rounds to the scale and reads the result back. With scale 2, 1.2 gives '1.20' and comes back
  // equal, while 1.239 comes back as 1.24 and is reported. A raw sum such as 0.1 + 0.2 is
  // 0.30000000000000004 and fails too, so sums have to be rounded before they get here.
  return Number(value.toFixed(scale)) === value ? undefined : `${field}最多允许 ${scale} 位小数`;
}

/**
 * Yields undefined, never null, when neither the wire name nor an alias holds a value. The wire
 * name wins if both do; an empty text counts as a value.
 */
export function resolveSyncDecimalFieldValue(record: SyncRecord, field: string): unknown {
  const value = record[field];
  if (value != null) return value;
  // With totalCost null and total_cost '3.5' this picks 'total_cost', and the caller gets '3.5'.
  const alias = SYNC_DECIMAL_FIELD_ALIASES.get(field)?.find((name) => record[name] != null);
  return alias === undefined ? undefined : record[alias];
}

/** Older peers send numbers as texts. */
export function readWireNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  // Text that is no number becomes NaN, which findDecimalProblem refuses; blank text becomes 0 and
  // true becomes 1. Objects and arrays aren't handed to Number, which would read [5] as 5.
  return typeof value === 'string' || typeof value === 'boolean' ? Number(value) : Number.NaN;
}
