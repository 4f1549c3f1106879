/*
 * Guards a rule that ties a setting to the goods: it compares the default unit before and after a
 * change, and throws a 409 if the new one already serves as a pack unit.
 */
import { readBaseUnitSettingsFromTenantSettings } from '@marwinto/shared/server-api';
import type { TenantSettings } from '@marwinto/shared/tenant';
import { isSameBaseOrPackUnitExact } from '@marwinto/shared/units';
import type { Backend } from '../backend.ts';
import { Refusal } from '../http/refusal.ts';

/** Refuses a unit in which some goods are packed: counted and packed in one unit, they could never be changed again. */
export function requireFreeDefaultUnit(
  { rows }: Pick<Backend, 'rows'>,
  tenantId: string,
  before: TenantSettings,
  settings: TenantSettings,
): void {
  const { defaultUnit } = readBaseUnitSettingsFromTenantSettings(settings);
  // An unchanged unit passes unchecked, so the other members of the section can still be saved.
  if (defaultUnit === readBaseUnitSettingsFromTenantSettings(before).defaultUnit) return;
  // A pack unit counts only while its product is live too.
  const isPackUnit = rows
    .selectLive('product_unit_conversions', tenantId)
    .some(
      ({ packUnitName, productBusinessId }) =>
        isSameBaseOrPackUnitExact(String(packUnitName), defaultUnit) &&
        rows.selectLive('products', tenantId, { business_id: String(productBusinessId) }).length > 0,
    );
  if (!isPackUnit) return;
  throw new Refusal(
    409,
    'DOMAIN_RULE_REJECTED',
    `已有商品以「${defaultUnit}」为包装单位，不能设为默认基本单位`,
  );
}
