import { generateId } from '@marwinto/object-store';
import { normalizeStoredProductCode } from '@marwinto/shared/naming';
import type { SpecMode } from '@marwinto/shared/sku';
import { isValidProductQuantity } from '@marwinto/shared/units';
import { assertProductForPersistence } from '@marwinto/shared/validation';
import {
  assertCanWriteSyncTable,
  dbWriteTransaction,
  findLatestByBusinessIdIncludingDeleted,
  type OfflineWritePermit,
  Product,
} from '../database/index.ts';
import { readDefaultBaseUnit } from '../reads/index.ts';
import {
  assertBarcodeIsNoCode,
  assertCanChangePack,
  assertCodeIsFree,
  assertValidPack,
  authorizeCommand,
  type ProductCommandContext,
  ProductCommandRefusal,
  type ProductCommandServices,
  type ProductCommandSuccess,
} from './commands.ts';
import { NO_RETAIL_PRICE, type SpuPatch } from './heads.ts';
import {
  assertMeasureProductCreationEnabled,
  assertValidContext,
  assertValidSpuFields,
  assertValidSupplierInputs,
  validateProductBaseUnitFields,
} from './invariants.ts';
import { prepareNewProduct } from './new-product.ts';
import { buildInitStockMovementOps, type OpeningStockInput } from './opening-stock.ts';
import {
  assertValidSupplierLinks,
  prepareCreateSupplierLinks,
  type SupplierInput,
} from './supplier-links.ts';
import {
  type PackConversionPatch,
  prepareProductUnitConversionUpsertOps,
  readPackConversion,
} from './unit-conversions.ts';

export interface CreateProductPayload {
  /** The product's id, given beforehand so that a repeated command finds the product that it has created. */
  readonly productBusinessId?: string | undefined;
  readonly spu: SpuPatch & {
    readonly code: string;
    readonly specMode: SpecMode;
    readonly measureUnit?: string | null | undefined;
  };
  /** The SKUs of a product with colours and sizes. The one SKU of any other is only named for its opening stock. */
  readonly skus?: readonly OpeningStockInput[] | undefined;
  /** The first is the one that the product is usually bought from. */
  readonly suppliers?: readonly SupplierInput[] | undefined;
  readonly packConversion?: PackConversionPatch;
}

/** Stores a product with its SKUs, opening stock, suppliers and pack. */
export async function handleCreateProduct(
  services: ProductCommandServices,
  permit: OfflineWritePermit,
  context: ProductCommandContext,
  payload: CreateProductPayload,
): Promise<ProductCommandSuccess> {
  const { database, categoryPolicy, skuPipeline, log } = services;
  const { tenantId, userId, shopId = '' } = context;
  const { skus = [], suppliers = [] } = payload;
  const packConversion = readPackConversion(payload.packConversion);
  const { productBusinessId = generateId() } = payload;
  assertValidPayload(context, productBusinessId, payload);
  const spu = {
    ...payload.spu,
    code: normalizeStoredProductCode(payload.spu.code),
    categoryId: categoryPolicy.resolveProductCategoryId(tenantId, payload.spu.categoryId),
    costPrice: payload.spu.costPrice ?? null,
    retailPrice: payload.spu.retailPrice ?? NO_RETAIL_PRICE,
  };
  assertProductForPersistence(spu);

  return dbWriteTransaction(database, {
    authority: authorizeCommand(permit, context),
    writeSync: (_, tx) => {
      if (findLatestByBusinessIdIncludingDeleted(database, Product, tenantId, productBusinessId)) {
        return { success: true, productBusinessId };
      }
      assertCodeIsFree(database, tenantId, spu.code);
      assertBarcodeIsNoCode(database, tenantId, spu.barcode);
      if (spu.measureUnit) {
        assertMeasureProductCreationEnabled(services.readEnabledMeasureDimensions(tenantId), spu.measureUnit);
      }
      const product = prepareNewProduct(database, tenantId, { ...spu, businessId: productBusinessId });
      const wanted: readonly OpeningStockInput[] = spu.specMode === 'single' ? [{}] : skus;
      const requests = wanted.map(({ retailPrice = null, ...sku }) => ({
        ...sku,
        retailPrice,
        productBusinessId,
        product: product.raw,
      }));
      const created = skuPipeline.prepare(tenantId, requests);
      const key = { tenantId, productBusinessId };
      const stock = { ...key, shopId, userId, skus, skuMap: created.skus, spu, packConversion };
      tx.add(
        product,
        created.ops,
        buildInitStockMovementOps(database, stock),
        prepareCreateSupplierLinks(database, key, suppliers),
        packConversion
          ? prepareProductUnitConversionUpsertOps(database, { ...key, existing: null, input: packConversion })
          : [],
        log.prepareLogOp({
          tenantId,
          userId,
          operationType: 'create',
          module: 'product',
          action: 'create_product',
          resourceType: 'product',
          resourceId: productBusinessId,
        }),
      );
      return { success: true, productBusinessId };
    },
  });
}

function assertValidPayload(
  context: ProductCommandContext,
  productBusinessId: string,
  { spu, skus = [], suppliers = [], packConversion }: CreateProductPayload,
): void {
  const { tenantId, shopId, permissions } = context;
  assertValidContext(context);
  assertValidSpuFields(spu, true);
  assertValidSupplierInputs(suppliers);
  assertCanWriteSyncTable(permissions, {
    table: 'products',
    operation: 'create',
    record: { eventType: 'created' },
    label: '创建商品',
  });
  assertCanChangePack(permissions, packConversion);

  if (!skus.every(({ initialQty }) => isValidProductQuantity(initialQty ?? 0, spu))) {
    throw new ProductCommandRefusal('INVALID_INITIAL_QUANTITY', '期初库存数量不符合商品单位精度');
  }
  if (!shopId && skus.some(({ initialQty }) => initialQty)) {
    throw new ProductCommandRefusal('MISSING_SHOP_ID', '带期初库存的商品建档必须指定 shopId');
  }
  const unitProblem = validateProductBaseUnitFields(spu, undefined, readDefaultBaseUnit(tenantId));
  if (unitProblem) throw new ProductCommandRefusal('INVALID_BASE_UNIT', unitProblem);
  assertValidPack(tenantId, spu, packConversion);
  assertValidSupplierLinks(productBusinessId, suppliers);
}
