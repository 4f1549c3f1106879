/*
 * Decides which permissions admit a row of the ledger tables, such as receipts, payments, stock
 * movements and partner flows. `resolveLedgerWritePermission` picks a rule by table, and most
 * tables share `resolveReferenceFlowPermission`, which judges a row by what caused it. The map
 * behind that rule is built once at load from the permissions of the documents themselves, so a
 * document and its ledger rows stay in step. A row that no rule covers is refused with
 * `NO_POLICY`.
 */
import { resolveReferenceTypeSyncPermission } from '../documents/cancellation.ts';
import { resolveCustomerAssetWriteRule } from '../finance/customer-asset-types.ts';
import { OPENING_BALANCE_ADJUSTMENT, openingBalancePermission } from '../finance/opening-balance.ts';
import { STORED_VALUE_TOP_UP } from '../retail/settlement.ts';
import type { SyncRecord } from '../sync/payload.ts';
import { getTerminalEventPermission } from '../tables/manifest.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import {
  allow,
  NO_POLICY,
  readText,
  type SyncWrite,
  type SyncWriteDecision,
  type SyncWriteRule,
} from './decision.ts';
import { ORDER_HEADER_CREATE_PERMISSION, resolveSettlementAllocationPermission } from './document-writes.ts';
import { resolveOperationLogPermission } from './operation-log-writes.ts';

type Permissions = string | readonly string[];

/**
 * These two constants must stay above the map, which reads them while the module loads. The
 * helpers that fill the map may stand below it because function declarations are hoisted.
 */
const SETTLE_WITH_CUSTOMERS = 'sales.final_payment';
const PAY_SUPPLIERS = 'goods.purchase.create';

/**
 * Which permission codes admit a ledger row, by the reference type of what caused it. The rows of a document need
 * what the document itself needs: whoever may write the one can write the other.
 */
export const REFERENCE_TYPE_PERMISSIONS: ReadonlyMap<string, Permissions> = new Map([
  ...createdWith('sales_orders', REFERENCE_TYPES.SALES, 'sale'),
  ...createdWith('sales_exchanges', REFERENCE_TYPES.SALES_EXCHANGE_IN, REFERENCE_TYPES.SALES_EXCHANGE_OUT),
  ...createdWith('purchase_orders', REFERENCE_TYPES.PURCHASE, 'purchase_order'),
  ...createdWith('purchase_returns', REFERENCE_TYPES.PURCHASE_RETURN),
  ...createdWith('inventory_checks', REFERENCE_TYPES.CHECK),
  ...createdWith('inventory_transfers', REFERENCE_TYPES.TRANSFER, 'inventory_transfer'),

  ...cancelledWith('sales_orders', REFERENCE_TYPES.SALES_CANCELLATION),
  ...cancelledWith(
    'sales_exchanges',
    REFERENCE_TYPES.SALES_EXCHANGE_IN_CANCEL,
    REFERENCE_TYPES.SALES_EXCHANGE_OUT_CANCEL,
  ),
  ...cancelledWith('purchase_orders', REFERENCE_TYPES.PURCHASE_CANCELLATION),
  ...cancelledWith('purchase_returns', REFERENCE_TYPES.PURCHASE_RETURN_CANCELLATION),
  ...cancelledWith('inventory_checks', REFERENCE_TYPES.CHECK_CANCELLATION),
  ...cancelledWith(
    'inventory_transfers',
    REFERENCE_TYPES.TRANSFER_CANCELLATION,
    'inventory_transfer_cancellation',
  ),

  ...entries('goods.product.create', 'product_init'),
  ...entries(SETTLE_WITH_CUSTOMERS, REFERENCE_TYPES.MANUAL_RECEIPT),
  ...entries(PAY_SUPPLIERS, REFERENCE_TYPES.MANUAL_PAYMENT),
  // Customers and suppliers alike can keep a deposit.
  ...entries(
    [SETTLE_WITH_CUSTOMERS, PAY_SUPPLIERS],
    REFERENCE_TYPES.DEPOSIT,
    REFERENCE_TYPES.WITHDRAW,
    REFERENCE_TYPES.BALANCE_ADJUST,
  ),
]);

function createdWith(header: string, ...referenceTypes: readonly string[]) {
  return entries(ORDER_HEADER_CREATE_PERMISSION.get(header), ...referenceTypes);
}

/**
 * The permission is the one for the header's own `cancelled` event, so whoever may void a document
 * may also write the rows that reverse it.
 */
function cancelledWith(header: string, ...referenceTypes: readonly string[]) {
  return entries(getTerminalEventPermission(header, 'cancelled'), ...referenceTypes);
}

function entries(
  permissions: Permissions | undefined,
  ...referenceTypes: readonly string[]
): (readonly [string, Permissions])[] {
  // Without a permission no pair is made, so the reference types stay out of the map and can't be
  // found with an undefined value. With one, two reference types give two pairs that share it.
  return permissions === undefined ? [] : referenceTypes.map((type) => [type, permissions]);
}

/** The permission for rows that name no cause, by table. */
const FALLBACK_PERMISSIONS: ReadonlyMap<string, string> = new Map([
  ['receipts', SETTLE_WITH_CUSTOMERS],
  ['payments', PAY_SUPPLIERS],
  ['expenses', 'sales.expense'],
]);

/**
 * Tries the cause first, then the two kinds of balance adjustment, and the table's fallback last.
 * A stock movement caused by `sale` needs `sales.create`, as its order does; one without a cause
 * is refused, since `stock_movements` has no fallback.
 */
export function resolveReferenceFlowPermission({ table, record }: SyncWrite): SyncWriteDecision {
  const referenceType = readText(record, 'referenceType') ?? '';
  const ofCause = resolveReferenceTypeSyncPermission(referenceType, REFERENCE_TYPE_PERMISSIONS);
  if (ofCause !== undefined) return allow(ofCause, referenceType);

  if (referenceType === OPENING_BALANCE_ADJUSTMENT) {
    const partnerType = readPartnerType(record);
    // A partner that is neither customer nor supplier ends the search here, so such a row never
    // reaches the fallback of its table.
    return partnerType ? allow(openingBalancePermission(partnerType), OPENING_BALANCE_ACTION) : NO_POLICY;
  }
  // Unlike the case above, an unknown partner type leaves this undefined and the table decides.
  // For `partner_ar_flows`, which has no fallback, that means a refusal.
  const adjustment =
    referenceType === REFERENCE_TYPES.ADJUSTMENT ? resolveAdjustmentPermission(record) : undefined;
  if (adjustment !== undefined) return allow(adjustment, OPENING_BALANCE_ACTION);

  const fallback = FALLBACK_PERMISSIONS.get(table);
  return fallback === undefined ? NO_POLICY : allow(fallback, fallback);
}

const OPENING_BALANCE_ACTION = 'opening_balance.adjustment';

/** The balance with which a partner is created: the right to create customers covers theirs. */
function resolveAdjustmentPermission(record: SyncRecord): Permissions | undefined {
  const partnerType = readPartnerType(record);
  if (partnerType === undefined) return undefined;
  const permission = openingBalancePermission(partnerType);
  // One permission of the list is enough. `resolveActualWrite` turns an `ADJUSTMENT` in
  // `partner_ar_flows` into an `OPENING_BALANCE_ADJUSTMENT` unless its partner is new, so
  // `customer.create` doesn't cover later changes to what an existing customer owes.
  return partnerType === 'customer' ? [permission, 'customer.create'] : permission;
}

function readPartnerType({ partnerType }: SyncRecord): PartnerType | undefined {
  return partnerType === 'customer' || partnerType === 'supplier' ? partnerType : undefined;
}

/**
 * A top-up is a manual receipt too, so it has to be recognised before the general rule, which
 * would ask for `sales.final_payment` instead of `customer.recharge`. Both conditions must hold: a
 * row marked as a top-up but caused by a sale is judged by that sale.
 */
export function resolveReceiptPermission(write: SyncWrite): SyncWriteDecision {
  const { receiptKind, referenceType } = write.record;
  return receiptKind === STORED_VALUE_TOP_UP && isManualReceipt(write.record)
    ? allow('customer.recharge', `${STORED_VALUE_TOP_UP}.${referenceType}`)
    : resolveReferenceFlowPermission(write);
}

/**
 * The cancellation counts as well, so voiding a top-up needs the same permission as taking it in.
 */
export function isManualReceipt({ referenceType }: SyncRecord): boolean {
  return (
    referenceType === REFERENCE_TYPES.MANUAL_RECEIPT ||
    referenceType === REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION
  );
}

/**
 * Asset type, flow type and reference type are judged together, and a combination without a rule
 * is refused.
 */
export function resolveCustomerAssetFlowPermission({ record }: SyncWrite): SyncWriteDecision {
  const { assetType, flowType, referenceType } = record;
  const rule = resolveCustomerAssetWriteRule(assetType, flowType, referenceType);
  return rule ? allow(rule.permission, `${rule.assetType}.${flowType}.${referenceType}`) : NO_POLICY;
}

const LEDGER_RULES: ReadonlyMap<string, SyncWriteRule> = new Map([
  ['operation_logs', resolveOperationLogPermission],
  ['settlement_allocations', resolveSettlementAllocationPermission],
  ['receipts', resolveReceiptPermission],
  ['customer_asset_flows', resolveCustomerAssetFlowPermission],
  ['stock_movements', resolveReferenceFlowPermission],
  ['partner_ar_flows', resolveReferenceFlowPermission],
  ['partner_wallet_flows', resolveReferenceFlowPermission],
  ['payments', resolveReferenceFlowPermission],
  ['expenses', resolveReferenceFlowPermission],
]);

export function resolveLedgerWritePermission(write: SyncWrite): SyncWriteDecision {
  // The rule gets the whole write because the shared one still needs the table name for its
  // fallback. A table that isn't in the map is refused.
  return LEDGER_RULES.get(write.table)?.(write) ?? NO_POLICY;
}
