import { type Database, eq, type Model, type RowOf } from '@marwinto/object-store';
import { normalizeStoredProductCode } from '@marwinto/shared/naming';
import type { SkuSpecNames } from '@marwinto/shared/sku';
import {
  assertCanWriteSyncTable,
  dbWriteTransaction,
  latestByTenant,
  type OfflineWritePermit,
  Product,
  ProductSupplier,
  type ProductUnitConversion,
} from '../database/index.ts';
import { readDefaultBaseUnit } from '../reads/index.ts';
import { fetchNamedSkus, type NamedSku } from '../sku-materialisation/index.ts';
import {
  assertBarcodeIsNoCode,
  assertCanChangePack,
  assertCodeIsFree,
  assertNoSystemProduct,
  assertValidPack,
  authorizeCommand,
  type ProductCommandContext,
  ProductCommandRefusal,
  type ProductCommandServices,
  type ProductCommandSuccess,
  productNotFound,
} from './commands.ts';
import {
  assertStorableProduct,
  hasSpuChanges,
  mergeSpuFields,
  NO_RETAIL_PRICE,
  prepareNextProductVersion,
  prepareNextSkuVersion,
  type SpuPatch,
  type SpuState,
  spuStateOf,
} from './heads.ts';
import {
  assertValidContext,
  assertValidProductBusinessId,
  assertValidSpuFields,
  assertValidSupplierInputs,
  getProductQuantityUnitEditError,
  validateProductBaseUnitFields,
} from './invariants.ts';
import { planRenamedSkus } from './rename-code.ts';
import { normalizeSkuPriceUpdates, type SkuPrices, type SkuPriceUpdate } from './sku-price-updates.ts';
import {
  assertValidSupplierLinks,
  completeSupplierList,
  prepareProductSupplierDiffOps,
  type SupplierInput,
} from './supplier-links.ts';
import {
  fetchActiveProductUnitConversion,
  type PackConversionInput,
  type PackConversionPatch,
  resolvePackConversionPatchOps,
} from './unit-conversions.ts';
import {
  type ProductUpdatePricingPolicy,
  planSkuUpdates,
  resolveProductUpdatePricingPolicy,
} from './update-plan.ts';

export interface UpdateProductPayload {
  readonly productBusinessId: string;
  /** The code has a field of its own. The measure unit is only compared: it never changes. */
  readonly spu: Omit<SpuPatch, 'code'> & { readonly measureUnit?: string | null | undefined };
  readonly rename?: { readonly newCode: string } | undefined;
  readonly skuPriceUpdates?: readonly SkuPriceUpdate[] | undefined;
  /** SKUs that the product doesn't have yet. */
  readonly skuUpserts?: readonly (SkuSpecNames & SkuPrices)[] | undefined;
  readonly pricingPolicy?: ProductUpdatePricingPolicy | undefined;
  /** All suppliers of the product, the usual one first. Without the list they stay as they are. */
  readonly suppliers?: readonly SupplierInput[] | undefined;
  /** Used in place of `suppliers`: the first becomes the usual one, and all others of the product stay as they are. */
  readonly supplierUpdates?: readonly SupplierInput[] | undefined;
  readonly packConversion?: PackConversionPatch;
}

export interface RenameProductCodePayload {
  readonly productBusinessId: string;
  readonly newCode: string;
  readonly spu?: UpdateProductPayload['spu'] | undefined;
}

/** An edit together with the product as it is and as it will be. */
interface ProductEdit extends UpdateProductPayload {
  readonly tenantId: string;
  readonly head: RowOf<Product>;
  readonly current: SpuState;
  readonly patch: SpuPatch;
  readonly next: SpuState;
  readonly existingPack: ProductUnitConversion | null;
}

/** The actions of the operation log, as users know them. */
const ACTIONS = { update_product: '编辑商品', rename_product_code: '重命名商品' } as const;

/** Stores all changes that a user has made to a product, or none. */
export async function handleUpdateProduct(
  services: ProductCommandServices,
  permit: OfflineWritePermit,
  context: ProductCommandContext,
  payload: UpdateProductPayload,
  action: keyof typeof ACTIONS = 'update_product',
): Promise<ProductCommandSuccess> {
  const { database, log } = services;
  const { tenantId, userId } = context;
  const { productBusinessId } = payload;
  const newCode = payload.rename && normalizeStoredProductCode(payload.rename.newCode);
  assertValidPayload(context, payload, ACTIONS[action]);
  return dbWriteTransaction(database, {
    authority: authorizeCommand(permit, context),
    writeSync: (_, tx) => {
      const edit = readEdit(database, tenantId, payload, newCode);
      assertCanBecome(edit);
      const { current, next } = edit;
      if (next.barcode !== current.barcode) {
        assertBarcodeIsNoCode(database, tenantId, next.barcode, productBusinessId);
      }
      const changes = [
        ...prepareHeadChange(database, context, edit),
        ...prepareSkuChanges(services, edit),
        ...prepareSupplierChanges(database, edit),
      ];
      const isPackPrice = edit.next.isPackPrice;
      tx.add(
        changes,
        resolvePackConversionPatchOps(database, { ...edit, existing: edit.existingPack, isPackPrice }),
      );
      if (changes.length > 0) {
        tx.add(
          log.prepareLogOp({
            tenantId,
            userId,
            operationType: 'update',
            module: 'product',
            action,
            resourceType: 'product',
            resourceId: productBusinessId,
          }),
        );
      }
      return { success: true, productBusinessId };
    },
  });
}

/** Changes the code of a product and of its SKUs. Their prices stay, whatever else changes on the product. */
export function handleRenameProductCode(
  services: ProductCommandServices,
  permit: OfflineWritePermit,
  context: ProductCommandContext,
  { productBusinessId, newCode, spu = {} }: RenameProductCodePayload,
): Promise<ProductCommandSuccess> {
  const pricingPolicy = { retailCascade: 'never', costCascade: 'never' } as const;
  const payload = { productBusinessId, spu, rename: { newCode }, pricingPolicy };
  return handleUpdateProduct(services, permit, context, payload, 'rename_product_code');
}

function assertValidPayload(
  context: ProductCommandContext,
  payload: UpdateProductPayload,
  action: string,
): void {
  const { productBusinessId, spu, packConversion } = payload;
  const suppliers = payload.suppliers ?? payload.supplierUpdates ?? [];
  const { permissions } = context;
  assertValidContext(context);
  assertValidProductBusinessId(productBusinessId);
  assertValidSpuFields(spu, false);
  assertValidSupplierInputs(suppliers);
  assertCanChangePack(permissions, packConversion);
  const { status } = spu;
  assertCanWriteSyncTable(permissions, {
    table: 'products',
    operation: 'update',
    record: { eventType: 'updated', status },
    label: status && action === ACTIONS.update_product ? '商品上下架' : action,
  });
  const touchesSkus =
    payload.rename ||
    payload.skuPriceUpdates?.length ||
    payload.skuUpserts?.length ||
    spu.retailPrice !== undefined ||
    spu.costPrice !== undefined;
  if (touchesSkus) {
    assertCanWriteSyncTable(permissions, {
      table: 'product_skus',
      operation: 'update',
      record: { eventType: 'updated' },
      label: `${action} SKU`,
    });
  }
  assertValidSupplierLinks(productBusinessId, suppliers);
}

function readEdit(
  database: Database,
  tenantId: string,
  payload: UpdateProductPayload,
  newCode: string | undefined,
): ProductEdit {
  const { productBusinessId } = payload;
  const product = latestByTenant(database, Product, tenantId, eq('business_id', productBusinessId)).first();
  if (!product) throw productNotFound(productBusinessId);
  const current = spuStateOf(product);
  const { retailPrice } = payload.spu;
  const patch = {
    ...payload.spu,
    code: newCode,
    retailPrice: retailPrice === null ? NO_RETAIL_PRICE : retailPrice,
  };
  const next = mergeSpuFields(current, patch);
  const existingPack = fetchActiveProductUnitConversion(database, { tenantId, productBusinessId });
  return { ...payload, tenantId, head: product.raw, current, patch, next, existingPack };
}

function assertCanBecome({ tenantId, current, patch, next, existingPack, ...edit }: ProductEdit): void {
  const { spu, packConversion = packOf(existingPack) } = edit;
  assertNoSystemProduct(current.code);
  const unitChange = { measureUnit: spu.measureUnit, isPackPrice: patch.isPackPrice };
  const unitError = getProductQuantityUnitEditError(current, unitChange, edit.packConversion);
  if (unitError) throw new ProductCommandRefusal(unitError.code, unitError.message);

  const baseUnit = { baseUnitName: patch.baseUnitName, measureUnit: current.measureUnit };
  const unitProblem = validateProductBaseUnitFields(baseUnit, undefined, readDefaultBaseUnit(tenantId));
  if (unitProblem) throw new ProductCommandRefusal('INVALID_BASE_UNIT', unitProblem);
  assertValidPack(tenantId, next, packConversion);
  const { axis1Label, axis2Label } = next;
  assertStorableProduct(next, { axis1Label, axis2Label, images: patch.images ?? undefined });
}

/** Copies the fields one by one, because they don't come along when a model is spread. */
function packOf(pack: ProductUnitConversion | null): PackConversionInput | undefined {
  return pack ? { packUnitName: pack.packUnitName, packRatio: pack.packRatio } : undefined;
}

function prepareHeadChange(
  database: Database,
  { permissions }: ProductCommandContext,
  { head, current, patch, next }: ProductEdit,
): Model[] {
  if (!hasSpuChanges(current, patch)) return [];
  // Goods that are off sale take another right, whatever changes about them.
  assertCanWriteSyncTable(permissions, {
    table: 'products',
    operation: 'update',
    record: { eventType: 'updated', status: next.status },
    label: '编辑已下架商品',
  });
  return [prepareNextProductVersion(database, head, { eventType: 'updated', updates: patch })];
}

function prepareSkuChanges({ database, skuPipeline }: ProductCommandServices, edit: ProductEdit): Model[] {
  const {
    tenantId,
    productBusinessId,
    head,
    current,
    next,
    spu,
    skuPriceUpdates = [],
    skuUpserts = [],
  } = edit;
  const { specMode } = current;
  const namedSkus = fetchNamedSkus(database, tenantId, [productBusinessId]);
  const skus = namedSkus.map(({ sku }) => sku);
  const updates = planSkuUpdates({
    skus,
    specMode,
    productPrices: spu,
    skuPrices: normalizeSkuPriceUpdates(namedSkus, skuPriceUpdates),
    nextSkuCodes: planRename(database, edit, namedSkus),
    pricingPolicy: resolveProductUpdatePricingPolicy(edit.pricingPolicy, {
      specMode,
      skuPriceUpdatesCount: skuPriceUpdates.length,
    }),
  });
  // New SKUs begin with the new code and take the new prices.
  const product = {
    id: head.id,
    code: next.code,
    cost_price: next.costPrice,
    retail_price: next.retailPrice,
    is_pack_price: next.isPackPrice,
  };
  const requests = skuUpserts.map(({ retailPrice = null, ...sku }) => ({
    ...sku,
    retailPrice,
    productBusinessId,
    product,
  }));
  return [
    ...skus
      .filter((sku) => updates.has(sku.business_id))
      .map((sku) =>
        prepareNextSkuVersion(database, sku, { eventType: 'updated', updates: updates.get(sku.business_id) }),
      ),
    ...skuPipeline.prepare(tenantId, requests).ops,
  ];
}

function planRename(
  database: Database,
  { tenantId, productBusinessId, current, next }: ProductEdit,
  skus: readonly NamedSku[],
): ReadonlyMap<string, string> {
  if (next.code === current.code) return new Map();
  assertCodeIsFree(database, tenantId, next.code, productBusinessId);
  const rename = { productBusinessId, oldCode: current.code, newCode: next.code };
  return planRenamedSkus(database, tenantId, skus, rename);
}

function prepareSupplierChanges(database: Database, edit: ProductEdit): Model[] {
  const { tenantId, productBusinessId, suppliers, supplierUpdates } = edit;
  if (!suppliers && !supplierUpdates) return [];
  const ofProduct = eq('product_business_id', productBusinessId);
  const links = latestByTenant(database, ProductSupplier, tenantId, ofProduct).rows();
  const target = suppliers ?? completeSupplierList(links, supplierUpdates ?? []);
  return prepareProductSupplierDiffOps(database, { tenantId, productBusinessId }, links, target);
}
