/*
 * Plans the SKU codes that go with a new product code and refuses the rename when they would
 * collide. SKUs that carry the old code get their prefix replaced; the rest are named afresh from
 * the new code and their colour and size. The finished codes are then compared with those of other
 * products. The result is a plan from business id to code, and the caller has to store it.
 */
import { type Database, eq } from '@marwinto/object-store';
import { replaceProductCodePrefixInSku } from '@marwinto/shared/naming';
import { CODE_SEPARATOR, composeSkuCode } from '@marwinto/shared/sku';
import { fetchByTenantAndFieldChunks, ProductSku } from '../database/index.ts';
import { type NamedSku, storedSpecNames, takeFreeCode } from '../sku-materialisation/index.ts';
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
  skus: readonly NamedSku[],
  { productBusinessId, oldCode, newCode }: ProductRename,
): Map<string, string> {
  if (skus.length === 0) throw new ProductCommandRefusal('PRODUCT_SKU_MISSING', '商品缺少可重命名的 SKU');
  // The separator belongs to the prefix: without it, a SKU of `A10` would pass for one of `A1`.
  const isOfCode = ({ sku }: NamedSku) => sku.sku.startsWith(oldCode + CODE_SEPARATOR);
  // The codes given out so far. The SKUs with the old prefix go first because their new codes are
  // fixed, and a collision among them is an error. The others can give way, so they choose from
  // what is left.
  const taken = new Set<string>();
  const codes = new Map<string, string>();
  for (const { sku } of skus.filter(isOfCode)) {
    const code = replaceProductCodePrefixInSku(sku.sku, oldCode, newCode);
    if (taken.has(code)) {
      throw new ProductCommandRefusal('DUPLICATE_RENAMED_SKU', `重命名后 SKU 重复: ${code}`);
    }
    taken.add(code);
    codes.set(sku.business_id, code);
  }
  // Another till has added these SKUs while it knew the product by an earlier code.
  for (const named of skus.filter((each) => !isOfCode(each))) {
    const { colorName, sizeName } = storedSpecNames(named);
    codes.set(named.sku.business_id, takeFreeCode(composeSkuCode(newCode, colorName, sizeName), taken));
  }

  // Matches within the product itself are ignored, since those SKUs are being renamed by this same
  // plan.
  const ofOthers = fetchByTenantAndFieldChunks(
    database,
    ProductSku,
    tenantId,
    'sku',
    [...codes.values()],
    [eq('is_latest', true), eq('is_deleted', false)],
  ).find((sku) => sku.product_business_id !== productBusinessId);
  if (ofOthers) throw new ProductCommandRefusal('DUPLICATE_SKU_CODE', `SKU 编码已存在: ${ofOthers.sku}`);
  return codes;
}
