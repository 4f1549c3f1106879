import { type Database, eq, type ModelClass, type RowOf } from '@marwinto/object-store';
import { resolveDetailBillingDisplay } from '@marwinto/shared/pricing';
import { aggregateDocumentLinesByVirtualSku, type VirtualSkuLine } from '@marwinto/shared/sku';
import type { QuantityUnitItem } from '@marwinto/shared/units';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  fetchByTenantAndFieldChunks,
  PurchaseOrderDetail,
  PurchaseReturnDetail,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrderDetail,
} from '../database/index.ts';
import { filterEffectiveRows, loadLineGoods } from '../reads/index.ts';

type DocumentLine =
  | SalesOrderDetail
  | SalesExchangeReturnDetail
  | SalesExchangeOutDetail
  | PurchaseOrderDetail
  | PurchaseReturnDetail;

/** The lines of a document that show as one row. */
export interface PartnerDocumentLine {
  readonly productBusinessId?: string;
  readonly productCode: string;
  readonly colorName?: string;
  readonly sizeName?: string;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly amount: number;
  readonly isPackPrice: boolean;
  readonly packRatio?: number;
  readonly packUnitName?: string;
  readonly baseUnitName?: string;
  readonly quantityText: string;
  readonly unitPriceText: string;
  readonly lineText: string;
  /** The side of an exchange on which the line stands. */
  readonly side?: 'return' | 'out';
}

export type LinesByBillNo = ReadonlyMap<string, readonly PartnerDocumentLine[]>;

export function fetchCustomerDocumentLinesForBills(
  database: Database,
  tenantId: string,
  billNos: readonly string[],
  eventType: string,
): LinesByBillNo {
  if (eventType === 'sales_order') return fetchVirtualLines(database, SalesOrderDetail, tenantId, billNos);
  const returned = fetchVirtualLines(database, SalesExchangeReturnDetail, tenantId, billNos, 'return');
  const out = fetchVirtualLines(database, SalesExchangeOutDetail, tenantId, billNos, 'out');
  return new Map(
    billNos.map((billNo) => [billNo, [...(returned.get(billNo) ?? []), ...(out.get(billNo) ?? [])]]),
  );
}

export function fetchSupplierDocumentLinesForBills(
  database: Database,
  tenantId: string,
  billNos: readonly string[],
  eventType: string,
): LinesByBillNo {
  return eventType === 'purchase_order'
    ? fetchVirtualLines(database, PurchaseOrderDetail, tenantId, billNos)
    : fetchVirtualLines(database, PurchaseReturnDetail, tenantId, billNos);
}

function fetchVirtualLines(
  database: Database,
  model: ModelClass<DocumentLine>,
  tenantId: string,
  billNos: readonly string[],
  side?: PartnerDocumentLine['side'],
): LinesByBillNo {
  const rows = filterEffectiveRows<DocumentLine>(
    database,
    { model, tenantId },
    fetchLines(database, model, tenantId, billNos),
  );
  const describe = loadLineGoods(database, tenantId, rows);
  const byBillNo = Map.groupBy(rows, ({ bill_no }) => bill_no);
  return new Map(
    Array.from(byBillNo, ([billNo, ofBill]) => {
      const lines = ofBill
        .toSorted((left, right) => left.sort_order - right.sort_order)
        .map((row) => ({
          ...describe(row),
          id: row.id,
          skuBusinessId: row.sku_business_id || row.sku || row.id,
          ...(row.product_business_id && { productBusinessId: row.product_business_id }),
          quantity: row.quantity,
          unitPrice: row.unit_price,
          amount: row.amount,
        }));
      const merged = aggregateDocumentLinesByVirtualSku(lines, ({ amount }) => amount);
      return [billNo, merged.map((line) => toCustomerLine(line, side))];
    }),
  );
}

const LINE_TABLES: Readonly<Record<PartnerType, readonly string[]>> = {
  customer: ['sales_order_details', 'sales_exchange_return_details', 'sales_exchange_out_details'],
  supplier: ['purchase_order_details', 'purchase_return_details'],
};

/** The documents that a product may stand on, whoever they are for. */
export function findProductBills(
  { storage }: Database,
  tenantId: string,
  partnerType: PartnerType,
  { productBusinessId, productCode }: Pick<PartnerDocumentLine, 'productBusinessId' | 'productCode'>,
): ReadonlySet<string> {
  const rows = LINE_TABLES[partnerType].flatMap((table) =>
    storage.all<{ billNo: string }>(
      `select bill_no as billNo from ${table} where tenant_id = ? and is_latest = 1 and is_deleted = 0
        and (product_business_id = ? or product_code = ?)`,
      [tenantId, productBusinessId ?? '', productCode],
    ),
  );
  return new Set(rows.map(({ billNo }) => billNo));
}

/** A line as totals of quantities need it, with the unit that it is counted in. */
export interface QuantityLine extends QuantityUnitItem {
  readonly billNo: string;
  readonly quantity: number;
  readonly productId: string;
}

export function readQuantityLines(
  database: Database,
  model: ModelClass<DocumentLine>,
  tenantId: string,
  billNos: readonly string[],
): QuantityLine[] {
  const rows = fetchLines(database, model, tenantId, billNos);
  const describe = loadLineGoods(database, tenantId, rows);
  return rows.map((row) => ({
    ...describe(row),
    billNo: row.bill_no,
    quantity: row.quantity,
    productId: row.product_business_id || row.sku_business_id || '',
  }));
}

function fetchLines(
  database: Database,
  model: ModelClass<DocumentLine>,
  tenantId: string,
  billNos: readonly string[],
): RowOf<DocumentLine>[] {
  const isCurrent = [eq('is_latest', true), eq('is_deleted', false)] as const;
  return fetchByTenantAndFieldChunks<DocumentLine>(database, model, tenantId, 'bill_no', billNos, isCurrent);
}

function toCustomerLine(line: VirtualSkuLine, side?: PartnerDocumentLine['side']): PartnerDocumentLine {
  const { productBusinessId, productCode, colorName, sizeName } = line;
  const { isPackPrice, packRatio, packUnitName, baseUnitName } = line;
  const figures = {
    quantity: Math.abs(line.quantity),
    unitPrice: Math.abs(line.unitPrice),
    amount: Math.abs(line.amount),
  };
  const { quantityText, unitPriceText, lineText } = resolveDetailBillingDisplay({
    ...figures,
    isPackPrice,
    packRatio,
    packUnitName,
    baseUnitName,
  });
  return {
    ...(productBusinessId && { productBusinessId }),
    productCode: productCode || '-',
    ...(colorName && { colorName }),
    ...(sizeName && { sizeName }),
    ...figures,
    isPackPrice,
    ...(packRatio !== null && { packRatio }),
    ...(packUnitName !== null && { packUnitName }),
    ...(baseUnitName && { baseUnitName }),
    quantityText,
    unitPriceText,
    lineText,
    ...(side && { side }),
  };
}
