import { formatSensitiveInventory } from '@marwinto/shared/access';
import type { ProductUnits } from '@marwinto/shared/bridge';
import { formatUnifiedQuantityTotal, resolveUnifiedQuantityTotalUnit } from '@marwinto/shared/units';
import { readDefaultUnit } from '../../state/index.ts';

/** In the unit that the product is counted in, with a true minus; hidden from whoever may not see the stock. */
export function stockText(quantity: number | null, product: ProductUnits): string {
  if (quantity === null) return formatSensitiveInventory(quantity, false);
  const unit = resolveUnifiedQuantityTotalUnit([product], readDefaultUnit());
  return formatUnifiedQuantityTotal({ quantity, unit }, { grouping: true }).replace('-', '−');
}
