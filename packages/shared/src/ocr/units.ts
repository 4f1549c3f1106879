/*
 * Turns the text of purchase cells into quantities, prices and units, and fits these to a product.
 * Text is first rewritten in plain digits, then tried against anchored patterns from the most
 * specific to the most general, and what matches none of them yields nothing. Separately, the
 * resolvers take amounts that are already split from their units, hand them to
 * resolveWrittenAmounts, and decide whether the result is stated in packs or in base units. All
 * functions are pure; the patterns are built once when the module loads.
 */
import { addQuantities } from '../money/quantity.ts';
import {
  DEFAULT_BASE_UNIT,
  isSameBaseOrPackUnitExact,
  normalizeBaseUnitName,
  validateBaseUnitName,
} from '../units/base-units.ts';
import {
  type ContinuousUnitId,
  continuousUnitAliasPattern,
  type MeasureDimension,
  resolveContinuousUnitInput,
} from '../units/measure-units.ts';
import { toBaseQty, toPiecePrice } from '../units/pack.ts';
import type { SalesOrderOcrQuantityDenomination, SalesOrderOcrUnitConversionStatus } from './sales-order.ts';
import { type OcrProductUnits, type OcrUnitInput, resolveWrittenAmounts } from './unit-resolution.ts';
import { plainWrittenAmount, plainWrittenMoney, readWrittenNumber } from './written-number.ts';

/**
 * Both fields are null when the text can't be read; a number without a unit has only a null unit.
 */
export interface PurchaseOcrQuantityAndUnit {
  readonly quantity: number | null;
  readonly unit: string | null;
}

/** Undefined where a cell says nothing, or nothing that can be read. */
export interface WrittenQuantity {
  readonly quantity?: number | undefined;
  readonly unit?: string | undefined;
}

export interface WrittenPrice {
  readonly unitPrice?: number | undefined;
  readonly unit?: string | undefined;
}

export interface PurchaseOcrUnitResolution {
  readonly quantity: number;
  /** Per the unit that `quantity` counts; null when no price can be stated. */
  readonly unitPrice: number | null;
  readonly unitConversionStatus: SalesOrderOcrUnitConversionStatus;
  /**
   * With 'screen' the quantity and price are the written pack figures; with 'base' they are per
   * base or measure unit. Read quantity and unitPrice only together with this field.
   */
  readonly quantityDenomination: SalesOrderOcrQuantityDenomination;
  /** The price on the paper is that of a pack. */
  readonly effectiveIsPackPrice: boolean;
  readonly reason?: string | undefined;
}

export interface NewProductUnitParams {
  readonly rawUnit?: string | null | undefined;
  readonly enabledDimensions: readonly MeasureDimension[];
}

const NUMBER = String.raw`-?\d+(?:\.\d+)?`;
/**
 * Leaving out spaces, digits, currency marks and the slash is what keeps "3 件 红", "24/22" and
 * "10元" from passing as a number with a unit.
 */
const UNIT_WORD = String.raw`[^\s\d.¥￥元/]+`;
const MEASURE = continuousUnitAliasPattern();

const DOZEN = '打';

const HALF_A_MEASURE = new RegExp(`^半\\s*(${MEASURE})$`);
const MEASURE_AND_A_HALF = new RegExp(`^(${NUMBER})\\s*(${MEASURE})\\s*半$`);
/**
 * The measures come first because some aliases, such as m2, hold a digit that a plain unit word
 * can't contain.
 */
const WITH_UNIT = new RegExp(`^(${NUMBER})(?:\\s*(${MEASURE}|${UNIT_WORD}))?$`);
/** 2米5 is 2.5米, 1米75 is 1.75米. */
const DECIMALS_AFTER_MEASURE = /^(\d+)\s*(\p{Script=Han}+)\s*(\d{1,2})$/u;
/**
 * The slash or 每 is required, so "6元每斤" matches while "6元" is left to the plain number reader.
 */
const PRICE_PER_UNIT = new RegExp(`^[¥￥]?\\s*(${NUMBER})\\s*元?\\s*[/每]\\s*(${UNIT_WORD})$`);

const UNREADABLE: PurchaseOcrQuantityAndUnit = { quantity: null, unit: null };

/**
 * The order of the attempts matters. WITH_UNIT would also accept "5斤半", as 5 with the unit 斤半, so
 * the halves have to be tried before it.
 */
export function extractPurchaseOcrQuantityAndUnit(text: unknown): PurchaseOcrQuantityAndUnit {
  if (typeof text !== 'string') return UNREADABLE;
  const amount = plainWrittenAmount(text);

  const [, halved] = HALF_A_MEASURE.exec(amount) ?? [];
  if (halved !== undefined) return { quantity: 0.5, unit: halved };

  const [, whole, measure] = MEASURE_AND_A_HALF.exec(amount) ?? [];
  if (whole !== undefined && measure !== undefined) {
    const quantity = Number(whole);
    // The half moves away from zero: -2斤半 is -2 - 0.5 = -2.5, not -1.5.
    return { quantity: addQuantities(quantity, quantity < 0 ? -0.5 : 0.5), unit: measure };
  }

  const [, number, unit = null] = WITH_UNIT.exec(amount) ?? [];
  if (number !== undefined) return { quantity: Number(number), unit };
  // Reached by texts with digits behind the unit, which WITH_UNIT rejects unless they belong to a
  // measure's own name.
  return readDecimalsAfterMeasure(amount) ?? UNREADABLE;
}

function readDecimalsAfterMeasure(amount: string): PurchaseOcrQuantityAndUnit | undefined {
  const [, whole, unit = '', decimals = ''] = DECIMALS_AFTER_MEASURE.exec(amount) ?? [];
  const measure = resolveContinuousUnitInput(unit);
  // One digit is a tenth of any measure, but two digits are accepted only for metres, where they
  // are centimetres: 1米75 is 1.75. The same form with 斤 stays unreadable, as does a unit that is
  // no measure.
  if (!measure || (decimals.length > 1 && measure.id !== 'm')) return undefined;
  // Joining the digits as text keeps the place of a leading zero: 1米05 is 1.05.
  return { quantity: Number(`${whole}.${decimals}`), unit };
}

/** A quantity beside words that are no unit may be anything: "3 件 红" isn't read as 3. */
export function parsePurchaseOcrQuantity(text: string): WrittenQuantity {
  const { quantity, unit } = extractPurchaseOcrQuantityAndUnit(text);
  if (quantity !== null) return { quantity, unit: unit ?? undefined };
  // Without letters only digits, signs and punctuation are left, so "(3)" can be read as 3. The
  // quantity is still undefined when there are several numbers.
  return /\p{Letter}/u.test(text) ? {} : { quantity: readWrittenNumber(text) };
}

/** Also reads a price that names its unit, such as "120/箱". */
export function parsePurchaseOcrPrice(text: string): WrittenPrice {
  // The pattern needs the amount in plain digits first, so "5毛/个" is matched as 0.5 per 个. If it
  // fails, the original text goes to readWrittenNumber, which does its own rewriting.
  const [, price, unit] = PRICE_PER_UNIT.exec(plainWrittenMoney(text)) ?? [];
  return price === undefined ? { unitPrice: readWrittenNumber(text) } : { unitPrice: Number(price), unit };
}

/** The base unit of a product that is made from a line; null when it keeps the tenant's own. */
export function resolvePurchaseOcrNewProductBaseUnit({
  rawUnit,
  enabledDimensions,
  tenantDefaultBaseUnit,
}: NewProductUnitParams & { readonly tenantDefaultBaseUnit?: string | null | undefined }): string | null {
  // An enabled measure such as 斤 doesn't become the base unit;
  // resolvePurchaseOcrNewProductMeasureUnit reports it instead.
  if (resolveContinuousUnitInput(rawUnit, enabledDimensions)) return null;
  const validation = validateBaseUnitName(rawUnit);
  if (!validation.ok) return null;
  // A tenant without a usable default is compared with DEFAULT_BASE_UNIT, so that unit also gives
  // null.
  const defaultUnit = normalizeBaseUnitName(tenantDefaultBaseUnit) ?? DEFAULT_BASE_UNIT;
  return isSameBaseOrPackUnitExact(validation.value, defaultUnit) ? null : validation.value;
}

export function resolvePurchaseOcrNewProductMeasureUnit({
  rawUnit,
  rawPriceUnit,
  enabledDimensions,
}: NewProductUnitParams & { readonly rawPriceUnit?: string | null | undefined }): ContinuousUnitId | null {
  // The quantity's unit wins over the price's. For 件 at a price per 斤 the first lookup finds
  // nothing and the second gives jin, provided that weight is enabled.
  const unit =
    resolveContinuousUnitInput(rawUnit, enabledDimensions) ??
    resolveContinuousUnitInput(rawPriceUnit, enabledDimensions);
  return unit?.id ?? null;
}

/** Packs at a price per pack stay as written, everything else comes in base units. */
export function resolvePurchaseOcrUnitAndPriceForProduct(input: OcrUnitInput): PurchaseOcrUnitResolution {
  // Both units pass through nameDozen first, so a dozen is understood beside the quantity as well
  // as beside the price.
  const {
    quantity,
    unitPrice = null,
    status,
    reason,
    quantityPer,
    pricePer,
  } = resolveWrittenAmounts({
    ...input,
    rawUnit: nameDozen(input.rawUnit, input.product),
    rawPriceUnit: nameDozen(input.rawPriceUnit, input.product),
  });
  const resolution = { unitConversionStatus: status, reason };
  // Without a price this is false, even if the quantity was written in packs; such a line
  // therefore comes out in base units.
  const effectiveIsPackPrice = unitPrice !== null && pricePer === 'pack';
  // The raw figures are returned here, not the converted ones: 2 箱 at 120 stays 2 and 120, which
  // spares them a trip through piece amounts.
  if (effectiveIsPackPrice && quantityPer === 'pack') {
    return {
      ...resolution,
      quantity: input.rawQuantity ?? 0,
      unitPrice: input.rawUnitPrice ?? null,
      quantityDenomination: 'screen',
      effectiveIsPackPrice,
    };
  }
  // Mixed units end here with the pack flag possibly still true: 24 件 at 120 per 箱 of 12 is 24 at
  // 10, written as a pack price.
  return { ...resolution, quantity, unitPrice, quantityDenomination: 'base', effectiveIsPackPrice };
}

/** A dozen says what it holds, unless the shop has a pack of that name. */
function nameDozen(unit: string | null | undefined, { packUnitName }: OcrProductUnits) {
  // "打(12)" is a form that readWrittenPack splits into the name 打 and the ratio 12. A shop whose
  // own pack is called 打 keeps its own ratio.
  return unit?.trim() === DOZEN && packUnitName !== DOZEN ? `${DOZEN}(12)` : unit;
}

/** Like `resolvePurchaseOcrUnitAndPriceForProduct`, but always in the product's base or measure unit. */
export function resolvePurchaseOcrBaseAmounts(
  input: OcrUnitInput,
): Pick<PurchaseOcrUnitResolution, 'quantity' | 'unitPrice' | 'unitConversionStatus'> {
  const { quantityDenomination, quantity, unitPrice, ...resolution } =
    resolvePurchaseOcrUnitAndPriceForProduct(input);
  const { packRatio } = input.product;
  if (quantityDenomination === 'base') return { ...resolution, quantity, unitPrice };
  // Only pack figures get this far. With 12 to a pack, 2 packs at 120 become 24 pieces at 10; a
  // null price stays null and isn't turned into 0.
  return {
    ...resolution,
    quantity: toBaseQty(quantity, packRatio),
    unitPrice: unitPrice === null ? null : toPiecePrice(unitPrice, packRatio),
  };
}
