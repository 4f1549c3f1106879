/*
 * Decides whether a product head may replace the stored one, and whether a product agrees with its
 * pack conversions. Both evaluators work on facts that the caller has gathered and return a
 * verdict instead of throwing. The head check first merges the incoming fields over the stored
 * ones, then looks for forbidden changes, then judges the merged result. The pack check runs its
 * rules in a fixed order and reports the first one broken, so a caller sees one refusal at a time.
 */
import { SYNC_ERROR_CODES } from '../errors/sync-codes.ts';
import { PACK_PRICE_REQUIRES_CONVERSION_MESSAGE } from '../pricing/pack-display.ts';
import { PACK_CONVERSION_DELETE_BLOCKED_MESSAGE } from '../tenant/feature-settings.ts';
import { isSameBaseOrPackUnitExact, resolveProductBaseUnit } from '../units/base-units.ts';
import { hasValidProductQuantityUnit, isSameProductQuantityUnit } from '../units/measure-units.ts';
import { isValidPackRatio } from '../units/pack.ts';
import { INVALID_MEASURED_PRODUCT_MESSAGE } from '../validation/input-schemas.ts';

type Text = string | null | undefined;

export interface ProductHeadUnits {
  readonly measureUnit?: Text;
  readonly specMode?: Text;
  readonly isPackPrice?: boolean | null | undefined;
  readonly isDeleted?: boolean | null | undefined;
}

export type ProductHeadTransition =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly code: typeof SYNC_ERROR_CODES.FIELD_TYPE_INVALID;
      readonly field: 'measureUnit' | 'specMode';
      readonly message: string;
    };

/**
 * A product counts in one unit and has one spec mode for life. A field that the incoming head leaves out keeps its
 * value; an empty measure unit means pieces.
 */
export function evaluateProductHeadTransition({
  currentHead,
  incoming,
}: {
  readonly currentHead?: ProductHeadUnits | null | undefined;
  readonly incoming: ProductHeadUnits;
}): ProductHeadTransition {
  // A deletion passes before any comparison, so a deleted row that comes with measureUnit null
  // isn't refused as a change from kilograms to pieces.
  if (incoming.isDeleted === true) return { ok: true };
  // Only undefined keeps the stored value; null and '' overwrite it. With kg stored, an incoming
  // {} gives kg and passes, while { measureUnit: '' } gives null, meaning pieces, and is refused
  // below.
  const next = {
    measureUnit:
      (incoming.measureUnit === undefined ? currentHead?.measureUnit : incoming.measureUnit) || null,
    specMode: incoming.specMode === undefined ? currentHead?.specMode : incoming.specMode,
    isPackPrice: incoming.isPackPrice === undefined ? currentHead?.isPackPrice : incoming.isPackPrice,
  };
  // A deleted head locks nothing, although its values have already filled the gaps in next.
  if (currentHead && !currentHead.isDeleted) {
    if (!isSameProductQuantityUnit({ measureUnit: currentHead.measureUnit || null }, next)) {
      return refuseHead('measureUnit', '商品建档后不能修改基础数量单位，请新建商品');
    }
    // Modes are compared only when both sides name one, so a head without a mode can still take
    // its first.
    if (currentHead.specMode && next.specMode && currentHead.specMode !== next.specMode) {
      return refuseHead('specMode', '商品 specMode 创建后不可修改');
    }
  }
  // Without a spec mode the merged head can't be judged as a whole, so { measureUnit: 'kg',
  // isPackPrice: true } passes until a mode is known.
  if (next.specMode && !hasValidProductQuantityUnit(next)) {
    return refuseHead('measureUnit', INVALID_MEASURED_PRODUCT_MESSAGE);
  }
  return { ok: true };
}

/**
 * Refusals share one code, and two of them also share the field measureUnit, so only the message
 * tells a changed unit from an invalid one.
 */
function refuseHead(field: 'measureUnit' | 'specMode', message: string): ProductHeadTransition {
  return { ok: false, code: SYNC_ERROR_CODES.FIELD_TYPE_INVALID, field, message };
}

export interface PackConversion {
  readonly id: string;
  readonly packUnitName?: Text;
  readonly packRatio?: number | null | undefined;
}

export interface ProductPackFacts {
  readonly product?:
    | {
        readonly businessId?: Text;
        readonly isDeleted?: boolean | null | undefined;
        readonly isPackPrice?: boolean | null | undefined;
        readonly measureUnit?: Text;
        readonly baseUnitName?: Text;
      }
    | null
    | undefined;
  readonly activeConversions: readonly PackConversion[];
  /** The tenant's default base unit. */
  readonly defaultBaseUnit?: Text;
  /** The same write deletes a conversion of the product. */
  readonly hasDeletedConversionInBatch?: boolean | undefined;
  /** Blames a collision of names on the product's base unit in place of the conversion's pack unit. */
  readonly preferProductTargetOnNameCollision?: boolean | undefined;
}

export type ProductPackVerdict = { readonly ok: true } | ProductPackRefusal;

/**
 * conversionId is set for a measured product and for a name collision, even when the collision is
 * blamed on the product. The two pack price refusals leave it out, because no single conversion is
 * at fault.
 */
export interface ProductPackRefusal {
  readonly ok: false;
  readonly kind:
    | 'continuous_measure_disallow_conversion'
    | 'pack_conversion_delete_blocked'
    | 'pack_price_requires_conversion'
    | 'unit_name_collision';
  /** The record to correct. */
  readonly target: 'product' | 'conversion';
  readonly code: typeof SYNC_ERROR_CODES.CAUSALITY_CONFLICT | typeof SYNC_ERROR_CODES.FIELD_TYPE_INVALID;
  readonly message: string;
  readonly field?: 'isPackPrice' | 'baseUnitName' | 'packUnitName';
  readonly conversionId?: string;
}

export function evaluateProductPackConversionInvariant(facts: ProductPackFacts): ProductPackVerdict {
  const { product, activeConversions } = facts;
  if (!product || product.isDeleted) return { ok: true };
  const [conversion] = activeConversions;
  // Any conversion is refused here, whatever its ratio. The first in the list is the one reported,
  // so the caller's order decides which id comes back.
  if (product.measureUnit && conversion) {
    return {
      ok: false,
      kind: 'continuous_measure_disallow_conversion',
      target: 'conversion',
      code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
      message: '非按件商品不能设置包装换算',
      conversionId: conversion.id,
    };
  }
  return requirePackConversion(facts) ?? findNameCollision(facts) ?? { ok: true };
}

function requirePackConversion(facts: ProductPackFacts): ProductPackRefusal | undefined {
  if (facts.product?.isPackPrice !== true) return undefined;
  // One valid ratio is enough. A lone conversion with ratio 1 doesn't count, so the pack price is
  // refused as if there were none.
  if (facts.activeConversions.some(({ packRatio }) => isValidPackRatio(packRatio))) return undefined;
  const code = SYNC_ERROR_CODES.CAUSALITY_CONFLICT;
  // The flag doesn't cause the refusal, it only picks which record to blame. Deleting one of two
  // valid conversions never gets here.
  if (facts.hasDeletedConversionInBatch) {
    return {
      ok: false,
      kind: 'pack_conversion_delete_blocked',
      target: 'conversion',
      code,
      message: PACK_CONVERSION_DELETE_BLOCKED_MESSAGE,
    };
  }
  return {
    ok: false,
    kind: 'pack_price_requires_conversion',
    target: 'product',
    code,
    field: 'isPackPrice',
    message: PACK_PRICE_REQUIRES_CONVERSION_MESSAGE,
  };
}

function findNameCollision(facts: ProductPackFacts): ProductPackRefusal | undefined {
  const defaultUnit = facts.defaultBaseUnit ?? undefined;
  const { unitName } = resolveProductBaseUnit(facts.product?.baseUnitName, { defaultUnit });
  // The first match is reported. Blank pack names are passed over, and ' 件 ' matches the base unit
  // 件 despite its spaces.
  const conversion = facts.activeConversions.find(({ packUnitName }) =>
    isSameBaseOrPackUnitExact(packUnitName, unitName),
  );
  if (!conversion) return undefined;
  const refusal = {
    ok: false,
    kind: 'unit_name_collision',
    code: SYNC_ERROR_CODES.FIELD_TYPE_INVALID,
    conversionId: conversion.id,
  } as const;
  return facts.preferProductTargetOnNameCollision
    ? { ...refusal, target: 'product', field: 'baseUnitName', message: '基本单位不能与包装单位重名' }
    : { ...refusal, target: 'conversion', field: 'packUnitName', message: '包装单位不能与基本单位重名' };
}
