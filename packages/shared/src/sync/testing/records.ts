import type { SyncTable } from '../../tables/manifest-entries.ts';
import type { SyncRecord } from '../payload.ts';

/** A UUID that ends in the number. */
export function uuid(n: number): string {
  return `5f0c1f6e-8f5d-4a86-9f0a-${String(n).padStart(12, '0')}`;
}

const row = {
  id: uuid(1),
  tenantId: uuid(2),
  isDeleted: false,
  createdAt: 1_735_660_800_000,
  lastModified: 1_735_660_801_000,
};
const shopRow = { ...row, shopId: uuid(3) };

const version = {
  ...shopRow,
  billNo: 'SO-20250101-093000-7kq',
  sequence: 1,
  eventType: 'created',
  isLatest: true,
  eventId: uuid(4),
  prevEventId: null,
};

const line = {
  ...version,
  lineBusinessId: uuid(5),
  sortOrder: 0,
  productBusinessId: uuid(6),
  skuBusinessId: uuid(7),
  productCode: 'A100',
  sku: 'A100__红色__M',
  colorName: '红色',
  sizeName: 'M',
  quantity: 2,
  unitPrice: 19.9,
  amount: 39.8,
  isPackPrice: false,
  packRatio: null,
  packUnitName: null,
};

const head = { ...row, businessId: uuid(6), eventType: 'created', sequence: 1, isLatest: true };

const ledgerRow = {
  ...shopRow,
  referenceType: 'sales',
  referenceNo: version.billNo,
  operatedBy: uuid(8),
  occurredAt: row.createdAt,
  operatedAt: row.createdAt,
  remark: '',
};

/** A record of each kind of table, as it travels. */
export const records = {
  tenants: { id: uuid(2), name: '小店', status: 'active' },
  customers: { ...row, name: '王五', phone: '13800000000', pinyin: 'wangwu', creditLimit: 1000 },
  products: {
    ...head,
    code: 'A100',
    specMode: 'multi',
    status: 'active',
    costPrice: 9.9,
    retailPrice: 19.9,
    images: JSON.stringify([{ assetId: uuid(9), originalKey: 'products/a.jpg' }]),
    axis1Label: '颜色',
    axis2Label: '尺码',
    baseUnitName: '双',
  },
  product_skus: {
    ...head,
    businessId: uuid(7),
    productBusinessId: uuid(6),
    sku: line.sku,
    colorId: uuid(10),
    sizeId: uuid(11),
  },
  sales_orders: {
    ...version,
    customerId: uuid(12),
    customerName: '王五',
    billDate: row.createdAt,
    status: 'completed',
    paymentMethod: 'wechat',
    totalQuantity: 2,
    totalAmount: 39.8,
    discountAmount: 0,
    finalAmount: 39.8,
    paidAmount: 39.8,
  },
  sales_order_details: {
    ...line,
    orderId: uuid(1),
    finalAmount: 39.8,
    unitCostSnapshot: 9.9,
    totalCost: 19.8,
  },
  purchase_return_details: { ...line, returnId: uuid(1) },
  stock_movements: {
    ...ledgerRow,
    referenceType: 'sale',
    skuBusinessId: uuid(7),
    sku: line.sku,
    type: 'sale',
    quantity: -2,
    unitCost: 9.9,
    totalCost: -19.8,
  },
  receipts: {
    ...ledgerRow,
    billNo: `RCT-${version.billNo}`,
    customerId: uuid(12),
    amount: 39.8,
    paymentMethod: 'wechat',
  },
  customer_asset_flows: {
    ...ledgerRow,
    customerId: uuid(12),
    assetType: 'points',
    flowType: 'grant',
    delta: 39,
  },
  settlement_allocations: {
    ...shopRow,
    direction: 'receipt',
    sourceType: 'receipt',
    sourceBillNo: 'RC-20250102-100000-abc',
    orderTable: 'sales_orders',
    orderBillNo: version.billNo,
    orderSequence: null,
    orderEventId: null,
    allocationKey: 'v2:receipt:RC-1:sales_orders:SO-1:allocate',
    action: 'allocate',
    amount: 10,
    origin: 'client',
  },
} satisfies Partial<Record<SyncTable, SyncRecord>>;
export type SampleTable = keyof typeof records;
