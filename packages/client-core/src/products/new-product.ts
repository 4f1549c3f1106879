import { type Database, generateId } from '@marwinto/object-store';
import { normalizeStoredProductCode } from '@marwinto/shared/naming';
import { deriveProductNamePinyin } from '@marwinto/shared/product-identity';
import type { SpecMode } from '@marwinto/shared/sku';
import { isContinuousUnitId } from '@marwinto/shared/units';
import { Product } from '../database/index.ts';
import { firstHeadVersion, prepareNewRow } from '../documents/index.ts';
import { type SpuPatch, storedSpuFields } from './heads.ts';

/** A product as it is entered. Absent fields get the value that most products have. */
export interface NewProduct extends SpuPatch {
  readonly code: string;
  readonly specMode: SpecMode;
  readonly measureUnit?: string | null | undefined;
  /** The id of a product that other rows name before it is stored. */
  readonly businessId?: string | null | undefined;
  /** The document that brings the product along. */
  readonly originBillNo?: string | undefined;
}

export function prepareNewProduct(database: Database, tenantId: string, product: NewProduct): Product {
  const { specMode, measureUnit, businessId, originBillNo } = product;
  const code = normalizeStoredProductCode(product.code);
  return prepareNewRow(database, Product, {
    ...storedSpuFields(product),
    tenantId,
    businessId: businessId || generateId(),
    code,
    pinyin: deriveProductNamePinyin(code),
    images: product.images ?? '[]',
    status: product.status ?? 'active',
    specMode,
    measureUnit: isContinuousUnitId(measureUnit) ? measureUnit : null,
    originBillNo,
    ...firstHeadVersion(),
  });
}
