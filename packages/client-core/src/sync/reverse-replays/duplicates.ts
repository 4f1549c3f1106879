import { type Database, eq, type Model, oneOf } from '@marwinto/object-store';
import {
  type FinancialReverseBusinessKey,
  financeDocumentBillNoAliases,
  isDeterministicReverseBillNo,
  isReceiptCancellationReferenceType,
} from '@marwinto/shared/documents';
import { EXPENSE_REVERSE_PREFIX } from '@marwinto/shared/vocabulary';

/** The live rows that mean the reversal for which another row stands. */

export function queryHeaderDuplicates(
  database: Database,
  table: string,
  { tenantId, billNo }: { readonly tenantId: string; readonly billNo: string },
  keptId: string,
): Model[] {
  if (isOfUnsentMoney(database, table, tenantId, billNo)) return [];
  return database
    .collectionNamed(table)
    .query(eq('bill_no', billNo), eq('tenant_id', tenantId), eq('is_deleted', false))
    .models()
    .filter(({ id }) => id !== keptId);
}

export function querySideEffectDuplicates(
  database: Database,
  table: string,
  key: FinancialReverseBusinessKey,
  keptId: string,
): Model[] {
  const isOfUnsent = (money: string) => isOfUnsentMoney(database, money, key.tenantId, key.referenceNo);
  if (isOfUnsent('receipts') || isOfUnsent('payments')) return [];
  return database
    .collectionNamed(table)
    .query(
      eq('reference_no', key.referenceNo),
      eq('tenant_id', key.tenantId),
      eq('partner_id', key.partnerId),
      eq('partner_type', key.partnerType),
      eq('flow_type', key.flowType),
      eq('is_deleted', false),
    )
    .models()
    .filter(({ id, raw }) => id !== keptId && meansTheSame(raw.reference_type, key.referenceType));
}

/** Whether both types reverse the same money: a receipt is reversed once, by its user or by the void of its sale. */
function meansTheSame(one: unknown, other: string): boolean {
  return (
    one === other || (isReceiptCancellationReferenceType(one) && isReceiptCancellationReferenceType(other))
  );
}

/** Money that was never pushed can't be reversed elsewhere: such a reversal is of other money with the same number. */
function isOfUnsentMoney(database: Database, table: string, tenantId: string, billNo: string): boolean {
  const unsent = database
    .collectionNamed(table)
    .query(
      oneOf('bill_no', reversedNumbersOf(table, billNo)),
      eq('tenant_id', tenantId),
      eq('_status', 'created'),
    );
  return unsent.firstRow() !== null;
}

/** The possible numbers of the money that a reversal takes back; the last is the number of its row. */
export function reversedNumbersOf(table: string, billNo: string): string[] {
  return table === 'expenses'
    ? [billNo.slice(EXPENSE_REVERSE_PREFIX.length)]
    : financeDocumentBillNoAliases(table, billNo).filter((name) => !isDeterministicReverseBillNo(name));
}
