import { formatSensitiveInventory } from '@marwinto/shared/access';
import type { ProductUnits } from '@marwinto/shared/bridge';
import { formatUnifiedQuantityTotal, resolveUnifiedQuantityTotalUnit } from '@marwinto/shared/units';
import { quantityText } from '../../controls/index.ts';
import { readDefaultUnit } from '../../state/index.ts';

/** In the unit that the product is counted in; hidden from whoever may not see the stock. */
export function stockText(quantity: number | null, product: ProductUnits): string {
  if (quantity === null) return formatSensitiveInventory(quantity, false);
  const unit = resolveUnifiedQuantityTotalUnit([product], readDefaultUnit());
  return quantityText(formatUnifiedQuantityTotal({ quantity, unit }));
}
