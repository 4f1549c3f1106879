/*
 * Decides what a product's two spec axes are called and builds the user-facing text that names
 * them or their values. Nearly all wording goes through resolveSpecAxisLabels, which turns
 * unchecked input into a usable pair, so the message builders accept undefined or half-filled
 * labels. Product labels are laid over the tenant's pair by a separate function with looser rules.
 * Value names take another path: placeholder names are filtered out first, and skip names are
 * worded by axis only when nothing else remains to show.
 */
import { textOf } from '../text/values.ts';

/** The display names of a product's two spec axes; inside the system they are always `color` and `size`. */
export interface SpecAxisLabels {
  readonly color: string;
  readonly size: string;
}

export type SpecAxis = keyof SpecAxisLabels;

/** Labels as a setting or a caller holds them, before they are checked. */
export type SpecAxisLabelsInput = { readonly color?: unknown; readonly size?: unknown } | null | undefined;

export interface SkuSpecNames {
  readonly colorName?: string | null;
  readonly sizeName?: string | null;
}

export interface SkuSpecTextOptions {
  readonly separator?: string;
  readonly fallbackWhenAllSkip?: boolean;
  readonly fallbackSeparator?: string;
  readonly labels?: SpecAxisLabelsInput;
}

export const DEFAULT_SPEC_AXIS_LABELS: SpecAxisLabels = { color: '颜色', size: '尺码' };

export const SPEC_AXIS_LABELS_DUPLICATE_ERROR = '两个规格名称不能相同';

/**
 * The two labels differ within each preset, so resolveSpecAxisLabels accepts every one of them
 * unchanged.
 */
export const SPEC_AXIS_LABEL_TENANT_PRESETS: readonly SpecAxisLabels[] = [
  { color: '颜色', size: '尺码' },
  { color: '规格一', size: '规格二' },
  { color: '材质', size: '尺寸' },
  { color: '口味', size: '规格' },
  { color: '款式', size: '规格' },
];

/**
 * The two lists share no entry, so one pick from each cannot produce an equal pair. Keep that true
 * when adding a word.
 */
export const SPEC_AXIS_SINGLE_PRESETS: Readonly<Record<SpecAxis, readonly string[]>> = {
  color: ['颜色', '规格一', '材质', '口味', '款式', '等级', '品种', '香型'],
  size: ['尺码', '规格二', '尺寸', '规格', '型号', '净含量', '长度', '容量'],
};

/** Catalogue values that mean "this product is not divided on that axis". */
export const SKIP_SKU_ATTRIBUTE_NAMES = { COLOR: '不分色', SIZE: '不分码' } as const;

/**
 * Lets a value be shown with the skip name of the axis it sits on, even when it carries the other
 * axis's.
 */
const SKIP_NAME_OF_AXIS: Readonly<Record<SpecAxis, string>> = {
  color: SKIP_SKU_ATTRIBUTE_NAMES.COLOR,
  size: SKIP_SKU_ATTRIBUTE_NAMES.SIZE,
};

/**
 * Placeholder names for a lone value. They are hidden like skip names, but the fallback in
 * formatVisibleSkuSpecText does not bring them back.
 */
const DEFAULT_SINGLE_ATTRIBUTE_NAMES: ReadonlySet<string> = new Set(['均色', '均码', '默认颜色', '默认尺码']);

const APPAREL_SIZE_LABELS: ReadonlySet<string> = new Set(['尺码', '码数', '鞋码']);

export function hasDuplicateSpecAxisLabels(labels: SpecAxisLabelsInput): boolean {
  const color = textOf(labels?.color);
  // Two blank labels are not duplicates; they merely count as unset.
  return color !== '' && color === textOf(labels?.size);
}

/** Both labels fall back together, because one good label beside a default one would make a pair that nobody chose. */
export function resolveSpecAxisLabels(labels?: SpecAxisLabelsInput): SpecAxisLabels {
  const color = textOf(labels?.color);
  const size = textOf(labels?.size);
  // For example, 口味 with a blank size gives 颜色/尺码, not 口味/尺码. The default object itself is
  // returned, not a copy.
  return color === '' || size === '' || color === size ? DEFAULT_SPEC_AXIS_LABELS : { color, size };
}

export function normalizeProductSpecAxisLabel(raw: unknown): string | undefined {
  // The empty string must become undefined here, because the ?? in resolveProductSpecAxisLabels
  // would otherwise keep it as a label.
  return textOf(raw) || undefined;
}

/** The result may hold two equal labels; a caller that must refuse that checks it. */
export function resolveProductSpecAxisLabels(
  productLabels: { readonly axis1Label?: unknown; readonly axis2Label?: unknown } | null | undefined,
  tenantLabels?: SpecAxisLabelsInput,
): SpecAxisLabels {
  // The tenant pair is settled first, so each missing product label has a non-empty word to fall
  // back on.
  const tenant = resolveSpecAxisLabels(tenantLabels);
  if (!productLabels) return tenant;
  return {
    color: normalizeProductSpecAxisLabel(productLabels.axis1Label) ?? tenant.color,
    size: normalizeProductSpecAxisLabel(productLabels.axis2Label) ?? tenant.size,
  };
}

export function isSkipSkuAttributeName(name: unknown): boolean {
  if (name === undefined || name === null) return false;
  const text = String(name).trim();
  // Either skip name matches, whatever axis the value belongs to; callers that care about the axis
  // pass it separately.
  return text === SKIP_SKU_ATTRIBUTE_NAMES.COLOR || text === SKIP_SKU_ATTRIBUTE_NAMES.SIZE;
}

export function isApparelColorAxisLabel(label: unknown): boolean {
  // Matches by ending, so 颜色 and 花色 both pass, whereas the size check below accepts only a fixed
  // list of words.
  return textOf(label).endsWith('色');
}

export function isApparelSizeAxisLabel(label: unknown): boolean {
  return APPAREL_SIZE_LABELS.has(textOf(label));
}

export function isApparelSpecAxisLabels(labels?: SpecAxisLabelsInput): boolean {
  // Resolving first means that missing, blank or equal labels also count as apparel.
  const { color, size } = resolveSpecAxisLabels(labels);
  return color === DEFAULT_SPEC_AXIS_LABELS.color && size === DEFAULT_SPEC_AXIS_LABELS.size;
}

export function specAxisNoun(labels: SpecAxisLabelsInput, axis: SpecAxis): string {
  return resolveSpecAxisLabels(labels)[axis];
}

export function specAxisPair(labels?: SpecAxisLabelsInput, joiner = ''): string {
  const { color, size } = resolveSpecAxisLabels(labels);
  return `${color}${joiner}${size}`;
}

export function specAxisSkuColumnHeader(labels?: SpecAxisLabelsInput): string {
  return `货号·${specAxisPair(labels, '·')}`;
}

export function specAxisDefaultFallbackNoun(labels: SpecAxisLabelsInput, axis: SpecAxis): string {
  return `默认${specAxisNoun(labels, axis)}`;
}

export function specAxisValueDisplayName(
  labels: SpecAxisLabelsInput,
  axis: SpecAxis,
  value: string | null | undefined,
): string {
  const name = (value ?? '').trim();
  if (!isSkipSkuAttributeName(name)) return name;
  // The comparison is made per axis. With 颜色/规格, a skipped colour reads 不分色 while a skipped size
  // reads 默认规格.
  return specAxisNoun(labels, axis) === DEFAULT_SPEC_AXIS_LABELS[axis]
    ? SKIP_NAME_OF_AXIS[axis]
    : specAxisDefaultFallbackNoun(labels, axis);
}

function isRealVisibleSpecAttribute(name: string): boolean {
  return name !== '' && !DEFAULT_SINGLE_ATTRIBUTE_NAMES.has(name) && !isSkipSkuAttributeName(name);
}

export function formatVisibleSkuSpecParts(input: SkuSpecNames | null | undefined): string[] {
  // Colour comes before size, and a hidden name leaves no gap, so the caller's separator appears
  // only between two real values.
  return [textOf(input?.colorName), textOf(input?.sizeName)].filter(isRealVisibleSpecAttribute);
}

export function formatVisibleSkuSpecText(
  input: SkuSpecNames | null | undefined,
  options: SkuSpecTextOptions = {},
): string | undefined {
  const visible = formatVisibleSkuSpecParts(input);
  if (visible.length > 0) return visible.join(options.separator ?? ' ');
  // Only an explicit false turns the fallback off; leaving the option out keeps it on.
  if (options.fallbackWhenAllSkip === false) return undefined;

  // An axis that holds no skip name adds nothing here, so 均色 with 不分码 yields a single part and no
  // separator.
  const skipped = (axis: SpecAxis, name: string | null | undefined): string[] =>
    isSkipSkuAttributeName(name) ? [specAxisValueDisplayName(options.labels, axis, name)] : [];
  const fallback = [...skipped('color', input?.colorName), ...skipped('size', input?.sizeName)];
  return fallback.length > 0 ? fallback.join(options.fallbackSeparator ?? ' / ') : undefined;
}

export function specAxisNeedOneOfEachMessage(labels?: SpecAxisLabelsInput): string {
  return `请至少添加一种${specAxisPair(labels, '或')}`;
}

export function specAxisReduceCountMessage(
  labels: SpecAxisLabelsInput,
  count: number,
  limit: number,
): string {
  return `SKU 组合数量 ${count} 超过上限 ${limit}，请减少${specAxisPair(labels, '或')}数量`;
}

export function specAxisSalesNotFoundRetryMessage(labels?: SpecAxisLabelsInput): string {
  return `没找到这件商品，这次没有加入开单。刚才的信息不会保留，请重新完整说一次款号、${specAxisPair(labels, '、')}和数量，我会按新一轮帮你开单。`;
}

export function specAxisBatchFillHint(labels?: SpecAxisLabelsInput): string {
  // The words stand apart in the sentence, so the labels are taken singly instead of through
  // specAxisPair.
  const { color, size } = resolveSpecAxisLabels(labels);
  return `点击后输入数字，将复制到当前${color}全部${size}`;
}

export function specAxisAddSizePickColorTitle(labels?: SpecAxisLabelsInput): string {
  const { color, size } = resolveSpecAxisLabels(labels);
  return `请选择要加${size}的${color}`;
}
