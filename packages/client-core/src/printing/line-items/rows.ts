import { formatPrintQuantityColumn } from '@marwinto/shared/pricing';
import {
  DEFAULT_BASE_UNIT,
  formatPackUnitSuffix,
  isValidPackRatio,
  packQuantityFromBase,
  resolveContinuousLineUnit,
} from '@marwinto/shared/units';

/** Goods with a quantity in base units, as documents store them. */
export interface PrintedGoods {
  readonly isPackPrice?: boolean | undefined;
  readonly packRatio?: number | null | undefined;
  readonly packUnitName?: string | null | undefined;
  readonly baseUnitName?: string | undefined;
  /** The shop's own unit, in which goods are counted whose unit isn't named beside figures. */
  readonly usualUnitName?: string | undefined;
  readonly showBaseUnitPriceSuffix?: boolean | undefined;
}

export interface LineItemRow extends PrintedGoods {
  readonly name: string;
  readonly spec?: string | undefined;
  readonly barcode?: string | undefined;
  readonly quantity: number;
  /** Stands in place of the quantity, on several lines if need be. */
  readonly quantityText?: string | undefined;
  readonly unitPrice: number;
  readonly amount: number;
}

export interface TradePrintItem extends PrintedGoods {
  readonly code: string;
  readonly colorSize?: string | undefined;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly amount: number;
}

const SALES_REPURCHASE_NAME_PREFIX = '[补]';

export function formatSalesOrderLineItemName(code: string, isRepurchase: boolean): string {
  return isRepurchase ? SALES_REPURCHASE_NAME_PREFIX + code : code;
}

export function formatLineItemDisplayName(
  code: string,
  colorSize: string | undefined,
  showColorSize: boolean,
): string {
  return showColorSize && colorSize ? `${code} ${colorSize}` : code;
}

/** Only dot-matrix pages are wide enough for a column of colours and sizes. */
export function formatTradeItemRow(
  item: TradePrintItem,
  showColorSize: boolean,
  dotMatrix: boolean,
): LineItemRow {
  const { code, colorSize, ...row } = item;
  return dotMatrix
    ? { ...row, name: code, spec: showColorSize ? colorSize : undefined }
    : { ...row, name: formatLineItemDisplayName(code, colorSize, showColorSize) };
}

/** Goods priced by the piece count in pieces, or price and quantity wouldn't agree. */
export function resolvePrintedPackQuantity(quantity: number, goods: PrintedGoods): number | undefined {
  return goods.isPackPrice === false ? undefined : packQuantityFromBase(quantity, goods.packRatio);
}

/** How much a pack holds; empty for goods without packs. A unit that isn't named beside figures is the usual one. */
export function formatPackConversion(goods: PrintedGoods): string {
  const { packRatio, packUnitName, baseUnitName, usualUnitName = DEFAULT_BASE_UNIT } = goods;
  const pack = packUnitName?.trim();
  return pack && isValidPackRatio(packRatio) ? `${packRatio}${baseUnitName ?? usualUnitName}/${pack}` : '';
}

export function hasPackConversion(items: readonly PrintedGoods[]): boolean {
  return items.some((item) => formatPackConversion(item) !== '');
}

export function formatQuantityWithPackUnit(quantity: number, goods: PrintedGoods): string {
  const packs = resolveContinuousLineUnit(goods) ? undefined : resolvePrintedPackQuantity(quantity, goods);
  if (packs !== undefined) return `${packs}${formatPackUnitSuffix(goods.packUnitName)}`;
  return formatPrintQuantityColumn({
    baseQty: quantity,
    ratio: goods.packRatio,
    packUnitName: goods.packUnitName,
    baseUnitName: goods.baseUnitName,
  });
}

/** Undefined when the quantity alone is enough. */
export function formatThermalSalesQuantity(
  item: PrintedGoods & { readonly quantity: number },
  showConversion: boolean,
): string | undefined {
  const conversion = showConversion ? formatPackConversion(item) : '';
  if (!conversion && resolvePrintedPackQuantity(item.quantity, item) === undefined) return undefined;
  const quantity = formatQuantityWithPackUnit(item.quantity, item);
  return conversion ? `${quantity}\n(${conversion})` : quantity;
}
