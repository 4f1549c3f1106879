/*
 * Holds the rules that the print builders share: the voided mark, the required date, the deleted
 * partner flag, and the names of products and specifications. The voided mark and the partner flag
 * read the database, whereas the other helpers work on the values passed in. A builder assembles
 * its options first and hands them to markVoidedPrint last, because the mark has to override
 * fields that are already set.
 */
import { type AnyRow, type Database, eq, getLastPulledAt } from '@marwinto/object-store';
import { type DateValue, toDate } from '@marwinto/shared/calendar';
import { DOCUMENT_PARTNER_LINKS } from '@marwinto/shared/documents';
import { formatVisibleSkuSpecText, type SpecAxisLabels } from '@marwinto/shared/sku';
import { getDocumentVoidedRule } from '@marwinto/shared/tables';
import { ValidationError } from '../../database/index.ts';
import { projectCurrentBusinessRows } from '../../reads/index.ts';
import type { DocumentPrintOptions } from '../formatters/index.ts';

/** A document that is to be printed. */
export interface PrintedDocument {
  readonly tenantId: string;
  readonly shopId: string;
  readonly billNo: string;
}

/** Removes the partner's account from the print of a voided document. */
const NO_DEBT = {
  previousDebt: undefined,
  totalDebt: undefined,
  debtAmount: undefined,
  balanceDue: undefined,
  currentBalance: undefined,
  currentReceipt: undefined,
};

/** Marks the print of a document that no longer counts: it was cancelled, or another one took it back. */
export function markVoidedPrint<Options extends DocumentPrintOptions>(
  database: Database,
  table: string,
  { tenantId, billNo }: Pick<PrintedDocument, 'tenantId' | 'billNo'>,
  options: Options,
): Options {
  // Tables that are voided through a cancelled status keep several rows for one number, so the
  // query must be narrowed to the latest. For other tables that condition is left out.
  const hasVersions = getDocumentVoidedRule(table)?.kind === 'cancelledStatus';
  const row = database
    .collectionNamed(table)
    .query(
      eq('tenant_id', tenantId),
      eq('bill_no', billNo),
      eq('is_deleted', false),
      ...(hasVersions ? [eq('is_latest', true)] : []),
    )
    .firstRow();
  // A document without a stored row keeps its options unchanged. If there is a row, it holds as
  // long as the projection of current business rows doesn't drop it.
  const holds = !row || projectCurrentBusinessRows<AnyRow>(database, tenantId, table, [row]).length > 0;
  // The order of the spreads matters: the undefined debt fields must come after the options to
  // erase them. The mark is only ever added here, so an isVoided that the caller set to true
  // survives.
  return holds ? options : { ...options, ...NO_DEBT, isVoided: true };
}

/**
 * The creation time is used only if the bill date yields no date. With neither, printing stops
 * with an error instead of showing an invented date.
 */
export function resolveRequiredPrintBillDate(billDate: DateValue, createdAt: DateValue): Date {
  const date = toDate(billDate) ?? toDate(createdAt);
  if (!date) throw new ValidationError('打印单据缺少业务日期');
  return date;
}

/** A partner who isn't there counts as deleted, unless this computer has never been told of any. */
export function isPartnerDeleted(
  database: Database,
  table: keyof typeof DOCUMENT_PARTNER_LINKS,
  tenantId: string,
  partnerId: string | null | undefined,
): boolean {
  // A document without a partner has nobody who could be deleted.
  if (!partnerId) return false;
  const partner = database
    .collectionNamed(DOCUMENT_PARTNER_LINKS[table].partnerTable)
    .query(eq('tenant_id', tenantId), eq('id', partnerId))
    .firstRow();
  // A row that exists decides by its own flag. A missing row counts as deleted only after a first
  // pull; before that, its absence proves nothing.
  return partner ? partner.is_deleted === true : getLastPulledAt(database) !== null;
}

export function buildProductPrimaryDisplay({
  productCode,
  sku,
}: {
  readonly productCode?: string | null | undefined;
  readonly sku?: string | null | undefined;
}): string {
  // Codes are trimmed before the choice, so a code of spaces falls through to the sku and then to
  // the generic word.
  return productCode?.trim() || sku?.trim() || '商品';
}

export function buildSkuSpecText(
  names: { readonly colorName?: string | null | undefined; readonly sizeName?: string | null | undefined },
  labels?: SpecAxisLabels,
): string | undefined {
  return formatVisibleSkuSpecText(names, { labels });
}
