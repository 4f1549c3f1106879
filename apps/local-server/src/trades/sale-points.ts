/*
 * Checks the points of a stored sale against the tenant's rules. The customer's flows in the
 * sale's shop give the points that the sale used and earned, and the rest of the flows give the
 * balance that it could draw on. The functions only read and return a sentence or undefined.
 */
import {
  calculateAssetBalance,
  evaluateRetailPointsDocumentInvariant,
  summarizeSaleOrderPointsFromFlows,
} from '@marwinto/shared/finance';
import { safeSubtract } from '@marwinto/shared/money';
import { resolveTenantRetailPolicySnapshot } from '@marwinto/shared/retail';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import type { Backend } from '../backend.ts';
import { loadSettings } from '../settings/handlers.ts';
import { readAssetFlows } from './assets.ts';

/** Finds a fault in the points of a stored sale. One without points may be older than the rules, and is left alone. */
export function evaluateSalePoints(backend: Backend, tenantId: string, sale: SyncRecord): string | undefined {
  const billNo = String(sale.billNo);
  const pointsDiscountAmount = Number(sale.pointsDiscountAmount ?? 0);
  const flows = readAssetFlows(backend, {
    tenantId,
    shopId: String(sale.shopId),
    customerId: String(sale.customerId),
  });
  const { pointsUsed, pointsEarned } = summarizeSaleOrderPointsFromFlows(flows, billNo);
  // All three must be zero: a discount from points without a matching flow still has to be judged.
  if (pointsUsed === 0 && pointsEarned === 0 && pointsDiscountAmount === 0) return undefined;

  const policy = resolveTenantRetailPolicySnapshot(loadSettings(backend, tenantId));
  // The stored discount includes the part paid by points, so a discount of 30 with 10 from points
  // leaves 20 given by hand. The sale's own flows are left out of the balance: if 20 points were
  // used and 80 remain, 100 were available.
  const verdict = evaluateRetailPointsDocumentInvariant({
    effectivePointsEnabled: policy.pointsEnabled,
    walkIn: isDefaultCustomerByRecord(backend.rows.get('customers', tenantId, sale.customerId)),
    rules: policy.pointsRules,
    totalAmount: Number(sale.totalAmount),
    manualDiscountAmount: safeSubtract(Number(sale.discountAmount), pointsDiscountAmount),
    pointsUsed,
    pointsDiscountAmount,
    pointsEarned,
    availablePointsBefore: calculateAssetBalance(
      flows.filter(({ referenceNo }) => referenceNo !== billNo),
      'points',
    ),
  });
  return verdict.ok ? undefined : verdict.message;
}
