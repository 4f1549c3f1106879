import type { Database } from '@marwinto/object-store';
import type { PackDetailFields } from '@marwinto/shared/pricing';
import type { SpecMode } from '@marwinto/shared/sku';
import { isValidPackRatio } from '@marwinto/shared/units';
import { findLatestByBusinessIdIncludingDeleted, Product, ValidationError } from '../database/index.ts';
import { fetchProductPackContext, fetchSkusByProductBusinessIds } from '../reads/index.ts';
import type { SkuRow } from '../sku-materialisation/index.ts';

/** The units in which a line was counted. */
export interface LineUnits {
  readonly measureUnit: string | null;
  /** How many base units one counted unit holds, when that is a pack. */
  readonly ratio: number | null;
  readonly pack: PackDetailFields;
}

/** The product of a count's or transfer's line. */
export interface CountedGoods {
  readonly productCode: string;
  readonly specMode: SpecMode;
  readonly units: LineUnits;
  readonly skus: readonly SkuRow[];
  readonly skuIds: readonly string[];
}

export function findCountedGoods(
  database: Database,
  tenantId: string,
  line: { readonly productBusinessId: string; readonly sellByPack?: boolean | undefined },
): CountedGoods {
  const { productBusinessId, sellByPack } = line;
  const product = findLatestByBusinessIdIncludingDeleted(database, Product, tenantId, productBusinessId);
  if (!product) throw new ValidationError('请选择有效商品');
  if (product.is_deleted) throw new ValidationError(`款号 ${product.code} 已删除，请从单据中移除`);
  const units = unitsOf(database, tenantId, productBusinessId, sellByPack === true);
  const skus = fetchSkusByProductBusinessIds(database, tenantId, [productBusinessId]);
  if (skus.length === 0) throw new ValidationError('该商品缺少有效规格');
  const specMode = product.spec_mode === 'single' ? 'single' : 'multi';
  return { productCode: product.code, specMode, units, skus, skuIds: skus.map((sku) => sku.business_id) };
}

function unitsOf(
  database: Database,
  tenantId: string,
  productBusinessId: string,
  sellByPack: boolean,
): LineUnits {
  const { measureUnit, packRatio, packUnitName } = fetchProductPackContext(
    database,
    tenantId,
    productBusinessId,
  );
  if (!sellByPack) {
    return { measureUnit, ratio: null, pack: { isPackPrice: false, packRatio: null, packUnitName: null } };
  }
  if (measureUnit) throw new ValidationError('连续计量商品不支持按包装计价');
  if (!isValidPackRatio(packRatio) || !packUnitName) {
    throw new ValidationError('该商品未配置有效包装换算');
  }
  return { measureUnit, ratio: packRatio, pack: { isPackPrice: true, packRatio, packUnitName } };
}
