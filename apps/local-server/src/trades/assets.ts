import { buildEffectiveBusinessSql } from '@marwinto/shared/documents';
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
  { database }: Pick<Backend, 'database'>,
  { tenantId, shopId, customerId }: AssetHolder,
): CustomerAssetFlowLike[] {
  const table = 'customer_asset_flows';
  const counts = buildEffectiveBusinessSql({ table, alias: 'flow', dialect: 'sqlite', tenantId });
  return database
    .all(
      `select body from ${table} as flow where customer_id = ? and shop_id = ? and ${counts}`,
      customerId,
      shopId,
    )
    .map(({ body }) => JSON.parse(String(body)));
}

export function readAssetBalance(
  backend: Backend,
  holder: AssetHolder,
  assetType: CustomerAssetType,
): number {
  return calculateAssetBalance(readAssetFlows(backend, holder), assetType);
}
