/*
 * Reads the asset flows of one customer in one shop and derives the balance of one asset type from
 * them, anew on each call.
 */
import {
  type CustomerAssetFlowLike,
  type CustomerAssetType,
  calculateAssetBalance,
} from '@marwinto/shared/finance';
import type { Backend } from '../backend.ts';

export interface AssetHolder {
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
}

/** The customer's flows that still count: those of a voided document have lapsed with it. */
export function readAssetFlows(
  { rows }: Pick<Backend, 'rows'>,
  { tenantId, shopId, customerId }: AssetHolder,
): CustomerAssetFlowLike[] {
  // The shop is part of the match, so flows of the same customer in another shop don't count here.
  const match = { customer_id: customerId, shop_id: shopId };
  return rows.selectEffective('customer_asset_flows', tenantId, match);
}

export function readAssetBalance(
  backend: Backend,
  holder: AssetHolder,
  assetType: CustomerAssetType,
): number {
  return calculateAssetBalance(readAssetFlows(backend, holder), assetType);
}
