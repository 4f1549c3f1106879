import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import type { FinanceTable } from './tables.ts';

/** How a row names the number of the document that wrote it. */
export type BillNoMatchStrategy =
  | {
      readonly kind: 'exact';
      readonly field: 'bill_no' | 'reference_no' | 'order_bill_no' | 'source_bill_no';
    }
  /** The number is one of several, with commas between them. */
  | { readonly kind: 'commaList'; readonly field: 'reference_no' }
  /** The number is in a remark that the system has written. It is updated there, but never searched for. */
  | { readonly kind: 'linkedFinanceRemark'; readonly field: 'remark' };

export type CommonSideEffectTable =
  | 'stock_movements'
  | 'partner_ar_flows'
  | 'customer_asset_flows'
  | 'partner_wallet_flows'
  | 'settlement_allocations';

export interface SideEffectBinding {
  readonly table: CommonSideEffectTable | FinanceTable;
  readonly matches: readonly BillNoMatchStrategy[];
  readonly financeBillNoKind?: 'receipt' | 'payment';
}

const REFERENCE: BillNoMatchStrategy = { kind: 'exact', field: 'reference_no' };

/** The ledger rows that every document may write. */
export const COMMON_REFERENCE_SIDE_EFFECT_BINDINGS: readonly (SideEffectBinding & {
  readonly table: CommonSideEffectTable;
})[] = [
  { table: 'stock_movements', matches: [REFERENCE] },
  { table: 'partner_ar_flows', matches: [REFERENCE] },
  { table: 'customer_asset_flows', matches: [REFERENCE] },
  { table: 'partner_wallet_flows', matches: [REFERENCE] },
  {
    table: 'settlement_allocations',
    matches: [
      { kind: 'exact', field: 'order_bill_no' },
      { kind: 'exact', field: 'source_bill_no' },
    ],
  },
];

const FINANCE_REFERENCE_MATCHES: readonly BillNoMatchStrategy[] = [
  REFERENCE,
  { kind: 'commaList', field: 'reference_no' },
  { kind: 'linkedFinanceRemark', field: 'remark' },
];

/** Receipts and payments that were entered by themselves, and may name documents that they pay. */
export const STANDALONE_MANUAL_FINANCE_REFERENCE_TYPES: ReadonlySet<unknown> = new Set([
  REFERENCE_TYPES.MANUAL_RECEIPT,
  REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION,
  REFERENCE_TYPES.MANUAL_PAYMENT,
  REFERENCE_TYPES.MANUAL_PAYMENT_CANCELLATION,
]);

export function financeSideEffectBinding(
  financeTable: FinanceTable | undefined,
): SideEffectBinding | undefined {
  if (!financeTable) return undefined;
  return {
    table: financeTable,
    matches: FINANCE_REFERENCE_MATCHES,
    financeBillNoKind: financeTable === 'receipts' ? 'receipt' : 'payment',
  };
}
