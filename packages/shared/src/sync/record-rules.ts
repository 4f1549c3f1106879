/*
 * Checks products, stock movements, settlement allocations and customer asset flows for rules that
 * tie several fields together or narrow a single one. A validator gets the record and a callback,
 * passes the callback a path and a message for what it finds, and returns nothing. Field values
 * are unknown here, so they are narrowed or read as numbers before they are compared. Larger
 * validators hand the record on to private checks, and the order of those calls is the order of
 * the issues. No state is kept between records.
 */
import { z } from 'zod';
import { uuidSchema } from '../fields/fields.ts';
import {
  isSettlementAllocationAction,
  isSettlementAllocationAmountSignValid,
  isSettlementAllocationDirection,
  isSettlementAllocationSourceConsistent,
  isSettlementAllocationSourceType,
  SETTLEMENT_ALLOCATION_ACTIONS,
  SETTLEMENT_ALLOCATION_CLIENT_ORIGIN,
  SETTLEMENT_ALLOCATION_DIRECTIONS,
} from '../finance/allocation-keys.ts';
import {
  isActiveCustomerAssetType,
  isCustomerAssetType,
  resolveCustomerAssetWriteRule,
  validateAssetFlowDelta,
} from '../finance/customer-asset-types.ts';
import { hasQuantityPrecision, QUANTITY_DECIMAL_PLACES } from '../money/quantity.ts';
import { mediaReferenceSchema } from '../server-api/media.ts';
import { hasDuplicateSpecAxisLabels } from '../sku/spec-axis-labels.ts';
import {
  getSettlementAllocationDirectionForOrderTable,
  SETTLEMENT_ALLOCATION_ORDER_TABLE_LIST,
} from '../tables/manifest.ts';
import { SPEC_AXIS_LABEL_MAX_LENGTH } from '../tenant/feature-settings.ts';
import { textOf } from '../text/values.ts';
import { validateBaseUnitName } from '../units/base-units.ts';
import { hasValidProductQuantityUnit } from '../units/measure-units.ts';
import { INBOUND_TYPES, OUTBOUND_TYPES } from '../vocabulary/codes.ts';
import { readWireNumber } from './field-limits.ts';
import type { SyncRecord } from './payload.ts';

/** The rules of single tables, beyond the types of their fields. Each reports all that it finds. */

export type ReportRecordIssue = (path: PropertyKey | readonly PropertyKey[], message: string) => void;
/**
 * A rule refuses a record by calling addIssue and by no return value; one that ends without a call
 * has accepted it.
 */
export type RecordRule = (record: SyncRecord, addIssue: ReportRecordIssue) => void;

/**
 * An empty list passes. Too many images give an issue on the list itself, with an empty path.
 */
const productImagesSchema = z.array(mediaReferenceSchema).max(1, '商品最多只能上传1张图片');

/**
 * Blank text counts as missing, while 0 and false count as present: '  ' gives false, 0 gives
 * true.
 */
export function hasMeaningfulValue(value: unknown): boolean {
  return typeof value === 'string' ? value.trim() !== '' : value != null;
}

export function isUuid(value: unknown): boolean {
  return uuidSchema.safeParse(value).success;
}

/**
 * Text is quoted so that a message tells "5" from 5.
 */
export function formatInvalidValueForMessage(value: unknown): string {
  if (value === '') return 'empty string';
  if (typeof value === 'string') return `"${value}"`;
  // Objects must not reach String(): one like { toString: 1 } can't be converted and would throw
  // in the middle of a message.
  if (typeof value !== 'object' || value === null) return String(value);
  try {
    // Throws on a cycle or a nested bigint; the fallback then shows a tag such as [object Object].
    return JSON.stringify(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}

/**
 * The four checks run whatever the others found, so broken images don't hide a wrong unit.
 */
export function validateProduct(record: SyncRecord, addIssue: ReportRecordIssue): void {
  validateProductImages(record, addIssue);
  validateProductSpecMode(record, addIssue);
  validateProductUnits(record, addIssue);
  validateAxisLabels(record, addIssue);
}

/** The images travel as the JSON text of their list, from newer peers as the list itself. */
function validateProductImages({ images }: SyncRecord, addIssue: ReportRecordIssue): void {
  // Null, a missing field and '' all mean no images. The text 'null' isn't covered: it parses to
  // null and then fails the list schema.
  if (images == null || images === '') return;
  let list = images;
  if (typeof images === 'string') {
    try {
      list = JSON.parse(images);
    } catch {
      addIssue('images', '商品图片数据格式不正确');
      return;
    }
  }
  // Paths from the schema start at the list, so the field name goes in front: an issue in the
  // first image is reported under images, 0 and so on.
  for (const { path, message } of productImagesSchema.safeParse(list).error?.issues ?? []) {
    addIssue(['images', ...path], message);
  }
}

function validateProductSpecMode(record: SyncRecord, addIssue: ReportRecordIssue): void {
  const { specMode, businessId } = record;
  if (specMode === 'single' || specMode === 'multi') return;
  // Looks for the key and not the value: a record without specMode is told that it is missing, one
  // that carries null or undefined is shown that value.
  const problem = Object.hasOwn(record, 'specMode')
    ? `必须为 single 或 multi（实际值: ${formatInvalidValueForMessage(specMode)}, businessId=${businessId}）`
    : `缺失（businessId=${businessId}）`;
  addIssue('specMode', `specMode ${problem}`);
}

function validateProductUnits(record: SyncRecord, addIssue: ReportRecordIssue): void {
  const { measureUnit, specMode, isPackPrice, baseUnitName } = record;
  // The unit is judged together with the other three: 'kg' with specMode 'single' passes without a
  // base unit name and fails with '袋'.
  const isValid = hasValidProductQuantityUnit({
    // A unit that isn't text is a wrong unit, not a missing one.
    measureUnit: measureUnit == null ? undefined : (textOrUndefined(measureUnit) ?? ''),
    specMode: textOrUndefined(specMode),
    isPackPrice: !!isPackPrice,
    baseUnitName: textOrUndefined(baseUnitName),
  });
  if (!isValid) addIssue('measureUnit', 'Invalid product quantity unit');
  // The base unit name is optional, so null and '' end the check here.
  if (baseUnitName == null || baseUnitName === '') return;
  if (!validateBaseUnitName(baseUnitName).ok) addIssue('baseUnitName', 'Invalid product baseUnitName');
}

/** Labels are shorter than their columns, which also hold those of older clients. */
function validateAxisLabels(record: SyncRecord, addIssue: ReportRecordIssue): void {
  for (const field of ['axis1Label', 'axis2Label']) {
    // Measured on what textOf returns, so spaces around a label don't count. A label of exactly
    // the maximum length passes.
    const { length } = textOf(record[field]);
    if (length > SPEC_AXIS_LABEL_MAX_LENGTH) addIssue(field, `Invalid product ${field}`);
  }
  // The helper calls the two axes color and size. A clash is reported once, on the second label.
  if (hasDuplicateSpecAxisLabels({ color: record.axis1Label, size: record.axis2Label })) {
    addIssue('axis2Label', 'Product axis labels must differ');
  }
}

/** Stock that comes in is positive, stock that goes out negative: totals are plain sums. */
export function validateStockMovementSignedQuantity(record: SyncRecord, addIssue: ReportRecordIssue): void {
  const { type } = record;
  // Without a type the sign can't be judged, so the quantity isn't looked at.
  if (typeof type !== 'string') {
    addIssue('type', 'stock movement type is required');
    return;
  }
  // The quantity may arrive as text: '-1' is judged as -1.
  const problem = findQuantityProblem(type, readWireNumber(record.quantity));
  const isKnown = INBOUND_TYPES.includes(type) || OUTBOUND_TYPES.includes(type);
  // At most one issue comes out, and the quantity goes first. An unknown type such as 'gift' still
  // has its quantity checked for zero and precision, but not for its sign.
  if (problem !== undefined) addIssue('quantity', problem);
  else if (!isKnown) addIssue('type', `unsupported stock movement type: ${type}`);
}

function findQuantityProblem(type: string, quantity: number): string | undefined {
  // This has to come before the sign checks: NaN and 0 are neither above nor below zero, so both
  // would slip through there.
  if (!Number.isFinite(quantity) || quantity === 0) {
    return `stock_movements signed quantity must be a non-zero number (type=${type})`;
  }
  if (!hasQuantityPrecision(quantity)) return `数量最多允许 ${QUANTITY_DECIMAL_PLACES} 位小数`;
  // A 'sale' of 2 is refused, one of -2 passes.
  if (OUTBOUND_TYPES.includes(type) && quantity > 0) {
    return `stock_movements signed quantity must be negative for outbound type ${type}`;
  }
  if (INBOUND_TYPES.includes(type) && quantity < 0) {
    return `stock_movements signed quantity must be positive for inbound type ${type}`;
  }
  return undefined;
}

export function validateSettlementAllocation(record: SyncRecord, addIssue: ReportRecordIssue): void {
  const { direction, action, orderTable } = record;
  if (!isSettlementAllocationDirection(direction)) {
    addIssue('direction', `direction must be one of ${SETTLEMENT_ALLOCATION_DIRECTIONS.join(' | ')}`);
  }
  if (!isSettlementAllocationAction(action)) {
    addIssue('action', `action must be one of ${SETTLEMENT_ALLOCATION_ACTIONS.join(' | ')}`);
  }

  // The order table fixes the direction: a row on sales_orders must be a receipt, so 'payment' is
  // refused there.
  const orderDirection =
    typeof orderTable === 'string' ? getSettlementAllocationDirectionForOrderTable(orderTable) : undefined;
  if (orderDirection === undefined) {
    addIssue('orderTable', `orderTable must be one of ${SETTLEMENT_ALLOCATION_ORDER_TABLE_LIST.join(' | ')}`);
  } else if (isSettlementAllocationDirection(direction) && direction !== orderDirection) {
    addIssue('direction', `direction ${direction} does not belong to order table ${orderTable}`);
  }

  // The required sign follows from the action, so an unknown action, reported above, leaves the
  // amount unjudged. 'allocate' needs a positive amount, 'cancel' a negative one.
  if (
    isSettlementAllocationAction(action) &&
    !isSettlementAllocationAmountSignValid(action, readWireNumber(record.amount))
  ) {
    addIssue(
      'amount',
      `${action} rows must carry a ${action === 'allocate' ? 'positive' : 'negative'} finite amount`,
    );
  }
  // Strict comparison: a missing origin is refused like a wrong one.
  if (record.origin !== SETTLEMENT_ALLOCATION_CLIENT_ORIGIN) {
    addIssue('origin', `client pushes must set origin = '${SETTLEMENT_ALLOCATION_CLIENT_ORIGIN}'`);
  }

  validateAllocationAnchor(record, addIssue);
  requireMeaningful(record, 'sourceBillNo', addIssue);
  requireMeaningful(record, 'orderBillNo', addIssue);
  requireUuid(record, 'shopId', addIssue);
}

/** A row belongs to one version of its document, or to the document as a whole and then says where it comes from. */
function validateAllocationAnchor(record: SyncRecord, addIssue: ReportRecordIssue): void {
  const { orderSequence, orderEventId, sourceType, direction } = record;
  // Only an explicit null means the whole document. A missing orderSequence is undefined, takes
  // this branch and is reported.
  if (orderSequence !== null) {
    // Number.isInteger refuses the text '3', so readWireNumber only serves to compare a value that
    // is already a number. 0 and negative numbers fail the second half.
    const isVersion = Number.isInteger(orderSequence) && readWireNumber(orderSequence) >= 1;
    if (!isVersion) addIssue('orderSequence', 'orderSequence must be null or a positive integer');
    // A row tied to a version skips the source checks: with orderSequence 3 a null allocationKey
    // and a null sourceType pass.
    return;
  }
  if (orderEventId != null) {
    addIssue('orderEventId', 'decoupled allocation must have orderEventId = null');
  }
  // Source and direction are compared only when both are valid by themselves; a bad direction has
  // already been reported by the caller.
  if (!isSettlementAllocationSourceType(sourceType)) {
    addIssue('sourceType', 'decoupled allocation requires a valid sourceType');
  } else if (
    isSettlementAllocationDirection(direction) &&
    !isSettlementAllocationSourceConsistent(direction, sourceType)
  ) {
    addIssue('sourceType', `sourceType ${sourceType} does not match direction ${direction}`);
  }
  if (!hasMeaningfulValue(record.allocationKey)) {
    addIssue('allocationKey', 'decoupled allocation requires allocationKey');
  }
}

export function validateCustomerAssetFlow(record: SyncRecord, addIssue: ReportRecordIssue): void {
  const { assetType } = record;
  requireUuid(record, 'shopId', addIssue);
  requireUuid(record, 'customerId', addIssue);
  // Tells unknown types from known ones that are closed for writes, such as 'coupon'.
  if (!isCustomerAssetType(assetType)) {
    addIssue('assetType', 'assetType must be a valid customer asset type');
  } else if (!isActiveCustomerAssetType(assetType)) {
    addIssue('assetType', `assetType ${assetType} is not enabled for writes`);
  }
  validateAssetDelta(record, addIssue);
  validateAssetReference(record, addIssue);
  requireMeaningful(record, 'referenceNo', addIssue);
}

function validateAssetDelta({ assetType, flowType, delta }: SyncRecord, addIssue: ReportRecordIssue): void {
  // Unlike a stock quantity, a delta must be a real number: the text '5' is refused. The chain
  // reports one problem at most, and a bad delta hides a bad flowType.
  if (typeof delta !== 'number' || !Number.isFinite(delta) || delta === 0) {
    addIssue('delta', 'delta must be a finite non-zero number');
  } else if (typeof flowType !== 'string') {
    addIssue('flowType', 'flowType must be a valid customer asset flow type');
  } else if (typeof assetType === 'string') {
    // An unknown type such as 'gold' is judged here too, so it yields a second issue on assetType.
    const problem = validateAssetFlowDelta(assetType, flowType, delta);
    if (problem === null) return;
    // The field is taken from the first word of the message: text that starts with 'assetType'
    // lands on assetType, anything unmatched on delta. Rewording the messages of
    // validateAssetFlowDelta therefore moves their issues.
    addIssue(['flowType', 'assetType'].find((field) => problem.startsWith(field)) ?? 'delta', problem);
  }
}

function validateAssetReference(record: SyncRecord, addIssue: ReportRecordIssue): void {
  const { assetType, flowType, referenceType } = record;
  if (!hasMeaningfulValue(referenceType)) {
    addIssue('referenceType', 'referenceType is required');
    return;
  }
  // The reference can be judged only for an active asset type and a textual flowType; otherwise
  // this ends without an issue.
  if (!isActiveCustomerAssetType(assetType) || typeof flowType !== 'string') return;
  if (resolveCustomerAssetWriteRule(assetType, flowType, referenceType)) return;
  // Text appears without quotes, other values in the form of formatInvalidValueForMessage, because
  // putting an object straight into the template could throw.
  const shown = textOrUndefined(referenceType) ?? formatInvalidValueForMessage(referenceType);
  addIssue('referenceType', `referenceType ${shown} is not allowed for ${assetType}.${flowType}`);
}

function requireMeaningful(record: SyncRecord, field: string, addIssue: ReportRecordIssue): void {
  if (!hasMeaningfulValue(record[field])) addIssue(field, `${field} is required`);
}

function requireUuid(record: SyncRecord, field: string, addIssue: ReportRecordIssue): void {
  if (!isUuid(record[field])) addIssue(field, `${field} must be a UUID`);
}

/**
 * Narrows without converting: 5 gives undefined, not '5'.
 */
function textOrUndefined(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
