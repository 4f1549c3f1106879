import { resolveTenantRetailPolicySnapshot, type TenantRetailPolicySnapshot } from '@marwinto/shared/retail';
import { retailSettlementEnabledFromSettings, type TenantSettings } from '@marwinto/shared/tenant';
import { KEPT_MS } from '../organisation/past-rights.ts';

const SWITCHED_ON_AT = 'retailSettlementSwitchedOnAt';

/** Notes when retail settlement is switched on. */
export function noteRetailMode(before: TenantSettings, after: TenantSettings, now: number): TenantSettings {
  const isSwitchedOn =
    retailSettlementEnabledFromSettings(after) && !retailSettlementEnabledFromSettings(before);
  return isSwitchedOn ? { ...after, [SWITCHED_ON_AT]: now } : after;
}

/** The retail mode for a row of that time: rows from before the switch keep the old rules while they may still come. */
export function resolveRetailModeAt(
  settings: TenantSettings,
  time: number,
  now: number,
): Pick<TenantRetailPolicySnapshot, 'retailEnabled' | 'retailEverEnabled'> {
  const switchedOnAt = Number(settings[SWITCHED_ON_AT] ?? 0);
  const isOfBefore = time <= switchedOnAt && now - switchedOnAt < KEPT_MS;
  return isOfBefore
    ? { retailEnabled: false, retailEverEnabled: false }
    : resolveTenantRetailPolicySnapshot(settings);
}
