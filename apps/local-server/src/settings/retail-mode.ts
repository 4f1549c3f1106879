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

/** What a till has written before the switch keeps to the rules of then, as long as it may still be on its way. */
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
