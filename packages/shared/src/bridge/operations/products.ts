import { z } from 'zod';
import { mediaReferenceSchema } from '../../server-api/media.ts';
import type {
  AdminProductRecord,
  AttributeSuggestions,
  ProductArchiveFilter,
  ProductArchivePage,
  ProductBarcodeMatch,
  ProductBatchInput,
  ProductBatchPage,
  ProductBatchResult,
  ProductCodeConflict,
  ProductSalesQuantity,
  ProductSaveInput,
  ProductSaveSku,
  ProductSaveSupplier,
  SavedProduct,
} from '../products.ts';
import { amountSchema, countSchema, idSchema, idsSchema, nothingSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell, read, write } from './row.ts';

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
  requestId: z.uuid().optional(),
  code: textSchema.optional(),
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
  limit: countSchema.optional(),
});

const batchSchema = recordOf<ProductBatchInput>({
  ids: idsSchema,
  operation: z.enum(['active', 'inactive', 'delete']),
  confirmation: textSchema.optional(),
});

const excluded = { excludeProductBusinessId: idSchema.optional() };

export const PRODUCT_OPERATIONS = {
  /** Colours and sizes that are often bought. */
  attributeSuggestions: read<() => AttributeSuggestions>(nothingSchema),
  saveProduct: write<(input: ProductSaveInput) => SavedProduct>(z.tuple([productSchema]), {
    isRepeatable: true,
  }),
  /** A product as it is now, whether or not it is on sale. */
  readProduct: read<(productBusinessId: string) => AdminProductRecord | null>(z.tuple([idSchema])),
  deleteProduct: write<(productBusinessId: string) => void>(z.tuple([idSchema])),
  /** Sets the stock of all shops to zero first. */
  deleteProductWithZeroing: byShell<(productBusinessId: string) => void>(z.tuple([idSchema])),
  archiveProductPage: read<(filter: ProductArchiveFilter) => ProductArchivePage>(
    z.tuple([archiveFilterSchema]),
  ),
  batchProductPage: read<(filter: ProductArchiveFilter) => ProductBatchPage>(z.tuple([archiveFilterSchema])),
  batchProducts: write<(input: ProductBatchInput) => ProductBatchResult>(z.tuple([batchSchema])),
  checkProductCodeConflict: read<
    (input: {
      readonly code: string;
      readonly excludeProductBusinessId?: string;
    }) => ProductCodeConflict | null
  >(z.tuple([z.object({ code: textSchema, ...excluded })])),
  checkProductBarcodeConflict: read<
    (input: {
      readonly barcode: string;
      readonly excludeProductBusinessId?: string;
    }) => readonly ProductBarcodeMatch[]
  >(z.tuple([z.object({ barcode: textSchema, ...excluded })])),
  productSalesQuantity: read<(productId: string) => ProductSalesQuantity>(z.tuple([idSchema])),
  suggestProductNames: byShell<(code: string) => readonly string[]>(z.tuple([textSchema])),
};
