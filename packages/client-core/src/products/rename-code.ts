import { type Database, eq } from '@marwinto/object-store';
import { ProductCodeNormalizationError, replaceProductCodePrefixInSku } from '@marwinto/shared/naming';
import { fetchByTenantAndFieldChunks, ProductSku } from '../database/index.ts';
import type { SkuRow } from '../sku-materialisation/index.ts';
import { ProductCommandRefusal } from './commands.ts';

export interface ProductRename {
  readonly productBusinessId: string;
  readonly oldCode: string;
  readonly newCode: string;
}

/** The new codes of the product's SKUs, which all begin with the product's code, by business id. */
export function planRenamedSkus(
  database: Database,
  tenantId: string,
  skus: readonly SkuRow[],
  { productBusinessId, oldCode, newCode }: ProductRename,
): Map<string, string> {
  if (skus.length === 0) throw new ProductCommandRefusal('PRODUCT_SKU_MISSING', '商品缺少可重命名的 SKU');
  const codes = new Map(skus.map((sku) => [sku.business_id, renameSku(sku.sku, oldCode, newCode)]));

  const nextCodes = [...codes.values()];
  const repeated = nextCodes.find((code, index) => nextCodes.indexOf(code) !== index);
  if (repeated !== undefined) {
    throw new ProductCommandRefusal('DUPLICATE_RENAMED_SKU', `重命名后 SKU 重复: ${repeated}`);
  }
  const taken = fetchByTenantAndFieldChunks(database, ProductSku, tenantId, 'sku', nextCodes, [
    eq('is_latest', true),
    eq('is_deleted', false),
  ]).find((sku) => sku.product_business_id !== productBusinessId);
  if (taken) throw new ProductCommandRefusal('DUPLICATE_SKU_CODE', `SKU 编码已存在: ${taken.sku}`);
  return codes;
}

function renameSku(skuCode: string, oldCode: string, newCode: string): string {
  try {
    return replaceProductCodePrefixInSku(skuCode, oldCode, newCode);
  } catch (error) {
    if (!(error instanceof ProductCodeNormalizationError)) throw error;
    throw new ProductCommandRefusal('INVALID_SKU_PRODUCT_CODE_PREFIX', error.message);
  }
}
