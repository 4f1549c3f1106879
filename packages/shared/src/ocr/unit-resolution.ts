import { plainDecimalText } from '../money/decimal-text.ts';
import { QUANTITY_DECIMAL_PLACES } from '../money/quantity.ts';
import { isSamePackUnitName } from '../naming/pack-unit-name.ts';
import { isExplicitFiniteUnitPrice } from '../pricing/unit-price.ts';
import { DEFAULT_BASE_UNIT, isSameBaseOrPackUnitExact, normalizeBaseUnitName } from '../units/base-units.ts';
import {
  convertMeasureQuantity,
  convertMeasureUnitPrice,
  formatContinuousUnitPrice,
  isValidProductQuantity,
} from '../units/measure-goods.ts';
import {
  type ContinuousUnit,
  type ContinuousUnitId,
  type MeasureDimension,
  resolveContinuousUnitInput,
  resolveProductMeasureUnit,
} from '../units/measure-units.ts';
import { isValidPackRatio, toBaseQtyNumber, toPiecePrice } from '../units/pack.ts';
import { PIECE_UNITS } from './quantity-words.ts';
import type { SalesOrderOcrUnitConversionStatus } from './sales-order.ts';
import { readWrittenPack } from './written-pack.ts';

/** A line as the paper says it. */
export interface WrittenAmounts {
  readonly rawQuantity?: number | null | undefined;
  readonly rawUnit?: string | null | undefined;
  readonly rawUnitPrice?: number | null | undefined;
  readonly rawPriceUnit?: string | null | undefined;
}

/** The units that a product is counted, packed and priced in. */
export interface OcrProductUnits {
  readonly measureUnit?: string | null | undefined;
  readonly baseUnitName?: string | null | undefined;
  readonly productIsPackPrice?: boolean | null | undefined;
  readonly packUnitName?: string | null | undefined;
  readonly packRatio?: number | null | undefined;
  /** The price of a base unit at the last purchase or, for a customer's order, its selling price. */
  readonly usualPrice?: number | null | undefined;
}

export interface OcrUnitInput extends WrittenAmounts {
  readonly product: OcrProductUnits;
  readonly tenantDefaultBaseUnit?: string | null | undefined;
}

export type AmountDenomination = 'pack' | 'base';

/** The quantity and price of a written line, converted to the units of one product. */
export interface ResolvedAmounts {
  /** In the product's base or measure unit. */
  readonly quantity: number;
  /** Per base or measure unit; null when the price is per another unit, undefined when none is written. */
  readonly unitPrice: number | null | undefined;
  readonly status: SalesOrderOcrUnitConversionStatus;
  readonly reason?: string | undefined;
  /** The unit of the written quantity; undefined for a unit that the product doesn't have. */
  readonly quantityPer: AmountDenomination | undefined;
  readonly pricePer: AmountDenomination | undefined;
}

export type ContinuousPriceConversion =
  | { readonly ok: true; readonly unitPrice: number | undefined; readonly converted: boolean }
  | { readonly ok: false; readonly reason: string };

/** Names of a single piece, which all mean the same for goods that are counted in 件. */
const PIECE_UNIT_ALIASES: ReadonlySet<string> = new Set([
  ...PIECE_UNITS,
  '盒',
  '袋',
  '包',
  '卷',
  '捆',
  '扎',
  'pcs',
  'pc',
]);
/** In "2箱，5元/瓶" the bottle is no word for the piece: it may be a part of one. */
const PIECE_UNITS_BESIDE_ANOTHER: ReadonlySet<string> = new Set(['个', 'pc', 'pcs']);

interface WrittenLine {
  readonly quantity: number;
  readonly unit: string;
  readonly price: number | undefined;
  readonly priceUnit: string;
}

/** A unit written for only one of quantity and price counts for both: "2" at "120/箱" are 2 boxes. */
function readWrittenLine({ rawQuantity, rawUnit, rawUnitPrice, rawPriceUnit }: WrittenAmounts): WrittenLine {
  const unit = rawUnit?.trim() ?? '';
  const priceUnit = rawPriceUnit?.trim() ?? '';
  return {
    quantity: Number.isFinite(rawQuantity) ? Number(rawQuantity) : 0,
    unit: unit || priceUnit,
    price: isExplicitFiniteUnitPrice(rawUnitPrice) && rawUnitPrice >= 0 ? rawUnitPrice : undefined,
    priceUnit: priceUnit || unit,
  };
}

export function resolveWrittenAmounts({
  product,
  tenantDefaultBaseUnit,
  ...written
}: OcrUnitInput): ResolvedAmounts {
  const line = readWrittenLine(written);
  const measure = resolveProductMeasureUnit(product);
  return measure
    ? resolveMeasuredAmounts(line, measure, product)
    : resolveCountedAmounts(line, product, tenantDefaultBaseUnit);
}

function resolveMeasuredAmounts(
  line: WrittenLine,
  target: ContinuousUnit,
  product: OcrProductUnits,
): ResolvedAmounts {
  const { quantity, unit, price, priceUnit } = line;
  const { symbol, dimension } = target;
  const conversion = resolveContinuousPurchaseUnitPrice({
    rawUnitPrice: price,
    priceSourceText: priceUnit,
    targetUnitId: target.id,
    targetDimension: dimension,
    targetSymbol: symbol,
  });
  const unitPrice = conversion.ok ? conversion.unitPrice : null;
  const priceReason =
    conversion.ok && conversion.converted && conversion.unitPrice !== undefined
      ? `单价自动换算为¥${formatContinuousUnitPrice(conversion.unitPrice)}/${symbol}`
      : undefined;
  const resolved = { quantity, unitPrice, quantityPer: 'base', pricePer: 'base' } as const;
  const incompatible = (reason: string): ResolvedAmounts => ({ ...resolved, status: 'incompatible', reason });

  const source = unit === '' ? target : resolveContinuousUnitInput(unit, [dimension]);
  if (!source) return incompatible(`单上写的「${unit}」不能自动换成${symbol}，请直接填多少${symbol}`);
  if (quantity <= 0) return incompatible(`数量不对，请按${symbol}重填`);
  if (source === target) {
    if (!isValidProductQuantity(quantity, product)) return incompatible(`数量不对，请按${symbol}重填`);
    if (unit === '') return { ...resolved, status: 'none' };
    return { ...resolved, status: priceReason ? 'converted' : 'exact', reason: priceReason };
  }
  const converted = convertMeasureQuantity(quantity, source.id, target.id);
  if (!converted || !isValidProductQuantity(converted, product)) {
    return incompatible(`单上写的「${unit}」换成${symbol}小数位太多，请直接填多少${symbol}`);
  }
  const reason = `${formatQtyForReason(quantity)}${unit}自动换算为${formatQtyForReason(converted)}${symbol}`;
  return {
    ...resolved,
    quantity: converted,
    status: 'converted',
    reason: priceReason ? `${reason}，${priceReason}` : reason,
  };
}

export function resolveContinuousPurchaseUnitPrice({
  rawUnitPrice,
  priceSourceText,
  targetUnitId,
  targetDimension,
  targetSymbol,
}: {
  readonly rawUnitPrice: number | undefined;
  readonly priceSourceText: string;
  readonly targetUnitId: ContinuousUnitId;
  readonly targetDimension: MeasureDimension;
  readonly targetSymbol: string;
}): ContinuousPriceConversion {
  if (rawUnitPrice === undefined || priceSourceText === '') {
    return { ok: true, unitPrice: rawUnitPrice, converted: false };
  }
  const source = resolveContinuousUnitInput(priceSourceText, [targetDimension]);
  if (!source) {
    return { ok: false, reason: `原单单价单位「${priceSourceText}」无法换算为${targetSymbol}，请核对` };
  }
  if (source.id === targetUnitId) return { ok: true, unitPrice: rawUnitPrice, converted: false };
  const unitPrice = convertMeasureUnitPrice(rawUnitPrice, source.id, targetUnitId, [targetDimension]);
  if (unitPrice === undefined) {
    return { ok: false, reason: `原单单价单位「${priceSourceText}」换算为${targetSymbol}失败，请核对` };
  }
  return { ok: true, unitPrice, converted: true };
}

function resolveCountedAmounts(
  line: WrittenLine,
  product: OcrProductUnits,
  tenantDefaultBaseUnit: string | null | undefined,
): ResolvedAmounts {
  const baseUnit =
    normalizeBaseUnitName(product.baseUnitName) ??
    normalizeBaseUnitName(tenantDefaultBaseUnit) ??
    DEFAULT_BASE_UNIT;
  const pack = readWrittenPack(line.unit);
  if (!pack || !countsPieces(pack.pieceUnit, baseUnit)) return resolveInUnits(line, product, baseUnit);
  // A pack size written on the paper counts, even when the product has another one on file.
  const unit = pack.name;
  const priceUnit = line.priceUnit === line.unit ? unit : line.priceUnit;
  const written = { ...product, packUnitName: unit, packRatio: pack.ratio };
  const resolved = resolveInUnits({ ...line, unit, priceUnit }, written, baseUnit);
  return resolved.status === 'incompatible'
    ? resolved
    : { ...resolved, quantityPer: 'base', pricePer: resolved.pricePer && 'base' };
}

function countsPieces(unit: string, baseUnit: string): boolean {
  return unit === '' || denominationOf(unit, {}, baseUnit, PIECE_UNIT_ALIASES) === 'base';
}

function resolveInUnits(line: WrittenLine, product: OcrProductUnits, baseUnit: string): ResolvedAmounts {
  const { quantity, unit, price } = line;
  const { quantityPer, pricePer } = denominationsOf(line, product, baseUnit);
  const baseQuantity = quantityPer === 'pack' ? toBaseQtyNumber(quantity, product.packRatio) : quantity;
  const resolved = {
    quantity: baseQuantity,
    unitPrice: price === undefined ? undefined : piecePriceOf(price, pricePer, product.packRatio),
    quantityPer,
    pricePer,
  };
  if (quantityPer === undefined) {
    const written = unit === '' ? '单上没写单位' : `单上写的「${unit}」和店里单位不一样`;
    return { ...resolved, status: 'incompatible', reason: `${written}，请按基本单位「${baseUnit}」核对数量` };
  }
  if (quantity <= 0 || !isValidProductQuantity(quantity) || !isValidProductQuantity(baseQuantity)) {
    return { ...resolved, status: 'incompatible', reason: `请核对数量，按「${baseUnit}」填写正整数` };
  }
  if (unit === '') return { ...resolved, status: 'none' };
  if (quantityPer === 'base') return { ...resolved, status: 'exact' };
  return {
    ...resolved,
    status: 'converted',
    reason: `${quantity}${unit}自动换算为${baseQuantity}${baseUnit}`,
  };
}

type Denominations = Pick<ResolvedAmounts, 'quantityPer' | 'pricePer'>;

const UNTOLD: Denominations = { quantityPer: undefined, pricePer: undefined };

function denominationsOf(line: WrittenLine, product: OcrProductUnits, baseUnit: string): Denominations {
  const { unit, price, priceUnit } = line;
  const told = price === undefined ? undefined : denominationOfPrice(price, product);
  if (unit === '') {
    const isPackPrice = isValidPackRatio(product.packRatio) && product.productIsPackPrice;
    const usual = isPackPrice ? 'pack' : 'base';
    // Goods of the pack at a price that is neither a pack's nor a piece's may be either.
    const per = told ?? (isPackPrice && price !== undefined && product.usualPrice ? undefined : usual);
    return { quantityPer: per, pricePer: per };
  }
  const isMixed = price !== undefined && !isSameBaseOrPackUnitExact(unit, priceUnit);
  const pieceUnits = isMixed ? PIECE_UNITS_BESIDE_ANOTHER : PIECE_UNIT_ALIASES;
  const quantityPer = denominationOf(unit, product, baseUnit, pieceUnits);
  const pricePer = denominationOf(priceUnit, product, baseUnit, pieceUnits);
  // "2箱" at the price of a piece: one of them is written in another unit.
  return !isMixed && told && told !== pricePer ? UNTOLD : { quantityPer, pricePer };
}

function denominationOf(
  unit: string,
  { packUnitName, packRatio }: OcrProductUnits,
  baseUnit: string,
  pieceUnits: ReadonlySet<string>,
): AmountDenomination | undefined {
  if (isSameBaseOrPackUnitExact(unit, baseUnit)) return 'base';
  if (isSamePackUnitName(unit, packUnitName)) return isValidPackRatio(packRatio) ? 'pack' : undefined;
  return baseUnit === DEFAULT_BASE_UNIT && pieceUnits.has(unit.toLowerCase()) ? 'base' : undefined;
}

/** How far a price moves from one purchase to the next. */
const USUAL_CHANGE = 1.5;
/** With a lost decimal point it is ten times as much, whatever else has changed. */
const LARGEST_CHANGE = 5;

/** Whether the price of a base unit is hardly meant so, or stands in the place of the quantity; gifts cost nothing. */
export function isImplausiblePrice(price: number, usualPrice: number, quantity: number): boolean {
  const largestChange = quantity === usualPrice ? USUAL_CHANGE : LARGEST_CHANGE;
  return price > 0 && usualPrice > 0 && !isWithin(largestChange, price, usualPrice);
}

function isWithin(change: number, price: number, usualPrice: number): boolean {
  return price <= usualPrice * change && usualPrice <= price * change;
}

/** Whether a price is that of a pack or of a piece, by what a piece costs; undefined where that doesn't tell. */
function denominationOfPrice(
  price: number,
  { usualPrice, packRatio }: OcrProductUnits,
): AmountDenomination | undefined {
  if (!usualPrice || !isValidPackRatio(packRatio)) return undefined;
  const isUsual = (piecePrice: number): boolean => isWithin(USUAL_CHANGE, piecePrice, usualPrice);
  const isPiecePrice = isUsual(price);
  if (isPiecePrice === isUsual(toPiecePrice(price, packRatio))) return undefined;
  return isPiecePrice ? 'base' : 'pack';
}

function piecePriceOf(
  price: number,
  pricePer: AmountDenomination | undefined,
  packRatio: number | null | undefined,
): number | null {
  if (pricePer === undefined) return null;
  return pricePer === 'pack' ? toPiecePrice(price, packRatio) : price;
}

export function formatQtyForReason(quantity: number): string {
  return Number.isFinite(quantity) ? plainDecimalText(quantity, QUANTITY_DECIMAL_PLACES) : '0';
}
