import type { Model } from '@marwinto/object-store';
import type { CommonSideEffectTable } from './bindings.ts';
import type { FinanceTable, OrderTable } from './tables.ts';

/** The ledger rows that any document may write. Each row stands in its list once. */
export interface CommonSideEffects {
  readonly stockMovements: readonly Model[];
  readonly arFlows: readonly Model[];
  readonly assetFlows: readonly Model[];
  readonly walletFlows: readonly Model[];
  readonly settlementAllocations: readonly Model[];
}

export interface OrderSideEffects extends CommonSideEffects {
  /** Rows of the document's finance table. */
  readonly financeRecords: readonly Model[];
  readonly financeTable: FinanceTable | undefined;
}

/** All rows of one document that the server doesn't have as they are here. */
export interface UnsyncedOrderAggregate extends OrderSideEffects {
  readonly orderTable: OrderTable;
  readonly billNo: string;
  readonly headerRecords: readonly Model[];
  readonly detailRecords: readonly Model[];
}

export const SIDE_EFFECT_GROUPS: Readonly<Record<CommonSideEffectTable, keyof CommonSideEffects>> = {
  stock_movements: 'stockMovements',
  partner_ar_flows: 'arFlows',
  customer_asset_flows: 'assetFlows',
  partner_wallet_flows: 'walletFlows',
  settlement_allocations: 'settlementAllocations',
};

export function listOrderAggregateGroups(aggregate: UnsyncedOrderAggregate): (readonly Model[])[] {
  return [
    aggregate.headerRecords,
    aggregate.detailRecords,
    ...Object.values(SIDE_EFFECT_GROUPS).map((group) => aggregate[group]),
    aggregate.financeRecords,
  ];
}

export function aggregateHasUnsyncedWork(aggregate: UnsyncedOrderAggregate): boolean {
  return listOrderAggregateGroups(aggregate).some((group) => group.length > 0);
}
