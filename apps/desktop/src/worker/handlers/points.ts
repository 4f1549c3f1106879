import { queryCustomerAssetBalance, queryCustomerAssetFlows } from '@marwinto/client-core/reads';
import { confirmedRetailMode, confirmedRetailPointsSettings } from '@marwinto/client-core/tenant-settings';
import { hasAnyPermission, matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, CustomerPoints, PointsAdjustmentInput } from '@marwinto/shared/bridge';
import type { HandlerDeps } from './family.ts';

const MOST_FLOWS = 100;
const CAN_SEE_POINTS = ['customer.view', 'sales.create', 'sales.view'];

export function readCustomerPoints(
  { database }: HandlerDeps,
  { tenantId, shopId, permissions }: CatalogScope,
  { customerId, limit = 0 }: { readonly customerId: string; readonly limit?: number },
): CustomerPoints {
  if (!hasAnyPermission(permissions, CAN_SEE_POINTS)) throw new Error('当前账号无权查看客户积分');
  const retailEnabled = confirmedRetailMode(tenantId);
  const pointsSettings = confirmedRetailPointsSettings(tenantId);
  const flows = queryCustomerAssetFlows(database, tenantId, shopId, customerId, 'points');
  return {
    balance: queryCustomerAssetBalance(database, tenantId, shopId, customerId, 'points'),
    retailEnabled,
    pointsSettings,
    effectiveEnabled: retailEnabled && pointsSettings.enabled,
    flows: flows.slice(0, limit > 0 ? limit : MOST_FLOWS).map((flow) => ({
      id: flow.id,
      flowType: flow.flow_type,
      points: Math.trunc(flow.delta ?? 0),
      referenceType: flow.reference_type,
      referenceNo: flow.reference_no,
      remark: flow.remark ?? null,
      occurredAt: flow.occurred_at ?? 0,
      createdBy: flow.operated_by,
    })),
  };
}

export async function adjustCustomerPoints(
  { database, runtime, syncAfterOnlineWrite }: HandlerDeps,
  { tenantId, shopId, userId, permissions }: CatalogScope,
  { customerId, delta, remark, clientRequestId }: PointsAdjustmentInput,
): Promise<{ readonly balance: number }> {
  if (!matchesPermission(permissions, 'customer.points_adjust')) throw new Error('当前账号无权调整客户积分');
  await runtime.points.adjustCustomerPoints({
    tenantId,
    shopId,
    customerId,
    delta,
    remark,
    operatedBy: userId,
    permissions,
    clientRequestId,
  });
  await syncAfterOnlineWrite();
  return { balance: queryCustomerAssetBalance(database, tenantId, shopId, customerId, 'points') };
}
