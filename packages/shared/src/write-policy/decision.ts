import type { SyncRecord } from '../sync/payload.ts';

export type SyncWriteOperation = 'create' | 'update' | 'delete';

/** The fields that name the acting user: users may write only their own id there. */
export const SYNC_RECORD_PRINCIPAL_FIELDS = ['userId', 'operatedBy', 'cancelledBy'] as const;

export type SyncWriteDenyReason = 'push_denied' | 'unknown_table' | 'no_policy';

export type SyncWriteDecision =
  | {
      readonly allowed: true;
      /** One of these permissions is enough. */
      readonly requiredPermissions: readonly string[];
      /** What the write does in the business, for example "sales_orders.payment_allocation". */
      readonly businessAction: string;
    }
  | {
      readonly allowed: false;
      readonly requiredPermissions: readonly never[];
      readonly denyReason?: SyncWriteDenyReason;
    };

export interface SyncWrite {
  readonly table: string;
  readonly operation: SyncWriteOperation;
  readonly record: SyncRecord;
}

/** The rule for the rows of one or several tables. */
export type SyncWriteRule = (write: SyncWrite) => SyncWriteDecision;

export function allow(
  requiredPermissions: string | readonly string[],
  businessAction: string,
): SyncWriteDecision {
  const permissions =
    typeof requiredPermissions === 'string' ? [requiredPermissions] : [...requiredPermissions];
  if (permissions.length === 0) return { allowed: false, requiredPermissions: [] };
  return { allowed: true, requiredPermissions: permissions, businessAction };
}

export function deny(denyReason: SyncWriteDenyReason): SyncWriteDecision {
  return { allowed: false, requiredPermissions: [], denyReason };
}

/** A row for which no rule exists can't be written by anybody. */
export const NO_POLICY = deny('no_policy');

export function readText(record: SyncRecord, field: string): string | undefined {
  const value = record[field];
  return typeof value === 'string' && value !== '' ? value : undefined;
}

export function isDelete({ operation, record }: SyncWrite): boolean {
  return operation === 'delete' || record.isDeleted === true;
}
