import type { Database } from '@marwinto/object-store';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import type { BillKey } from '../database/index.ts';
import { loadOrderSettlementBreakdowns } from './allocations.ts';
import { directionOf } from './settled-documents.ts';
import { loadSourceRemainingCapacities } from './settlement-facts.ts';

export interface IdleSettlement {
  readonly sourceBillNo: string;
  readonly amount: number;
}

/** Money that a document was paid with later, and that lies idle since the document is void. */
export function loadIdleSettlements(
  database: Database,
  table: SettlementOrderTable,
  { tenantId, billNo }: BillKey,
): IdleSettlement[] {
  const linked = loadOrderSettlementBreakdowns({ database, tenantId, table, billNos: [billNo] });
  const allocations = linked.get(billNo)?.linkedAllocations ?? [];
  const idle = loadSourceRemainingCapacities({
    database,
    tenantId,
    direction: directionOf(table),
    sourceBillNos: allocations.map(({ sourceBillNo }) => sourceBillNo),
  });
  return allocations.map(({ sourceBillNo, amount }) => ({
    sourceBillNo,
    amount: Math.min(amount, idle.get(sourceBillNo) ?? 0),
  }));
}
