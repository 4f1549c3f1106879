/*
 * Decides whether a user may run a command, and states the permissions of some commands as lists.
 * Both come from the shared write policy: the assertion asks it about one request, while the lists
 * are computed once, when the module loads, by asking it about sample records. The `canCreate`
 * functions then test these lists against a check from the caller.
 */
import { resolveReceiptWorkspaceCapability } from '@marwinto/shared/finance';
import {
  canPerformSyncWrite,
  getSyncWriteRequiredPermissions,
  type SyncWriteRequest,
} from '@marwinto/shared/write-policy';

/** Refuses a write before its rows are prepared. The writer judges each row again by the same rules. */
export class SyncWritePermissionError extends Error {
  override readonly name = 'SyncWritePermissionError';
  readonly code = 'sync_write_permission_denied';
  readonly table: string;
  readonly requiredPermissions: readonly string[];
  /** Names no permission codes, which only help the person who grants them. */
  readonly userMessage: string;

  constructor(table: string, requiredPermissions: readonly string[], label = '') {
    // An empty label counts as none, hence `||` and not `??`: the message then names the table,
    // and `userMessage` speaks of the action in general.
    super(`无权限操作：${label || table}需要 ${requiredPermissions.join(' / ')} 权限`);
    this.userMessage = label ? `当前账号没有权限：${label}` : '当前账号没有执行此操作的权限';
    this.table = table;
    this.requiredPermissions = requiredPermissions;
  }
}

/** The label names the action in the user's words: `创建销售单`. */
export function assertCanWriteSyncTable(
  permissions: readonly string[],
  { label, ...request }: SyncWriteRequest & { readonly label?: string | undefined },
): void {
  if (canPerformSyncWrite(permissions, request)) return;
  // Asked only after a refusal, to name in the error what would have been enough.
  const required = getSyncWriteRequiredPermissions(request);
  throw new SyncWritePermissionError(request.table, required, label);
}

// Any one permission of a list is enough.

export const STANDALONE_RECEIPT_PERMISSIONS = toCreate('receipts', { referenceType: 'manual_receipt' });
export const STORED_VALUE_TOP_UP_PERMISSIONS = toCreate('receipts', {
  referenceType: 'manual_receipt',
  receiptKind: 'stored_value_top_up',
});
/**
 * Several kinds of receipt can ask for the same permission, so the set drops repeats and keeps the
 * order of first appearance.
 */
export const RECEIPT_CREATE_PERMISSIONS: readonly string[] = [
  ...new Set([
    ...toCreate('receipts', { referenceType: 'sales' }),
    ...toCreate('receipts', { referenceType: 'sales_exchange_out' }),
    ...STANDALONE_RECEIPT_PERMISSIONS,
  ]),
];
export const PAYMENT_CREATE_PERMISSIONS = toCreate('payments', { referenceType: 'manual_payment' });
export const EXPENSE_CREATE_PERMISSIONS = toCreate('expenses');
export const PURCHASE_RETURN_PERMISSIONS = toCreate('purchase_returns', { eventType: 'created' });

/**
 * A function declaration is hoisted, so the constants above can call it while the module loads; a
 * `const` arrow function would throw there.
 */
function toCreate(table: string, record?: SyncWriteRequest['record']): readonly string[] {
  return getSyncWriteRequiredPermissions({ table, record });
}

/** Whether the caller holds a permission. */
export type PermissionCheck = (permission: string) => boolean;

export function canCreateStandaloneReceipt(check: PermissionCheck): boolean {
  return STANDALONE_RECEIPT_PERMISSIONS.some(check);
}

export function canCreatePayment(check: PermissionCheck): boolean {
  return PAYMENT_CREATE_PERMISSIONS.some(check);
}

export function canCreatePurchaseReturn(check: PermissionCheck): boolean {
  return PURCHASE_RETURN_PERMISSIONS.some(check);
}

/**
 * Takes the whole list and not a check, because the shared capability is resolved from the list.
 */
export function canPreviewReceiptSettlement(permissions: readonly string[], isRetail: boolean): boolean {
  return resolveReceiptWorkspaceCapability({ permissions, retailMode: isRetail }).canPreviewReceiptSettlement;
}

export const MASTER_DATA_TABLE_BY_TYPE: ReadonlyMap<string, string> = new Map([
  ['category', 'product_categories'],
  ['color', 'colors'],
  ['size', 'sizes'],
  ['customer_tag', 'customer_tags'],
]);

export function getMasterDataTableName(type: string): string | undefined {
  return MASTER_DATA_TABLE_BY_TYPE.get(type);
}
