import {
  buildFinancialReverseHeaderReplayKey,
  buildFinancialReverseSideEffectReplayKey,
  FINANCIAL_REVERSE_HEADER_TABLES,
  type FinancialReverseReplayKey,
  isAllowedFinancialReverseSideEffectReferenceType,
  isDeterministicReverseBillNo,
} from '@marwinto/shared/documents';
import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import {
  buildSettlementAllocationReplayKey,
  isSettlementAllocationReplayEquivalent,
  readSettlementAllocationIdempotencyKey,
  readSettlementAllocationKey,
} from '@marwinto/shared/finance';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isSettlementAllocationOrderTable } from '@marwinto/shared/tables';
import { type PushContext, type PushedRow, textField } from './batch.ts';
import type { Verdict } from './verdict.ts';

/** Skips ledger rows that repeat another row, because two tills have done the same thing. */
export function skipReplayedLedgerRows(
  context: PushContext,
  batch: readonly PushedRow[],
  verdict: Verdict,
): void {
  for (const row of batch) {
    if (!verdict.isOpen(row) || row.operation !== 'create') continue;
    if (row.table === 'settlement_allocations') skipAllocation(context, row, batch, verdict);
    else skipReversal(context, row, verdict);
  }
}

function skipReversal({ backend, tenantId }: PushContext, row: PushedRow, verdict: Verdict): void {
  const entityKey = reversalKeyOf(row);
  if (!entityKey) return;
  const candidates =
    entityKey.field === 'bill_no'
      ? backend.rows.select(row.table, tenantId, { bill_no: entityKey.value })
      : backend.rows.select(row.table, tenantId, { partner_id: textField(row, 'partnerId') });
  const isSame = (candidate: SyncRecord) =>
    reversalKeyOf({ table: row.table, record: candidate })?.value === entityKey.value;
  const canonical = candidates.find(isSame);
  if (!canonical) return;
  verdict.skip(row, {
    reason: 'duplicate_financial_reverse',
    table: row.table,
    entityKey,
    canonicalRecordId: String(canonical.id),
    skippedRecordId: row.id,
  });
}

/** The key that every device gives to the same reversal; null for any other row. */
function reversalKeyOf(row: Pick<PushedRow, 'table' | 'record'>): FinancialReverseReplayKey | null {
  const billNo = textField(row, 'billNo');
  if (FINANCIAL_REVERSE_HEADER_TABLES.has(row.table)) {
    return isDeterministicReverseBillNo(billNo) ? buildFinancialReverseHeaderReplayKey(billNo) : null;
  }
  const referenceType = textField(row, 'referenceType');
  return isAllowedFinancialReverseSideEffectReferenceType(row.table, referenceType)
    ? buildFinancialReverseSideEffectReplayKey(row.record)
    : null;
}

function skipAllocation(
  context: PushContext,
  row: PushedRow,
  batch: readonly PushedRow[],
  verdict: Verdict,
): void {
  const { table, id, record } = row;
  const { backend, tenantId } = context;
  const allocationKey = readSettlementAllocationKey(record);
  const key = allocationKey ?? readSettlementAllocationIdempotencyKey(record) ?? id;
  const entityKey = buildSettlementAllocationReplayKey(key);
  if (!hasAnchor(context, row, batch)) {
    verdict.skip(row, { reason: 'missing_settlement_anchor', table, entityKey, skippedRecordId: id });
    return;
  }
  const [known] = allocationKey
    ? backend.rows.select(table, tenantId, { allocation_key: allocationKey })
    : [];
  if (!known) return;
  if (isSettlementAllocationReplayEquivalent(known, record)) {
    verdict.skip(row, {
      reason: 'duplicate_settlement_allocation',
      table,
      entityKey,
      canonicalRecordId: String(known.id),
      skippedRecordId: id,
    });
  } else {
    const message = '该笔核销已以其他金额入账';
    verdict.reject(row, { code: SYNC_ERROR_CODES.CAUSALITY_CONFLICT, field: 'allocation_key', message });
  }
}

/** Whether the bill, or the version of it, to which money is allocated is here or in the push. */
function hasAnchor({ backend, tenantId }: PushContext, row: PushedRow, batch: readonly PushedRow[]): boolean {
  const table = textField(row, 'orderTable');
  if (!isSettlementAllocationOrderTable(table)) return true;
  const billNo = textField(row, 'orderBillNo');
  const { orderSequence } = row.record;
  const isAnchor = (version: SyncRecord) => orderSequence == null || version.sequence === orderSequence;
  return (
    backend.rows.select(table, tenantId, { bill_no: billNo }).some(isAnchor) ||
    batch.some(
      (other) => other.table === table && textField(other, 'billNo') === billNo && isAnchor(other.record),
    )
  );
}
