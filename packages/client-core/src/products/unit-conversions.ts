import { type Database, eq, sortBy } from '@marwinto/object-store';
import { assertCanDeleteProductUnitConversion } from '@marwinto/shared/tenant';
import { isValidPackRatio } from '@marwinto/shared/units';
import { ProductUnitConversion } from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';
import type { ProductKey } from './heads.ts';

export interface PackConversionInput {
  readonly packUnitName: string;
  readonly packRatio: number;
}

/** Null takes the pack away from the product, nothing leaves it. */
export type PackConversionPatch = PackConversionInput | null | undefined;

export interface PackConversionChange extends ProductKey {
  readonly existing: ProductUnitConversion | null;
  /** Whether the product is priced by the pack once the write is stored. */
  readonly isPackPrice: boolean;
  readonly packConversion?: PackConversionPatch;
}

export function fetchActiveProductUnitConversion(
  database: Database,
  { tenantId, productBusinessId }: ProductKey,
): ProductUnitConversion | null {
  return database
    .collection(ProductUnitConversion)
    .query(
      eq('tenant_id', tenantId),
      eq('product_business_id', productBusinessId),
      eq('is_deleted', false),
      sortBy('last_modified', 'desc'),
    )
    .first();
}

export function resolvePackConversionPatchOps(
  database: Database,
  { packConversion, ...change }: PackConversionChange,
): ProductUnitConversion[] {
  if (packConversion === undefined) return [];
  if (packConversion === null) {
    return prepareProductUnitConversionDeleteOps(change.existing, change.isPackPrice);
  }
  return prepareProductUnitConversionUpsertOps(database, { ...change, input: packConversion });
}

/** Undefined for an input that is no pack. */
export function readPackConversion(input: PackConversionPatch): PackConversionInput | undefined {
  const packUnitName = input?.packUnitName.trim();
  return packUnitName && isValidPackRatio(input?.packRatio)
    ? { packUnitName, packRatio: input.packRatio }
    : undefined;
}

export function prepareProductUnitConversionUpsertOps(
  database: Database,
  {
    tenantId,
    productBusinessId,
    existing,
    input,
  }: Omit<PackConversionChange, 'isPackPrice' | 'packConversion'> & {
    readonly input: PackConversionInput;
  },
): ProductUnitConversion[] {
  const conversion = readPackConversion(input);
  if (!conversion) return [];
  const pack = { ...conversion, isDeleted: false };
  if (!existing)
    return [prepareNewRow(database, ProductUnitConversion, { tenantId, productBusinessId, ...pack })];
  return [
    existing.prepareUpdate((row) => {
      Object.assign(row, pack);
    }),
  ];
}

function prepareProductUnitConversionDeleteOps(
  existing: ProductUnitConversion | null,
  isPackPrice: boolean,
): ProductUnitConversion[] {
  if (!existing) return [];
  assertCanDeleteProductUnitConversion(isPackPrice);
  return [
    existing.prepareUpdate((row) => {
      row.isDeleted = true;
    }),
  ];
}
