import type { SyncRecord } from '../sync/payload.ts';
import {
  getTerminalEventPermission,
  isSettlementAllocationOrderTable,
  normalizeDocumentHeaderTable,
} from '../tables/manifest.ts';
import { allow, NO_POLICY, readText, type SyncWrite, type SyncWriteDecision } from './decision.ts';

type PermissionsByHeader = ReadonlyMap<string, readonly string[]>;

export const ORDER_HEADER_CREATE_PERMISSION: PermissionsByHeader = new Map([
  ['sales_orders', ['sales.create']],
  ['sales_exchanges', ['sales.return']],
  ['purchase_orders', ['goods.purchase.create']],
  // The purchase screen writes returns, and so does the screen for returns, which the right to void opens.
  ['purchase_returns', ['goods.purchase.create', 'goods.purchase.void']],
  ['inventory_checks', ['goods.inventory_check.create']],
  ['inventory_transfers', ['goods.inventory_transfer.create']],
]);

/** Settling a document updates its paid amount, so users who may settle it need no right to create such documents. */
const PAYMENT_ALLOCATION_PERMISSIONS: PermissionsByHeader = new Map([
  ['sales_orders', ['sales.create', 'sales.final_payment', 'sales.return']],
  ['purchase_orders', ['goods.purchase.create', 'goods.purchase.void']],
  ['sales_exchanges', ['sales.return', 'sales.final_payment']],
]);

/** A line needs what its header needs. */
export function resolveDocumentWritePermission({ table, operation, record }: SyncWrite): SyncWriteDecision {
  // A change or a voiding is a new version: no version is ever removed.
  if (operation === 'delete') return NO_POLICY;
  const header = normalizeDocumentHeaderTable(table);
  const event = readEvent(record);

  const terminal = event === undefined ? undefined : getTerminalEventPermission(header, event);
  if (terminal !== undefined) return allow(terminal, `${header}.${event}`);

  const allocation = PAYMENT_ALLOCATION_PERMISSIONS.get(header);
  if (allocation && isPaymentAllocation(record)) return allow(allocation, `${header}.payment_allocation`);
  const create = ORDER_HEADER_CREATE_PERMISSION.get(header);
  return create ? allow(create, `${header}.create`) : NO_POLICY;
}

function readEvent(record: SyncRecord): string | undefined {
  return readText(record, 'eventType') ?? readText(record, 'status');
}

/** A version of a header that restates what has been paid. */
export function isPaymentAllocation(record: SyncRecord): boolean {
  return readEvent(record) === 'modified' && record.paidAmount !== undefined;
}

/** An allocation needs what restating the paid amount of its document needs. */
export function resolveSettlementAllocationPermission({ record }: SyncWrite): SyncWriteDecision {
  const orderTable = readText(record, 'orderTable') ?? '';
  const allocation = PAYMENT_ALLOCATION_PERMISSIONS.get(orderTable);
  return allocation && isSettlementAllocationOrderTable(orderTable)
    ? allow(allocation, `${orderTable}.settlement_allocation`)
    : NO_POLICY;
}
