import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { AdminProductRecord } from '@marwinto/shared/bridge';
import { groupThousands, plainDecimalText } from '@marwinto/shared/money';
import { formatShownPrice } from '@marwinto/shared/pricing';
import { resolveContinuousUnitInput, resolveProductBaseUnit } from '@marwinto/shared/units';
import { quantityText } from '../controls/index.ts';

/** Prices need more than cents for a gram, or for a piece that is priced by the pack. */
export const PRICE_DECIMALS = 4;

export const SALE_STATUSES = [
  { value: 'active', label: '已上架' },
  { value: 'inactive', label: '已下架' },
] as const;

/** Shows only the decimals that a price has, and of a pack's share no more than anybody reads. */
export function priceText(price: number | null): string {
  return price === null ? '—' : `¥${groupThousands(plainDecimalText(price, PRICE_DECIMALS))}`;
}

/** With the cents, as below a heading. */
export function shownPrice(price: number | null): string {
  return price === null ? '—' : formatShownPrice(price);
}

/** Hidden stock has no number. */
export function stockText(stock: number | null): string {
  return quantityText(stock ?? HIDDEN_VALUE);
}

export function specText({ specMode, skus }: Pick<AdminProductRecord, 'specMode' | 'skus'>): string {
  if (specMode === 'single') return '单规格';
  const colours = new Set(skus.map(({ colorName }) => colorName)).size;
  return `多规格 ${colours}色/${skus.length}码`;
}

/** The unit that a product is counted in. */
export function unitText(
  { measureUnit, baseUnitName }: Pick<AdminProductRecord, 'measureUnit' | 'baseUnitName'>,
  defaultUnit: string | undefined,
): string {
  const measured = resolveContinuousUnitInput(measureUnit);
  return measured?.symbol ?? resolveProductBaseUnit(baseUnitName, { defaultUnit }).unitName;
}

export function packText(product: AdminProductRecord, defaultUnit: string | undefined): string {
  const { packUnitName, packRatio } = product;
  return packUnitName && packRatio ? `1${packUnitName}=${packRatio}${unitText(product, defaultUnit)}` : '';
}
