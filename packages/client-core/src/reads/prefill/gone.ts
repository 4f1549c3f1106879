import { type Database, eq, type RowOf } from '@marwinto/object-store';
import {
  Customer,
  type PurchaseOrderDetail,
  type SalesOrderDetail,
  type Supplier,
} from '../../database/index.ts';
import { fetchProductsByBusinessIds, fetchSkusByProductBusinessIds } from '../stock-quantities.ts';

export interface CopiedPartner {
  readonly id: string;
  readonly name: string | null;
  readonly model: typeof Customer | typeof Supplier;
}

type CopiedLine = Pick<
  RowOf<SalesOrderDetail | PurchaseOrderDetail>,
  'product_business_id' | 'product_code' | 'sku_business_id' | 'color_name' | 'size_name'
>;

/** Names the partner and the goods of a document that were deleted since: no new document can name them. */
export function listGone(
  database: Database,
  tenantId: string,
  partner: CopiedPartner,
  lines: readonly CopiedLine[],
): string[] {
  const productIds = lines.map((line) => line.product_business_id);
  const products = new Map(
    fetchProductsByBusinessIds(database, tenantId, productIds).map((row) => [row.business_id, row]),
  );
  const skus = new Set(
    fetchSkusByProductBusinessIds(database, tenantId, productIds).map((row) => row.business_id),
  );
  const goods = lines.flatMap((line) => {
    const product = products.get(line.product_business_id ?? '');
    if (!product) return `款号 ${line.product_code}`;
    // Goods without colours and sizes always have their one SKU.
    if (product.spec_mode !== 'multi' || skus.has(line.sku_business_id ?? '')) return [];
    return `款号 ${line.product_code} ${[line.color_name, line.size_name].filter(Boolean).join('/')}`;
  });
  return [...(isGone(database, tenantId, partner) ? [nameOf(partner)] : []), ...new Set(goods)];
}

function isGone(database: Database, tenantId: string, { id, model }: CopiedPartner): boolean {
  const clauses = [eq('tenant_id', tenantId), eq('id', id), eq('is_deleted', false)];
  return (
    id !== '' &&
    database
      .collectionNamed(model.table.name)
      .query(...clauses)
      .firstRow() === null
  );
}

function nameOf({ name, model }: CopiedPartner): string {
  return `${model === Customer ? '客户' : '供应商'} ${name ?? ''}`.trim();
}
