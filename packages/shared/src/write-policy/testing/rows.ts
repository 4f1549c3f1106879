/*
 * Builds synchronised rows for tests and benchmarks, up to the full set that one counter sale
 * writes. The builders are layered: a common base row, a document version on top of it, and a sale
 * put together from both, with the caller's fields winning at each layer. Ids come from one
 * counter shared by the module, so they depend on the order of calls.
 */
import type { SyncRecord } from '../../sync/payload.ts';

export const TENANT = 'a0000000-0000-4000-8000-000000000001';
export const SHOP = 'a0000000-0000-4000-8000-000000000002';
export const OTHER_SHOP = 'a0000000-0000-4000-8000-000000000003';
export const USER = 'a0000000-0000-4000-8000-000000000004';
export const CUSTOMER = 'a0000000-0000-4000-8000-000000000005';

const NOW = 1_700_000_000_000;
/**
 * Never reset: ids stay distinct within a loaded module, but a row's id shifts when rows are built
 * before it.
 */
let ids = 0;

export interface PreparedRow {
  readonly table: string;
  readonly record: SyncRecord;
}

export function newId(): string {
  ids += 1;
  // The first id ends in 000000000001. The leading b keeps generated ids apart from the fixed ones
  // above, which begin with a.
  return `b0000000-0000-4000-8000-${String(ids).padStart(12, '0')}`;
}

/** A row with the fields that every synchronised row of a shop has. */
export function rowOf(fields: SyncRecord = {}): SyncRecord {
  return {
    id: newId(),
    tenantId: TENANT,
    shopId: SHOP,
    isDeleted: false,
    createdAt: NOW,
    lastModified: NOW,
    ...fields,
  };
}

/** One version of a document or of one of its lines. */
export function versionOf(billNo: string, fields: SyncRecord = {}): SyncRecord {
  // The argument is evaluated first, so on a fresh counter `eventId` takes number 1 and the row's
  // `id` number 2.
  return rowOf({ billNo, sequence: 1, eventType: 'created', isLatest: true, eventId: newId(), ...fields });
}

export function movementOf(referenceNo: string, fields: SyncRecord = {}): SyncRecord {
  // The defaults agree with each other: -2 pieces at a cost of 5 make -10. Nothing is
  // recalculated, so whoever overrides `quantity` must override `totalCost` as well.
  return rowOf({
    skuBusinessId: newId(),
    sku: 'A1__红__M',
    type: 'sale',
    quantity: -2,
    referenceType: 'sale',
    referenceNo,
    operatedBy: USER,
    occurredAt: NOW,
    operatedAt: NOW,
    unitCost: 5,
    totalCost: -10,
    unitPrice: 10,
    isPackPrice: false,
    ...fields,
  });
}

/** Every row that a counter sale writes, as the database has it before it is stored. */
export function saleRows(billNo: string, lines: number): PreparedRow[] {
  // The totals assume the fixed lines below, 2 pieces at 10 each: 20 lines give a quantity of 40
  // and an amount of 400. Change both places together.
  const header = versionOf(billNo, {
    customerId: CUSTOMER,
    customerName: '李',
    billDate: NOW,
    totalAmount: 20 * lines,
    totalQuantity: 2 * lines,
    discountAmount: 0,
    finalAmount: 20 * lines,
    paidAmount: 20 * lines,
    paymentMethod: 'cash',
    status: 'completed',
    operatedBy: USER,
    createdBy: USER,
  });
  const goods = Array.from({ length: lines }, (_, index) => {
    const detail = versionOf(billNo, {
      orderId: header.id,
      lineBusinessId: newId(),
      productBusinessId: newId(),
      skuBusinessId: newId(),
      productCode: `A${index}`,
      sku: `A${index}__红__M`,
      colorName: '红',
      sizeName: 'M',
      quantity: 2,
      unitPrice: 10,
      amount: 20,
      finalAmount: 20,
      unitCostSnapshot: 5,
      totalCost: 10,
      sortOrder: index + 1,
      operatedBy: USER,
    });
    // The movement takes over the line's SKU; left to its defaults it would draw an id of its own
    // and match no line.
    const { skuBusinessId, sku } = detail;
    return [
      { table: 'sales_order_details', record: detail },
      { table: 'stock_movements', record: movementOf(billNo, { skuBusinessId, sku }) },
    ];
  });
  const flow = {
    partnerType: 'customer',
    partnerId: CUSTOMER,
    referenceType: 'sales',
    referenceNo: billNo,
    operatedBy: USER,
    occurredAt: NOW,
  };
  const receipt = rowOf({
    billNo: `RCT-${billNo}`,
    customerId: CUSTOMER,
    customerName: '李',
    amount: 20 * lines,
    paymentMethod: 'cash',
    receiptDate: NOW,
    referenceType: 'sales',
    referenceNo: billNo,
    createdBy: USER,
  });
  // Gives 2 × lines + 4 rows, so 44 for 20 lines. The two partner flows cancel out, as the sale is
  // paid in full.
  return [
    { table: 'sales_orders', record: header },
    ...goods.flat(),
    { table: 'receipts', record: receipt },
    {
      table: 'partner_ar_flows',
      record: rowOf({ ...flow, flowType: 'receivable', amount: 20 * lines }),
    },
    { table: 'partner_ar_flows', record: rowOf({ ...flow, flowType: 'receipt', amount: -20 * lines }) },
  ];
}
