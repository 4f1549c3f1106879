/*
 * Handles conflicts about documents that hold allocations still waiting to be pushed, by rolling
 * back the local versions of those documents. Conflicts are narrowed to cases, grouped by document
 * and rolled back one document at a time, each in a write of its own. Conflicts about refused
 * allocations are matched to documents last, and count as handled only where the rollback went
 * through.
 */
import type { Database } from '@marwinto/object-store';
import { readSyncRecordField, type SyncConflict } from '@marwinto/shared/sync';
import { createLogger } from '../../../diagnostics/index.ts';
import { addSyncNotices, runSyncMutationWrite } from '../../../sync/index.ts';
import { noticesOfPlan } from '../../give-up/index.ts';
import { findLocalRow, handledIdsOf, localRecordOf, readWireRecordId } from '../../orders/cases/records.ts';
import type { AutoResolverResult } from '../../orders/cases/resolver-result.ts';
import { applyOrderAggregatePlan } from '../../orders/side-effects/index.ts';
import {
  detectLinkedSettlementConflictCase,
  isLinkedSettlementOrderConflictCandidate,
  isSourceCapAllocationRejectedConflict,
  type LinkedSettlementCase,
} from './conflicts.ts';
import type { SettledOrder } from './ledger.ts';
import { holdsOtherChanges, planLinkedSettlementRollback } from './rollback.ts';

const log = createLogger('LinkedSettlementAutoResolver');

export class LinkedSettlementAutoResolver {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  /** Documents are settled one by one: the failure of one keeps no other from it. */
  async resolveAll(conflicts: readonly SyncConflict[]): Promise<AutoResolverResult> {
    const candidates = conflicts.filter(isLinkedSettlementOrderConflictCandidate);
    const cases = candidates.map((conflict) => detectLinkedSettlementConflictCase(this.database, conflict));
    // The index ties a candidate to its case, so the nulls may be filtered out of the cases only
    // after this.
    const errors = candidates
      .filter((_, index) => !cases[index])
      .map((conflict) => `Failed to normalize linked settlement conflict: ${readWireRecordId(conflict)}`);
    let failed = errors.length;
    const settled: SyncConflict[] = [];
    const resolvedOrders = new Set<string>();
    const byOrder = Map.groupBy(
      cases.filter((found) => found !== null),
      orderKeyOf,
    );
    for (const [order, ofOrder] of byOrder) {
      try {
        // One rollback serves the whole group, because the plan finds the unsynced versions by
        // table, tenant and bill number, not by conflict.
        await this.rollBack(ofOrder);
        resolvedOrders.add(order);
        settled.push(...ofOrder.map(({ rawConflict }) => rawConflict));
      } catch (error) {
        // This counts conflicts, while errors gets one message per document: three conflicts about
        // one failed document add 3 here and a single message there.
        failed += ofOrder.length;
        errors.push(error instanceof Error ? error.message : String(error));
        log.error('[AUTO-RESOLVE] Linked settlement rollback failed', { order, error });
      }
    }
    // The refused allocations of these documents wait for the version that the next pull brings.
    settled.push(...conflicts.filter((conflict) => resolvedOrders.has(this.allocatedOrderOf(conflict))));
    return {
      resolved: settled.length,
      failed,
      errors,
      handledConflictIds: [...new Set(settled.flatMap(handledIdsOf))],
    };
  }

  private async rollBack([first]: readonly LinkedSettlementCase[]): Promise<void> {
    if (!first) return;
    const { database } = this;
    const notices = await runSyncMutationWrite(database, () => {
      // Asked before the plan is applied, since applying it changes the very rows that this looks
      // at.
      const givesUpChanges = holdsOtherChanges(database, first);
      const plan = planLinkedSettlementRollback(database, first);
      const told = givesUpChanges ? noticesOfPlan(plan) : [];
      applyOrderAggregatePlan(database, plan);
      return told;
    });
    // Reached only when the write has gone through, so a failed rollback tells of nothing given
    // up.
    addSyncNotices(database, notices);
    log.info('[AUTO-RESOLVE] Linked settlement header tail rolled back; ledger rows await rebase', first);
  }

  private allocatedOrderOf(conflict: SyncConflict): string {
    if (!isSourceCapAllocationRejectedConflict(conflict)) return '';
    // The record that the conflict carries goes first, and the stored row is the fallback.
    const row =
      localRecordOf(conflict) ?? findLocalRow(this.database, conflict.table, readWireRecordId(conflict))?.raw;
    return orderKeyOf({
      table: readSyncRecordField(row, 'order_table', 'orderTable'),
      tenantId: readSyncRecordField(row, 'tenant_id', 'tenantId'),
      billNo: readSyncRecordField(row, 'order_bill_no', 'orderBillNo'),
    });
  }
}

/**
 * JSON keeps the parts apart where plain joining would not: a-b with c and a with b-c stay two
 * keys.
 */
function orderKeyOf({ table, tenantId, billNo }: SettledOrder): string {
  return JSON.stringify([table, tenantId, billNo]);
}
