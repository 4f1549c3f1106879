import { hasAnyPermission } from '../../access/permissions.ts';
import type { SyncRecord } from '../../sync/payload.ts';
import { isPaymentAllocation } from '../../write-policy/document-writes.ts';
import {
  isPaymentAllocationHeaderTable,
  PAYMENT_ALLOCATION_BASE_PERMISSIONS,
} from '../../write-policy/payment-fields.ts';

/** Whether a pushed header may change nothing but the payment. */
export function requiresPaymentAllocationFieldScope({
  table,
  record,
  permissions,
}: {
  readonly table: string;
  readonly record: SyncRecord;
  readonly permissions: readonly string[];
}): boolean {
  return (
    isPaymentAllocationHeaderTable(table) &&
    isPaymentAllocation(record) &&
    !hasAnyPermission(permissions, [PAYMENT_ALLOCATION_BASE_PERMISSIONS[table]])
  );
}
