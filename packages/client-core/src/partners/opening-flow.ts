import type { Database } from '@marwinto/object-store';
import { validateArFlowSign } from '@marwinto/shared/finance';
import { type PartnerType, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { PartnerArFlow } from '../database/index.ts';
import { prepareNewRow } from '../documents/index.ts';

export interface OpeningFlowParams {
  readonly tenantId: string;
  readonly shopId: string;
  readonly partnerType: PartnerType;
  readonly partnerId: string;
  /** Positive: the customer owes the shop, or the shop owes the supplier. */
  readonly openingAmount: number;
  readonly operatedBy: string;
}

interface OpeningFlow {
  readonly flowType: string;
  readonly amount: number;
  readonly remark: string;
}

/** The opening balance as a flow, with the sign of the partners' ledger. */
export function resolveOpeningArFlow(partnerType: PartnerType, openingAmount: number): OpeningFlow {
  const isDebt = openingAmount > 0;
  if (partnerType === 'customer') {
    return {
      flowType: isDebt ? 'receivable' : 'receipt',
      amount: openingAmount,
      remark: isDebt ? '期初欠款' : '期初预收',
    };
  }
  return {
    flowType: isDebt ? 'payable' : 'deposit',
    amount: -openingAmount,
    remark: isDebt ? '期初欠款' : '期初预付',
  };
}

export function prepareOpeningArFlowCreate(
  database: Database,
  { openingAmount, ...owner }: OpeningFlowParams,
): PartnerArFlow {
  const flow = resolveOpeningArFlow(owner.partnerType, openingAmount);
  const referenceType = REFERENCE_TYPES.ADJUSTMENT;
  validateArFlowSign(owner.partnerType, flow.flowType, flow.amount, referenceType);
  const now = new Date();
  return prepareNewRow(database, PartnerArFlow, {
    ...owner,
    ...flow,
    referenceType,
    referenceNo: 'OPEN',
    occurredAt: now,
    operatedAt: now,
    isDeleted: false,
  });
}
