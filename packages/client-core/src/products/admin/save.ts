import { type Database, eq } from '@marwinto/object-store';
import { matchesPermission, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type {
  CatalogScope,
  ProductSaveInput,
  ProductSaveSku,
  ProductSaveSupplier,
} from '@marwinto/shared/bridge';
import type { MaybePrice } from '@marwinto/shared/pricing';
import { mediaReferenceSchema } from '@marwinto/shared/server-api';
import {
  AppError,
  findLatestByBusinessId,
  findOptionalById,
  Product,
  ProductCategory,
  Supplier,
  ValidationError,
} from '../../database/index.ts';
import { DEFAULT_SPEC, fetchNamedSkus } from '../../sku-materialisation/index.ts';
import { PRODUCT_GONE, type ProductCommandResult, type ProductCommandSuccess } from '../commands.ts';
import type { CreateProductPayload } from '../create.ts';
import type { ProductEditCommandService } from '../edit-service.ts';
import { findSkuForPriceUpdate } from '../sku-price-updates.ts';
import type { SupplierInput } from '../supplier-links.ts';
import { fetchActiveProductUnitConversion } from '../unit-conversions.ts';
import type { UpdateProductPayload } from '../update.ts';

export interface ProductAdminRuntime {
  readonly productEdit: ProductEditCommandService;
}

/** Creates a product, or changes the one of the id, as the product's form has it. */
export async function saveProductAdmin(
  database: Database,
  context: CatalogScope,
  input: ProductSaveInput,
  { productEdit }: ProductAdminRuntime,
): Promise<{ readonly productBusinessId: string }> {
  const { businessId } = input;
  const code = input.code?.trim();
  if (code === '' || (code === undefined && !businessId)) throw new Error('请填写商品款号');
  assertChoicesStand(database, context, input);
  if (businessId) {
    const payload = toUpdate(database, context, businessId, { ...input, code });
    requireSuccess(await productEdit.execute({ type: 'UPDATE_PRODUCT', context, payload }), '更新商品失败');
    return { productBusinessId: businessId };
  }
  const payload = toCreate({ ...input, code: code ?? '' });
  const created = requireSuccess(
    await productEdit.execute({ type: 'CREATE_PRODUCT', context, payload }),
    '保存商品失败',
  );
  const { productBusinessId } = created;
  if (!productBusinessId) throw new Error('保存商品失败');
  return { productBusinessId };
}

/** What was chosen may have been deleted while the form lay open. */
function assertChoicesStand(
  database: Database,
  { tenantId }: CatalogScope,
  { categoryId, suppliers = [] }: ProductSaveInput,
): void {
  const gone = [eq('tenant_id', tenantId), eq('is_deleted', true)] as const;
  if (categoryId && findOptionalById(database.collection(ProductCategory), categoryId, ...gone))
    throw new ValidationError('分类已删除，请重新选择');
  if (
    suppliers.some(({ supplierId }) => findOptionalById(database.collection(Supplier), supplierId, ...gone))
  )
    throw new ValidationError('供应商已删除，请重新选择');
}

export function requireSuccess(result: ProductCommandResult, fallback: string): ProductCommandSuccess {
  if (result.success) return result;
  const { message, code, userMessage } = result.error;
  throw new AppError(message || fallback, code, userMessage);
}

function toCreate(input: ProductSaveInput & { readonly code: string }): CreateProductPayload {
  const { requestId, code, specMode, suppliers } = input;
  return {
    productBusinessId: requestId,
    spu: { ...productFieldsOf(input), code, specMode, status: 'active' },
    skus: specMode === 'single' ? openingStockOf(input) : (input.skus ?? []).map(trimSpec),
    suppliers: suppliers && defaultFirst(suppliers).map((supplier) => toSupplierInput(input, supplier)),
    packConversion: input.packConversion ?? undefined,
  };
}

function toUpdate(
  database: Database,
  { tenantId, permissions }: CatalogScope,
  productBusinessId: string,
  input: ProductSaveInput & { readonly code: string | undefined },
): UpdateProductPayload {
  const product = findLatestByBusinessId(database, Product, tenantId, productBusinessId);
  if (!product) throw new AppError(`商品不存在: ${productBusinessId}`, 'SPU_NOT_FOUND', PRODUCT_GONE);
  const { code = product.code, suppliers } = input;
  // A user who may not see costs gets empty fields, and doesn't mean to clear them.
  const seesCosts = matchesPermission(permissions, PURCHASE_PRICE_PERMISSION);
  const fields = productFieldsOf(input);
  const skuChanges = toSkuChanges(database, tenantId, productBusinessId, seesCosts, input.skus);
  const {
    isPackPrice = product.is_pack_price,
    packConversion = fetchActiveProductUnitConversion(database, { tenantId, productBusinessId }),
  } = input;
  return {
    productBusinessId,
    spu: seesCosts ? fields : { ...fields, costPrice: undefined },
    rename: code === product.code ? undefined : { newCode: code },
    ...skuChanges,
    // Costs are read from the SKUs first, so a new cost of the product alone would change nothing.
    pricingPolicy: skuChanges.skuPriceUpdates.length > 0 ? undefined : { costCascade: 'when_uniform' },
    supplierUpdates:
      suppliers &&
      defaultFirst(suppliers).map((supplier) => {
        const { supplierPrice, ...terms } = toSupplierInput({ isPackPrice, packConversion }, supplier);
        return seesCosts && supplier.supplierPrice !== undefined ? { ...terms, supplierPrice } : terms;
      }),
    packConversion: input.packConversion,
  };
}

function productFieldsOf(input: ProductSaveInput) {
  const { images } = input;
  return {
    categoryId: input.categoryId,
    measureUnit: input.measureUnit,
    retailPrice: input.retailPrice,
    costPrice: input.costPrice,
    isPackPrice: input.isPackPrice,
    baseUnitName: input.baseUnitName,
    barcode: input.barcode,
    description: input.description,
    images: images && JSON.stringify(mediaReferenceSchema.array().parse(images)),
  };
}

function openingStockOf({ singleInitStock = 0, retailPrice, costPrice }: ProductSaveInput) {
  return singleInitStock > 0
    ? [{ ...DEFAULT_SPEC, retailPrice, costPrice, initialQty: singleInitStock }]
    : undefined;
}

/** Rows of the form that the product has no SKU for are new ones. */
function toSkuChanges(
  database: Database,
  tenantId: string,
  productBusinessId: string,
  seesCosts: boolean,
  rows: readonly ProductSaveSku[] = [],
): Required<Pick<UpdateProductPayload, 'skuPriceUpdates' | 'skuUpserts'>> {
  const stored = fetchNamedSkus(database, tenantId, [productBusinessId]);
  const changes = rows.map(({ businessId = '', ...row }) => {
    const { colorName, sizeName, retailPrice, costPrice } = trimSpec(row);
    // Two devices can have created one colour twice, so that several SKUs have the same names.
    const known =
      (businessId && findSkuForPriceUpdate(stored, { skuBusinessId: businessId })) ||
      findSkuForPriceUpdate(stored, { colorName, sizeName });
    const skuBusinessId = known?.sku.business_id;
    // A row for a new colour may find one that a colleague has just added: without a price it leaves the colleague's.
    const given = (price: MaybePrice): MaybePrice => (businessId ? price : (price ?? undefined));
    return {
      skuBusinessId,
      colorName,
      sizeName,
      retailPrice: given(retailPrice),
      costPrice: seesCosts ? given(costPrice) : undefined,
    };
  });
  return {
    skuPriceUpdates: changes.filter(
      ({ skuBusinessId, retailPrice, costPrice }) =>
        skuBusinessId !== undefined && (retailPrice !== undefined || costPrice !== undefined),
    ),
    skuUpserts: changes.filter(({ skuBusinessId }) => skuBusinessId === undefined),
  };
}

function trimSpec<Row extends ProductSaveSku>(row: Row): Row {
  return { ...row, colorName: row.colorName.trim(), sizeName: row.sizeName.trim() };
}

function defaultFirst(suppliers: readonly ProductSaveSupplier[]): ProductSaveSupplier[] {
  return suppliers.toSorted(
    (left, right) => Number(right.isDefault ?? false) - Number(left.isDefault ?? false),
  );
}

/** Ignores a price of 0, because an empty price field sends it. */
function toSupplierInput(
  { packConversion, isPackPrice = false }: Pick<ProductSaveInput, 'packConversion' | 'isPackPrice'>,
  { supplierId, supplierPrice }: ProductSaveSupplier,
): SupplierInput {
  return {
    supplierId,
    supplierPrice: supplierPrice || null,
    ...(packConversion && {
      isPackPrice,
      packRatio: packConversion.packRatio,
      packUnitName: packConversion.packUnitName,
    }),
  };
}
