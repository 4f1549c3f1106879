import type { Database } from '@marwinto/object-store';

/** A SKU in a report, as the catalogue has it now. */
export interface SkuDescriptor {
  readonly skuBusinessId: string;
  readonly productBusinessId: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
}

/** Describes SKUs, without deleted ones. The names of colours and sizes outlive their deletion. */
export function loadSkuDescriptors(
  { storage }: Database,
  tenantId: string,
  skuBusinessIds: Iterable<string>,
): ReadonlyMap<string, SkuDescriptor> {
  const skus = storage.all<SkuDescriptor>(
    `select k.business_id as skuBusinessId, coalesce(k.product_business_id, '') as productBusinessId,
      coalesce(k.sku, '') as sku, c.name as colorName, s.name as sizeName
    from json_each(?) wanted
    cross join product_skus k on k.business_id = wanted.value
      and +k.tenant_id = ? and +k.is_latest = 1 and +k.is_deleted = 0
    left join colors c on c.id = k.color_id
    left join sizes s on s.id = k.size_id`,
    [JSON.stringify([...new Set(skuBusinessIds)]), tenantId],
  );
  return new Map(skus.map((sku) => [sku.skuBusinessId, sku]));
}
