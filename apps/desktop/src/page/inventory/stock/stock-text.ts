import { formatSensitiveInventory } from '@marwinto/shared/access';
import type { ProductUnits } from '@marwinto/shared/bridge';
import { formatUnifiedQuantityTotal, resolveUnifiedQuantityTotalUnit } from '@marwinto/shared/units';
import { quantityText } from '../../controls/index.ts';
import { readDefaultUnit } from '../../state/index.ts';

/** The stock in the product's own unit, hidden from a user who may not see it. */
export function stockText(quantity: number | null, product: ProductUnits): string {
  if (quantity === null) return formatSensitiveInventory(quantity, false);
  const unit = resolveUnifiedQuantityTotalUnit([product], readDefaultUnit());
  return quantityText(formatUnifiedQuantityTotal({ quantity, unit }));
}
