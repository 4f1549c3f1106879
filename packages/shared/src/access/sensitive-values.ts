/*
 * Turns figures into display text and swaps in a mask when the user lacks the right to see them.
 * The callers decide the right and pass it as a flag; nothing here looks up a permission. The
 * stock formatters build on the general value formatter, while the off-sale question and the
 * shortage notice change their whole sentence instead of masking a number inside it.
 */
import { formatCurrencyCompact } from '../money/display.ts';
import { addQuantities } from '../money/quantity.ts';
import { formatQuantityNumber } from '../units/quantity-display.ts';
import type { QuantityMeasure } from '../units/quantity-measure.ts';
import {
  formatUnifiedQuantityTotal,
  type QuantityUnitItem,
  resolveUnifiedQuantityTotalUnit,
} from '../units/quantity-totals.ts';

export const SENSITIVE_INVENTORY_VIEW_PERMISSION = 'sensitive.inventory.view';

/** Stands for a figure or a text that the user may not see. */
export const HIDDEN_VALUE = '****';

export type SensitiveValueKind = 'currency' | 'percent' | 'phone' | 'text';

export interface SensitiveValueRequest {
  readonly kind: SensitiveValueKind;
  readonly allowed: boolean;
  readonly value: number | string | null | undefined;
  /** In place of the kind's own mask. */
  readonly mask?: string | undefined;
}

/** A product that still holds stock. */
export interface StockedProduct extends QuantityUnitItem {
  readonly inventory: number;
}

/**
 * For a single product the caller supplies the total; for a batch it is summed from the units, so
 * only the single form carries totalQuantity.
 */
export type DeactivateInventoryOptions = {
  readonly canViewQuantity: boolean;
  readonly units: readonly StockedProduct[];
  readonly defaultUnit?: string | undefined;
} & ({ readonly scope: 'single'; readonly totalQuantity: number } | { readonly scope: 'batch' });

export function formatSensitiveValue({ kind, allowed, value, mask }: SensitiveValueRequest): string {
  const text = String(value ?? '');
  // The right is checked before emptiness, so a hidden value that is missing still shows a mask
  // and does not reveal that it is blank.
  if (!allowed) return mask || maskedForm(kind, text);
  if (text === '') return '';
  if (kind === 'currency') return formatCurrencyCompact(Number(value), { grouping: true });
  // The value is already in percent and is not multiplied: 0.125 reads 0.13%, not 12.5%.
  if (kind === 'percent') return `${Number(value).toFixed(2)}%`;
  return text;
}

function maskedForm(kind: SensitiveValueKind, text: string): string {
  if (kind === 'currency') return '¥**';
  if (kind === 'percent') return '**%';
  // Three leading and four trailing characters stay readable, so a text of seven or fewer would be
  // shown whole; it gets the full mask instead.
  if (kind === 'phone' && text.length > 7) return text.slice(0, 3) + HIDDEN_VALUE + text.slice(-4);
  return HIDDEN_VALUE;
}

export function formatSensitiveInventory(
  value: number | string | null | undefined,
  allowed: boolean,
): string {
  return formatSensitiveValue({ kind: 'text', allowed, value });
}

export function formatSensitiveInventoryWithSkuCount(
  inventory: number | null | undefined,
  skuCount: number | null | undefined,
  allowed: boolean,
): string {
  // Only the stock is masked, never the SKU count. A count of 0, null or undefined is written as
  // 1.
  return `${formatSensitiveInventory(inventory ?? 0, allowed)}/${skuCount || 1}`;
}

/** Asks before products that still hold stock are taken off sale. */
export function buildDeactivateInventoryConfirmMessage(options: DeactivateInventoryOptions): string {
  const { canViewQuantity, units } = options;
  // Without the right no unit is resolved, which also sends a batch to the sentence without a
  // total below.
  const unit = canViewQuantity ? resolveUnifiedQuantityTotalUnit(units, options.defaultUnit) : undefined;
  if (options.scope === 'single') {
    if (!canViewQuantity) return '该商品仍有库存，确定要下架吗？';
    const total = formatUnifiedQuantityTotal({ quantity: options.totalQuantity, unit });
    return `该商品还有 ${total}库存，确定要下架吗？`;
  }
  // Amounts in mixed units have no meaningful sum, so the question falls back to the number of
  // products even for a user who may see stock.
  if (!unit || unit.kind === 'mixed') return `选中的商品中有 ${units.length} 个仍有库存，确定要下架吗？`;
  const quantity = units.reduce((sum, { inventory }) => addQuantities(sum, inventory), 0);
  const total = formatUnifiedQuantityTotal({ quantity, unit });
  return `选中的商品中有 ${units.length} 个有库存（共 ${total}），确定要下架吗？`;
}

export function formatInventoryShortageMessage(
  inventory: number,
  includeQuantity = true,
  measure?: QuantityMeasure,
): string {
  if (!includeQuantity) return '库存不足';
  // Without a continuous measure the number is printed as it came, with neither rounding nor a
  // unit.
  if (measure?.kind !== 'continuous') return `库存${inventory}`;
  const { decimals, symbol } = measure.unit;
  return `库存${formatQuantityNumber(inventory, { decimals })}${symbol}`;
}

/** A masked or empty figure is never highlighted. */
export function sensitivePositiveValueStyle<Style>(
  canView: boolean,
  value: number | null | undefined,
  positiveStyle: Style,
): Style | undefined {
  return canView && (value ?? 0) > 0 ? positiveStyle : undefined;
}
