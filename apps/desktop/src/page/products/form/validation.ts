import type { SpecAxisLabels } from '@marwinto/shared/sku';
import { isValidPackRatio } from '@marwinto/shared/units';
import { effectiveSpecMode, type ProductFormDraft, readNumber } from './product-draft.ts';
import { fillOnlyName, isCompleteRow, isHalfFilledRow, type SkuDraftRows, skuPairKey } from './sku-rows.ts';

type CheckedFields = Pick<
  ProductFormDraft,
  'code' | 'specMode' | 'measureUnit' | 'skus' | 'packUnitName' | 'packRatio'
>;

/** Tells why the draft can't be saved, if it can't. */
export function validateProductFormDraft(draft: CheckedFields, labels: SpecAxisLabels): string | undefined {
  if (!draft.code.trim()) return '请先填写商品款号（例如：8801、春季连衣裙）';
  if (hasHalfPack(draft)) return '包装换算比须为不小于 2 的整数';
  return effectiveSpecMode(draft) === 'multi' ? findSkuProblem(fillOnlyName(draft.skus), labels) : undefined;
}

/** A ratio that isn't above 0 means that there is no pack. */
function hasHalfPack({ measureUnit, packUnitName, packRatio }: CheckedFields): boolean {
  const ratio = readNumber(packRatio) ?? 0;
  return !measureUnit && packUnitName.trim() !== '' && ratio > 0 && !isValidPackRatio(ratio);
}

function findSkuProblem(rows: SkuDraftRows, { color, size }: SpecAxisLabels): string | undefined {
  const half = rows.filter(isHalfFilledRow).length;
  if (half > 0) return `有 ${half} 行规格只填了一半，请补全${color}和${size}（或点「移除」）后再保存`;
  const complete = rows.filter(isCompleteRow);
  if (complete.length === 0) {
    return `多规格商品至少需要 1 个完整规格，请点上方「批量选${color}和${size}」勾选`;
  }
  const keys = complete.map(skuPairKey);
  const repeated = complete.find((_, index) => keys.indexOf(keys[index] ?? '') < index);
  if (!repeated) return undefined;
  const { colorName, sizeName } = repeated;
  return `规格「${colorName.trim()} / ${sizeName.trim()}」重复了，请移除多余的一行`;
}
