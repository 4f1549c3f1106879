/*
 * Finds ledger rows in a push that lack the sale, exchange or receipt that should have caused
 * them. A table maps each reference type to the document event behind it, and the lists of
 * receivable types are derived from the same table. Validation first collects a key for every new
 * document in the push, then looks up each new ledger row's key in that set. It returns the
 * problems as a list, which is empty when the push is consistent.
 */
import { normalizeReceiptSourceBillNo } from '../documents/bill-number.ts';
import { resolveCustomerAssetWriteRule } from '../finance/customer-asset-types.ts';
import type { SyncChangeSet, SyncRecord } from '../sync/payload.ts';
import { REFERENCE_TYPES, type ReferenceType } from '../vocabulary/codes.ts';
import { readText } from './decision.ts';
import { isManualReceipt } from './ledger-writes.ts';

export type RetailEffectFamily = 'sale' | 'exchange' | 'receipt';
export type RetailEffectEvent = 'created' | 'cancelled';

export type RetailEffectCause =
  | { readonly family: RetailEffectFamily; readonly event: RetailEffectEvent }
  /** Written without a document of the same push. */
  | 'exempt'
  /** Still read, but no longer written. */
  | 'unsupported';

/**
 * The const assertion keeps the literal types, which lets the entries below satisfy
 * RetailEffectCause.
 */
const cause = (family: RetailEffectFamily, event: RetailEffectEvent) => ({ family, event }) as const;

/** The document event that causes ledger rows of each reference type. */
export const RETAIL_EFFECT_CAUSE: Readonly<
  Record<ReferenceType, RetailEffectCause> & Record<string, RetailEffectCause>
> = {
  sales: cause('sale', 'created'),
  sale: cause('sale', 'created'),
  sales_cancellation: cause('sale', 'cancelled'),
  sales_exchange_in: cause('exchange', 'created'),
  sales_exchange_out: cause('exchange', 'created'),
  sales_exchange_in_cancel: cause('exchange', 'cancelled'),
  sales_exchange_out_cancel: cause('exchange', 'cancelled'),
  manual_receipt: cause('receipt', 'created'),
  manual_receipt_cancellation: cause('receipt', 'cancelled'),
  auto_receipt_cancellation: 'exempt',
  adjustment: 'exempt',
  opening_balance_correction: 'exempt',
  product_init: 'exempt',
  inventory_check: 'exempt',
  inventory_check_cancellation: 'exempt',
  transfer: 'exempt',
  transfer_cancellation: 'exempt',
  inventory_transfer: 'exempt',
  purchase: 'exempt',
  purchase_order: 'exempt',
  purchase_cancellation: 'exempt',
  purchase_return: 'exempt',
  purchase_return_cancellation: 'exempt',
  manual_payment: 'exempt',
  manual_payment_cancellation: 'exempt',
  deposit: 'exempt',
  deposit_cancellation: 'exempt',
  withdraw: 'exempt',
  balance_adjust: 'exempt',
  points_manual_adjust: 'exempt',
  expense: 'exempt',
  sales_return: 'unsupported',
};

/**
 * Derived when the module loads, so the table has to stand above. For 'sale' the result is sales,
 * sale and sales_cancellation.
 */
export const SALE_AR_REFERENCE_TYPES = referenceTypesOf('sale');
export const EXCHANGE_AR_REFERENCE_TYPES = referenceTypesOf('exchange');
/**
 * The last three are exempt and so belong to no family, which is why they are listed by hand. A
 * further exempt type has to be added here too if it concerns customer receivables.
 */
export const CUSTOMER_AR_REFERENCE_TYPES: readonly string[] = [
  ...SALE_AR_REFERENCE_TYPES,
  ...EXCHANGE_AR_REFERENCE_TYPES,
  ...referenceTypesOf('receipt'),
  'auto_receipt_cancellation',
  'adjustment',
  'opening_balance_correction',
];

function referenceTypesOf(family: RetailEffectFamily): readonly string[] {
  // Exempt and unsupported entries are plain strings, so the typeof test drops them before family
  // is read.
  return Object.entries(RETAIL_EFFECT_CAUSE)
    .filter(([, effect]) => typeof effect === 'object' && effect.family === family)
    .map(([referenceType]) => referenceType);
}

export function resolveRetailEffectCause(
  referenceType: string | null | undefined,
): RetailEffectCause | undefined {
  // The type comes from pushed rows. Without the own-key test, a text such as 'constructor' would
  // find an inherited member of the object.
  if (!referenceType || !Object.hasOwn(RETAIL_EFFECT_CAUSE, referenceType)) return undefined;
  return RETAIL_EFFECT_CAUSE[referenceType];
}

/**
 * referenceNo is set only when a number was given but its document is missing; id and
 * referenceType appear when the row has them.
 */
export interface AppendOnlyPushIssue {
  readonly table: string;
  readonly id?: string;
  readonly referenceType?: string;
  readonly referenceNo?: string;
  readonly reason: '不支持的财务流水类型' | '财务流水缺少单号' | '财务流水缺少同批新建单据';
}

/**
 * Money and stock move only together with the document that moves them. A push that carries the one without the
 * other would leave the server's books wrong for good, because these rows are never changed.
 */
export function validateAppendOnlyPushChanges(changes: SyncChangeSet): AppendOnlyPushIssue[] {
  // Causes are collected from the whole push before any row is judged, so the order of tables and
  // rows doesn't matter.
  const causes = collectNewCauses(changes);
  const judge = (table: string, rows: readonly SyncRecord[]): AppendOnlyPushIssue[] =>
    rows.flatMap((row) => {
      const problem = findEffectProblem(table, row, causes);
      if (!problem) return [];
      const id = readText(row, 'id');
      const referenceType = readText(row, 'referenceType');
      return [{ table, ...(id && { id }), ...(referenceType && { referenceType }), ...problem }];
    });
  // Manual receipts are left out because they are causes themselves; other receipts are judged
  // like any ledger row. Only created rows are examined.
  return [
    ...judge('partner_ar_flows', createdRows(changes, 'partner_ar_flows')),
    ...judge('customer_asset_flows', createdRows(changes, 'customer_asset_flows')),
    ...judge(
      'receipts',
      createdRows(changes, 'receipts').filter((receipt) => !isManualReceipt(receipt)),
    ),
    ...judge('stock_movements', createdRows(changes, 'stock_movements')),
  ];
}

function createdRows(changes: SyncChangeSet, table: string): readonly SyncRecord[] {
  return changes[table]?.created ?? [];
}

/**
 * Documents and ledger rows must both build their keys here, or they would never match. A new sale
 * SO-1 gives 'sale|created|SO-1'.
 */
function causeKey(family: RetailEffectFamily, event: string, billNo: string): string {
  return `${family}|${event}|${billNo}`;
}

function collectNewCauses(changes: SyncChangeSet): ReadonlySet<string> {
  const causes = new Set<string>();
  const addDocuments = (family: RetailEffectFamily, table: string) => {
    for (const document of createdRows(changes, table)) {
      const billNo = readText(document, 'billNo');
      const { eventType } = document;
      // A document version with any other event type causes nothing, so ledger rows can't lean on
      // it.
      if (billNo && (eventType === 'created' || eventType === 'cancelled')) {
        causes.add(causeKey(family, eventType, billNo));
      }
    }
  };
  addDocuments('sale', 'sales_orders');
  addDocuments('exchange', 'sales_exchanges');
  for (const receipt of createdRows(changes, 'receipts').filter(isManualReceipt)) {
    // For receipts the reference type, not an event type, tells a cancellation from a new receipt.
    const isCancellation = receipt.referenceType === REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION;
    // The key holds the normalized number, while ledger rows are looked up by their referenceNo as
    // read.
    const billNo = normalizeReceiptSourceBillNo(readText(receipt, 'billNo'));
    if (billNo) causes.add(causeKey('receipt', isCancellation ? 'cancelled' : 'created', billNo));
  }
  return causes;
}

function findEffectProblem(
  table: string,
  row: SyncRecord,
  causes: ReadonlySet<string>,
): Pick<AppendOnlyPushIssue, 'reason' | 'referenceNo'> | undefined {
  const referenceType = readText(row, 'referenceType') ?? '';
  // Customer asset flows must also fit a known combination of asset, flow and reference type. This
  // comes first, so an exempt reference type doesn't excuse them from it.
  if (
    table === 'customer_asset_flows' &&
    !resolveCustomerAssetWriteRule(row.assetType, row.flowType, referenceType)
  ) {
    return { reason: '不支持的财务流水类型' };
  }
  const effect = resolveRetailEffectCause(referenceType);
  // Unknown reference types pass here just like exempt ones.
  if (effect === undefined || effect === 'exempt') return undefined;
  if (effect === 'unsupported') return { reason: '不支持的财务流水类型' };

  const referenceNo = readText(row, 'referenceNo');
  if (!referenceNo) return { reason: '财务流水缺少单号' };
  // Family, event and number must all agree. A sales_cancellation row for SO-1 needs
  // 'sale|cancelled|SO-1', and a push that only creates SO-1 doesn't satisfy it.
  if (causes.has(causeKey(effect.family, effect.event, referenceNo))) return undefined;
  return { referenceNo, reason: '财务流水缺少同批新建单据' };
}
