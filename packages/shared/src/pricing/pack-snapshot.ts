import {
  isContinuousLineSnapshot,
  type LinePackFields,
  type ProductMeasureFields,
  resolveContinuousUnitInput,
} from '../units/measure-units.ts';

/**
 * How a document line was counted when it was written, so that it can be shown, printed and reversed in the
 * same denomination whatever becomes of the product.
 */
export interface PackDetailFields {
  readonly isPackPrice: boolean;
  readonly packRatio: number | null;
  /** The pack unit; for a product sold by measure, the symbol of its measure unit. */
  readonly packUnitName: string | null;
}

function measuredLineFields(symbol: string): PackDetailFields {
  return { isPackPrice: false, packRatio: null, packUnitName: symbol };
}

export function buildPackDetailFieldsFromSnapshot(snapshot: LinePackFields): PackDetailFields {
  return {
    isPackPrice: snapshot.isPackPrice ?? false,
    packRatio: snapshot.packRatio ?? null,
    packUnitName: snapshot.packUnitName ?? null,
  };
}

export function buildPackDetailFields(params: LinePackFields & ProductMeasureFields): PackDetailFields {
  const unit = resolveContinuousUnitInput(params.measureUnit);
  return unit === undefined ? buildPackDetailFieldsFromSnapshot(params) : measuredLineFields(unit.symbol);
}

/** `buildPackDetailFields` for callers that hold the product and so must pass its measure unit. */
export function buildPackDetailFieldsForProduct(
  params: LinePackFields & { readonly measureUnit: string | null | undefined },
): PackDetailFields {
  return buildPackDetailFields(params);
}

/**
 * The snapshot to write for a line, checked against its product. A `measureUnit` of null says that the product
 * is counted in pieces; undefined says that the product isn't known, and the line's own fields are trusted.
 */
export function normalizeAndValidateLinePackSnapshot(
  params: LinePackFields & ProductMeasureFields,
): PackDetailFields {
  const measureUnit = params.measureUnit?.trim() === '' ? null : params.measureUnit;
  if (measureUnit != null) return checkMeasuredLine(measureUnit, params.packUnitName);

  const snapshot = buildPackDetailFieldsFromSnapshot(params);
  if (measureUnit === null && isContinuousLineSnapshot(snapshot)) {
    throw new Error('按件商品的单据行不能使用连续计量单位快照');
  }
  return snapshot;
}

function checkMeasuredLine(measureUnit: string, lineUnitName: string | null | undefined): PackDetailFields {
  const unit = resolveContinuousUnitInput(measureUnit);
  if (unit === undefined) throw new Error('商品计量单位无效');
  if (lineUnitName?.trim() && resolveContinuousUnitInput(lineUnitName) !== unit) {
    throw new Error('单据行的计量单位与商品档案不一致');
  }
  return measuredLineFields(unit.symbol);
}
