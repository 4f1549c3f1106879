/*
 * Decides whether a user can settle a document and records what the page showed of it. At
 * settlement a fresh target is built from the live row by the same rules and compared with the one
 * that came back. A condition added to buildDocumentSettlementTarget therefore governs both the
 * offer and the settlement.
 */
import { matchesPermission, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type { DocumentSettlementTarget } from '@marwinto/shared/bridge';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import { amountsEqual, fitsDecimalScale, toCents } from '@marwinto/shared/money';
import { ValidationError } from '../../database/index.ts';
import { isCancelledRow, type SettledHeader } from '../../reads/index.ts';

/** The user who settles, and the shop where he does. */
export interface SettlementScope {
  readonly tenantId: string;
  readonly shopId: string;
  readonly userId: string;
  readonly permissions: readonly string[];
}

const PURCHASE_PERMISSIONS = ['goods.purchase.view', 'goods.purchase.create', PURCHASE_PRICE_PERMISSION];
const SALES_PERMISSIONS = ['sales.view', 'sales.final_payment'];

/** The target by which the page settles exactly the document it showed; undefined when this user can't settle it. */
export function buildDocumentSettlementTarget(
  orderTable: SettlementOrderTable,
  head: SettledHeader,
  scope: SettlementScope,
  unpaid: number,
  blocked = false,
): DocumentSettlementTarget | undefined {
  // A row that isn't synced yet gives no target. The finite check precedes toCents, so NaN and
  // infinity are out before the conversion, and a debt that comes to 0 cents counts as settled.
  const isOpen =
    !blocked &&
    maySettleDocument(orderTable, head, scope) &&
    head.tenant_id === scope.tenantId &&
    head.shop_id === scope.shopId &&
    (head.event_type === 'created' || head.event_type === 'modified') &&
    !isCancelledRow(head) &&
    head._status === 'synced' &&
    Number.isFinite(unpaid) &&
    toCents(unpaid) > 0;
  return isOpen ? { orderTable, orderId: head.id, billNo: head.bill_no, expectedUnpaid: unpaid } : undefined;
}

/**
 * Looks at permissions and the creator only; the state of the document is checked by
 * buildDocumentSettlementTarget.
 */
export function maySettleDocument(
  orderTable: SettlementOrderTable,
  head: SettledHeader,
  { userId, permissions }: Pick<SettlementScope, 'userId' | 'permissions'>,
): boolean {
  const may = (permission: string) => matchesPermission(permissions, permission);
  if (orderTable === 'purchase_orders') return PURCHASE_PERMISSIONS.every(may);
  // The creator matters for sales orders alone. A user without the permission to view others'
  // orders can settle his own but not a colleague's, while an exchange needs just the sales
  // permissions.
  const isVisible =
    orderTable !== 'sales_orders' || head.created_by === userId || may('sensitive.order.view_others');
  return isVisible && SALES_PERMISSIONS.every(may);
}

/** Refuses when the document, or what is open on it, is no longer what the user saw. */
export function assertDocumentSettlementTarget(
  target: DocumentSettlementTarget,
  head: SettledHeader | undefined,
  scope: SettlementScope,
  unpaid: number,
  amount: number,
  blocked?: boolean,
): void {
  // Stays undefined when the row is missing or can't be settled. The first comparison below then
  // fails, so the later ones may read live directly.
  const live = head && buildDocumentSettlementTarget(target.orderTable, head, scope, unpaid, blocked);
  // With 80.00 open and expected, amounts of 80 and 30.5 hold, while 0, 80.01 and 30.555 are
  // refused.
  const holds =
    live?.orderId === target.orderId &&
    live.billNo === target.billNo &&
    isWholeCents(target.expectedUnpaid) &&
    amountsEqual(target.expectedUnpaid, unpaid) &&
    isWholeCents(amount) &&
    amount > 0 &&
    toCents(amount) <= toCents(unpaid);
  if (!holds) throw new ValidationError('余款已变更或当前单据不可结算，请重新查询');
}

/**
 * Refuses NaN, infinity and fractions of a cent.
 */
function isWholeCents(amount: number): boolean {
  return Number.isFinite(amount) && fitsDecimalScale(amount, 2);
}
