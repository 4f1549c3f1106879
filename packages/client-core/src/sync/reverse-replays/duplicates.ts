import { type Database, eq, type Model } from '@marwinto/object-store';
import {
  type FinancialReverseBusinessKey,
  isReceiptCancellationReferenceType,
} from '@marwinto/shared/documents';

/** The live rows that mean the reversal for which another row stands. */

export function queryHeaderDuplicates(
  database: Database,
  table: string,
  { tenantId, billNo }: { readonly tenantId: string; readonly billNo: string },
  keptId: string,
): Model[] {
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

/** A receipt is reversed by its user or by the void of its sale, and once either way. */
function meansTheSame(one: unknown, other: string): boolean {
  return (
    one === other || (isReceiptCancellationReferenceType(one) && isReceiptCancellationReferenceType(other))
  );
}
