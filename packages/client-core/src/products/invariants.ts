/*
 * Checks product commands before they are written and turns each broken rule into an error or a
 * description of the fault. The assertions on context, ids, fields and supplier entries go through
 * one helper and throw `InvariantViolationError` at the first fault. The checks of base units and
 * of edits return a fault instead, so the caller decides how to report it, and `undefined` means
 * that they found none. The check on measured products throws a `ValidationError`. Nothing here
 * reads or changes stored data.
 */
import type { MaybePrice } from '@marwinto/shared/pricing';
import {
  hasValidProductQuantityUnit,
  isSameBaseOrPackUnitExact,
  isSameProductQuantityUnit,
  MEASURE_DIMENSION_LABELS,
  type MeasureDimension,
  resolveContinuousUnitInput,
  resolveProductBaseUnit,
  validateBaseUnitName,
} from '@marwinto/shared/units';
import { INVALID_MEASURED_PRODUCT_MESSAGE } from '@marwinto/shared/validation';
import { evaluateProductHeadTransition, type ProductHeadUnits } from '@marwinto/shared/write-policy';
import { ValidationError } from '../database/index.ts';
import type { PackConversionPatch } from './unit-conversions.ts';

/** Commands come from outside, so what their types promise is checked again. */
export class InvariantViolationError extends Error {
  override readonly name = 'InvariantViolationError';
  /**
   * Tells the rules apart for calling code, while the message is worded for the user. Several
   * checks may share one code, as the retail and cost prices do with `INVALID_PRICE`.
   */
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const VALID_STATUS_VALUES = ['active', 'inactive'] as const;

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/**
 * This returns plain `void` and is no type assertion, so TypeScript narrows nothing after a call.
 * Code that follows a check must still handle the types it had before. The message is built by the
 * caller even when the check holds.
 */
function assertInvariant(holds: boolean, code: string, message: string): void {
  if (!holds) throw new InvariantViolationError(code, message);
}

export function assertValidContext(context: {
  readonly tenantId?: unknown;
  readonly userId?: unknown;
}): void {
  assertInvariant(isText(context.tenantId), 'INVALID_TENANT_ID', 'tenantId 必须是非空字符串');
  assertInvariant(isText(context.userId), 'INVALID_USER_ID', 'userId 必须是非空字符串');
}

export function assertValidProductBusinessId(productBusinessId: unknown): void {
  assertInvariant(
    isText(productBusinessId),
    'INVALID_PRODUCT_BUSINESS_ID',
    'productBusinessId 必须是非空字符串',
  );
}

export interface CheckedSpuFields extends ProductHeadUnits {
  readonly code?: string | null | undefined;
  readonly status?: string | null | undefined;
  readonly retailPrice?: MaybePrice;
  readonly costPrice?: MaybePrice;
  readonly baseUnitName?: string | null | undefined;
}

/**
 * Creation and update have opposite rules for `specMode`: it is required in the first and must be
 * absent in the second. An update that repeats the stored value is refused as well, and so is
 * null, because only `undefined` counts as absent.
 */
export function assertValidSpuFields(spu: CheckedSpuFields, isCreate: boolean): void {
  const { specMode, status, retailPrice, costPrice } = spu;
  if (isCreate) {
    assertInvariant(isText(spu.code), 'MISSING_REQUIRED_FIELD', '创建商品时 code 为必填字段');
    assertInvariant(
      specMode === 'single' || specMode === 'multi',
      'INVALID_SPEC_MODE',
      `创建商品时 specMode 必须为 'single' 或 'multi'，收到: ${specMode}`,
    );
  } else {
    assertInvariant(specMode === undefined, 'IMMUTABLE_SPEC_MODE', '商品 specMode 创建后不可修改');
  }
  // Null and `undefined` pass, so a patch may leave the status out. An empty string is neither and
  // is refused.
  assertInvariant(
    status == null || VALID_STATUS_VALUES.some((valid) => valid === status),
    'INVALID_STATUS',
    `status 必须是 ${VALID_STATUS_VALUES.join(' 或 ')}，收到: ${status}`,
  );
  // A price of 0 is valid, and an absent or null price isn't compared at all.
  assertInvariant(!(retailPrice != null && retailPrice < 0), 'INVALID_PRICE', '零售价不能为负数');
  assertInvariant(!(costPrice != null && costPrice < 0), 'INVALID_PRICE', '成本价不能为负数');
  // This judges the whole product, which is known at creation. A patch may hold a part of the
  // fields, so an update skips the check; `getProductQuantityUnitEditError` judges a patch
  // together with the current head.
  assertInvariant(
    !isCreate || hasValidProductQuantityUnit(spu),
    'INVALID_WEIGHT_UNIT',
    '称重商品必须有合法重量单位、采用单规格且不使用包装换算',
  );
}

export function assertValidSupplierInputs(
  suppliers: readonly { readonly supplierId?: unknown; readonly supplierPrice?: unknown }[] = [],
): void {
  suppliers.forEach(({ supplierId, supplierPrice }, index) => {
    // Positions are counted from 1 for the user, so the entry at index 0 is reported as item 1.
    const entry = `供应商列表第 ${index + 1} 项的`;
    assertInvariant(isText(supplierId), 'INVALID_SUPPLIER_ID', `${entry} supplierId 无效`);
    // The price may be absent, but when present it must be a number: the text '5' is refused,
    // while 0 passes.
    const isPrice = supplierPrice == null || (typeof supplierPrice === 'number' && supplierPrice >= 0);
    assertInvariant(isPrice, 'INVALID_SUPPLIER_PRICE', `${entry}价格必须是非负数`);
  });
}

export function assertValidBatchIds(productBusinessIds: readonly unknown[] | undefined): void {
  assertInvariant(!!productBusinessIds?.length, 'EMPTY_BATCH_IDS', '批量操作的商品列表不能为空');
  // The line above has already thrown for an absent list. The `?.` stays because the compiler
  // can't conclude that from the call.
  productBusinessIds?.forEach((id, index) => {
    const message = `批量操作列表第 ${index + 1} 项的 productBusinessId 无效`;
    assertInvariant(isText(id), 'INVALID_BATCH_ID', message);
  });
}

/** Describes the fault of a product's base unit in the user's words. */
export function validateProductBaseUnitFields(
  {
    baseUnitName,
    measureUnit,
  }: { readonly baseUnitName?: string | null | undefined; readonly measureUnit?: string | null | undefined },
  packUnitName: string | null | undefined,
  defaultUnit: string,
): string | undefined {
  // The name is validated where one is given. Without one, a measured product has nothing to
  // check, and a counted product goes on with the default unit.
  if (baseUnitName != null) {
    if (measureUnit) return '连续计量商品不能设置离散基本单位';
    const verdict = validateBaseUnitName(baseUnitName);
    if (!verdict.ok) return verdict.error;
  }
  // The comparison uses the unit that the product will end up with, not the one that was typed.
  // With no base unit given, a default of 件 and a pack unit of 件, the names clash although the
  // user entered just one of them.
  const { unitName } = resolveProductBaseUnit(baseUnitName, { defaultUnit });
  const isTaken = !measureUnit && isSameBaseOrPackUnitExact(unitName, packUnitName);
  return isTaken ? '基本单位不能与包装单位重名' : undefined;
}

export interface ProductEditError {
  readonly code: string;
  readonly message: string;
}

/** A product keeps the unit in which its stock is counted. */
export function getProductQuantityUnitEditError(
  current: ProductHeadUnits,
  patch: ProductHeadUnits,
  packConversion?: PackConversionPatch,
): ProductEditError | undefined {
  const verdict = evaluateProductHeadTransition({ currentHead: current, incoming: patch });
  // The unit after the edit. An `undefined` in the patch leaves the current unit in place, while
  // null removes it, so `??` would be wrong here.
  const measureUnit = patch.measureUnit === undefined ? current.measureUnit : patch.measureUnit;
  // A permitted change of the head isn't enough: a product that is measured after the edit can't
  // take a pack conversion, which the transition isn't told about.
  if (verdict.ok) {
    return measureUnit && packConversion
      ? { code: 'INVALID_MEASURE_UNIT', message: INVALID_MEASURED_PRODUCT_MESSAGE }
      : undefined;
  }
  const { field, message } = verdict;
  if (field === 'specMode') return { code: 'IMMUTABLE_SPEC_MODE', message };
  // When the unit stays the same, the refusal has another cause than a change of unit, and the
  // code says so.
  const isSameUnit = isSameProductQuantityUnit(current, { measureUnit });
  return { code: isSameUnit ? 'INVALID_MEASURE_UNIT' : 'PRODUCT_QUANTITY_UNIT_IMMUTABLE', message };
}

function formatMeasureProductCreationBlockedMessage(dimension: MeasureDimension | undefined): string {
  const label = dimension ? MEASURE_DIMENSION_LABELS[dimension] : '计量';
  return `租户已关闭${label}功能，无法新建${label}商品。已填写的内容已保留。`;
}

export function assertMeasureProductCreationEnabled(
  enabledDimensions: readonly MeasureDimension[],
  measureUnit: string,
): void {
  // A unit that isn't recognised has no dimension and therefore falls through to the error, which
  // then uses the general label 计量.
  const dimension = resolveContinuousUnitInput(measureUnit)?.dimension;
  if (dimension && enabledDimensions.includes(dimension)) return;
  throw new ValidationError(formatMeasureProductCreationBlockedMessage(dimension));
}
