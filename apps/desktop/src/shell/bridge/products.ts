import type {
  ProductArchiveFilter,
  ProductBatchInput,
  ProductOperations,
  ProductSaveInput,
  ProductSaveSku,
  ProductSaveSupplier,
} from '@marwinto/shared/bridge';
import { mediaReferenceSchema } from '@marwinto/shared/server-api';
import { z } from 'zod';
import type { CatalogRuns } from '../catalog-scope/index.ts';
import { suggestProductNamesInSession } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import { amountSchema, idSchema, idsSchema, keywordSchema, textSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const specModeSchema = z.enum(['single', 'multi']);
const priceSchema = amountSchema.nullable().optional();
const clearableSchema = textSchema.nullable().optional();

const skuSchema = recordOf<ProductSaveSku>({
  businessId: idSchema.optional(),
  colorName: textSchema,
  sizeName: textSchema,
  retailPrice: priceSchema,
  costPrice: priceSchema,
  initialQty: amountSchema.optional(),
});

const supplierSchema = recordOf<ProductSaveSupplier>({
  supplierId: idSchema,
  supplierPrice: priceSchema,
  isDefault: z.boolean().optional(),
});

const productSchema = recordOf<ProductSaveInput>({
  businessId: idSchema.optional(),
  code: textSchema,
  barcode: clearableSchema,
  categoryId: clearableSchema,
  measureUnit: clearableSchema,
  specMode: specModeSchema,
  retailPrice: priceSchema,
  costPrice: priceSchema,
  isPackPrice: z.boolean().optional(),
  baseUnitName: clearableSchema,
  packConversion: z.object({ packRatio: amountSchema, packUnitName: textSchema }).nullable().optional(),
  singleInitStock: amountSchema.optional(),
  skus: z.array(skuSchema).optional(),
  suppliers: z.array(supplierSchema).optional(),
  images: z.array(mediaReferenceSchema).optional(),
  description: clearableSchema,
});

const archiveFilterSchema = recordOf<ProductArchiveFilter>({
  keyword: textSchema,
  status: z.enum(['active', 'inactive']),
  categoryId: idSchema.optional(),
  onlyWithStock: z.boolean().optional(),
  cursor: textSchema.optional(),
});

const batchSchema = recordOf<ProductBatchInput>({
  ids: idsSchema,
  operation: z.enum(['active', 'inactive', 'delete']),
  confirmation: textSchema.optional(),
});

const excluded = { excludeProductBusinessId: idSchema.optional() };

export function productOperations(
  catalog: CatalogClient,
  runs: CatalogRuns,
  session: DesktopSession,
): Served<ProductOperations> {
  return {
    listProducts: {
      input: z.tuple([keywordSchema]),
      serve: (keyword) => catalog.run('listProducts', { keyword }),
    },
    saveProduct: {
      input: z.tuple([productSchema]),
      serve: (input) => catalog.run('saveProduct', { input }),
    },
    deleteProduct: {
      input: z.tuple([idSchema]),
      serve: (productBusinessId) => catalog.run('deleteProduct', { productBusinessId }),
    },
    deleteProductWithZeroing: {
      input: z.tuple([idSchema]),
      // The rights are those that the server has confirmed, never the page's.
      serve: (productBusinessId) =>
        catalog.run('deleteProductWithZeroing', () => ({
          productBusinessId,
          ...runs.getShopPermissionsContext(),
        })),
    },
    archiveProductPage: {
      input: z.tuple([archiveFilterSchema]),
      serve: (filter) => catalog.run('archiveProductPage', filter),
    },
    batchProductPage: {
      input: z.tuple([archiveFilterSchema]),
      serve: (filter) => catalog.run('batchProductPage', filter),
    },
    batchProducts: {
      input: z.tuple([batchSchema]),
      serve: (input) => catalog.run('batchProducts', input),
    },
    checkProductCodeConflict: {
      input: z.tuple([z.object({ code: textSchema, ...excluded })]),
      serve: (input) => catalog.run('checkProductCodeConflict', input),
    },
    checkProductBarcodeConflict: {
      input: z.tuple([z.object({ barcode: textSchema, ...excluded })]),
      serve: (input) => catalog.run('checkProductBarcodeConflict', input),
    },
    productSalesQuantity: {
      input: z.tuple([idSchema]),
      serve: (productId) => catalog.run('productSalesQuantity', { productId }),
    },
    suggestProductNames: {
      input: z.tuple([textSchema]),
      serve: async (code) => {
        const existing = await catalog.run('nameSuggestionContext', { code });
        return await suggestProductNamesInSession(session.createMediaAiHost(), code, existing);
      },
    },
  };
}
