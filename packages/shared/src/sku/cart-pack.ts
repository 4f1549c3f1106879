import { normalizeZero } from '../money/decimal.ts';
import { roundUnitPrice } from '../money/quantity.ts';
import {
  displayUnitPrice,
  isValidPackRatio,
  packQuantityFromBase,
  toBaseQty,
  toPiecePrice,
} from '../units/pack.ts';

type MaybeRatio = number | null | undefined;

export type WholePackCheck =
  | { readonly ok: true; readonly packQuantities: readonly number[] }
  | { readonly ok: false; readonly offendingQty: number; readonly error: string };

const PACK_SCENES: ReadonlySet<string> = new Set(['sales', 'purchase', 'purchaseReturn']);

/** Whether a new line starts by pack. */
export function resolveDefaultSellByPack(params: {
  readonly isPackPrice?: boolean | null | undefined;
  readonly packUnitName?: string | null | undefined;
  readonly packRatio?: MaybeRatio;
  readonly scene: string;
}): boolean {
  const { isPackPrice, packUnitName, packRatio, scene } = params;
  return (
    isPackPrice === true && Boolean(packUnitName) && isValidPackRatio(packRatio) && PACK_SCENES.has(scene)
  );
}

/**
 * Whether a quote may turn a line with these typed pieces into one sold by pack. Other quantities keep the line in
 * pieces: 30 pieces must not become one pack of 12 without a word.
 */
export function fillsWholePacks(pieceQuantities: readonly number[], ratio: MaybeRatio): boolean {
  return pieceQuantities.every((quantity) => packQuantityFromBase(quantity, ratio) !== undefined);
}

/** The amount by which one step changes a quantity, in base units. */
export function getPackQuantityStepDelta(isPackPrice: boolean, ratio: MaybeRatio): number {
  return isPackPrice && isValidPackRatio(ratio) ? ratio : 1;
}

/** Pieces that don't fill whole packs become one pack, for the user to correct. */
export function convertCartPackQuantity(
  qty: number,
  fromPack: boolean,
  toPack: boolean,
  ratio: MaybeRatio,
): number {
  if (fromPack === toPack || !isValidPackRatio(ratio)) return qty;
  if (fromPack) return toBaseQty(qty, ratio);
  return qty <= 0 ? 0 : (packQuantityFromBase(qty, ratio) ?? 1);
}

export function convertCartDisplayUnitPrice(price: number, toPack: boolean, ratio: MaybeRatio): number {
  if (!isValidPackRatio(ratio)) return roundUnitPrice(price);
  return toPack ? displayUnitPrice(price, ratio) : toPiecePrice(price, ratio);
}

/** A stock count may switch to packs only when no counted piece would be lost. */
export function validateWholePackCheckQuantities(params: {
  readonly quantities: readonly number[];
  readonly ratio: number;
  readonly baseUnitName: string;
  readonly packUnitName: string;
}): WholePackCheck {
  const { quantities, ratio, baseUnitName, packUnitName } = params;
  const offendingQty = quantities.find((quantity) => quantity % ratio !== 0);
  if (offendingQty === undefined) {
    return { ok: true, packQuantities: quantities.map((quantity) => normalizeZero(quantity / ratio)) };
  }
  const error = `当前含零散件数（${offendingQty}${baseUnitName}），无法按整${packUnitName}切换，请调整为 ${ratio} 的倍数或按${baseUnitName}盘点`;
  return { ok: false, offendingQty, error };
}
