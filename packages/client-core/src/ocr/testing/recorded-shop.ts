import type { Database } from '@marwinto/object-store';
import type { CatalogScope } from '@marwinto/shared/bridge';
import { RECORDED_GOODS, type RecordedGoods } from '@marwinto/shared/ocr/testing';
import { ProductUnitConversion } from '../../database/index.ts';
import { SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { SearchableShop } from '../../search/testing/catalogue.ts';

export const BUYER: CatalogScope = {
  online: true,
  tenantId: TENANT,
  shopId: SHOP,
  userId: SELLER,
  permissions: ['*'],
};

/** The shop that the recorded notes were written for. */
export async function openRecordedShop(goods: readonly RecordedGoods[] = RECORDED_GOODS): Promise<Database> {
  const shop = new SearchableShop();
  for (const { id, code, cost, colors = [], sizes = [], pack, status = 'active', ...units } of goods) {
    await shop.add({
      code,
      business_id: id,
      cost_price: cost,
      status,
      spec_mode: colors.length > 0 ? 'multi' : 'single',
      is_pack_price: pack !== undefined,
      base_unit_name: units.baseUnitName ?? null,
      measure_unit: units.measureUnit ?? null,
      ...(colors.length > 0 && { specs: colors.flatMap((color) => sizes.map((size) => `${color}/${size}`)) }),
    });
    if (!pack) continue;
    await storeCurrentRows(shop.database, ProductUnitConversion, {
      product_business_id: id,
      pack_ratio: pack.ratio,
      pack_unit_name: pack.unitName,
    });
  }
  return shop.database;
}
