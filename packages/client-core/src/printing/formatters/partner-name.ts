/*
 * Decides which partner a ticket names, supplier or customer, and wraps names that end with the
 * mark of a deleted partner. Options win over the context for the customer's name and phone.
 */
import { DELETED_PARTNER_SUFFIX, formatPartnerDisplayName } from '@marwinto/shared/statements';
import { getDisplayWidth, wrapTextToLineWidth } from '../text-width.ts';
import type { DocumentPrintOptions, FormatterContext, TicketPartner } from './context.ts';

export function resolveTicketPartner(
  options: DocumentPrintOptions,
  context: FormatterContext,
): TicketPartner {
  const isDeleted = options.partnerDeleted === true;
  // An empty supplier name still makes this a supplier ticket; only undefined falls through to the
  // customer.
  if (options.supplierName !== undefined) {
    const name = options.supplierName || (isDeleted ? '未知供应商' : '');
    return { role: 'supplier', name: formatPartnerDisplayName(name, isDeleted) };
  }
  const name = options.customerName ?? context.customerName;
  return {
    role: 'customer',
    name: formatPartnerDisplayName(name || (isDeleted ? '未知客户' : ''), isDeleted),
    phone: options.customerPhone ?? context.customerPhone,
  };
}

/** Wraps a name that is too long for its line, so that the mark behind it is never broken. */
export function wrapDeletedPartnerText(text: string, columns: number): string {
  return text
    .split('\n')
    .map((line) => wrapMarkedLine(line, columns))
    .join('\n');
}

function wrapMarkedLine(line: string, columns: number): string {
  if (!line.endsWith(DELETED_PARTNER_SUFFIX) || getDisplayWidth(line) <= columns) return line;
  const name = line.slice(0, -DELETED_PARTNER_SUFFIX.length).trimEnd();
  const lines = wrapTextToLineWidth(name, columns);
  const marked = `${lines.at(-1) ?? ''} ${DELETED_PARTNER_SUFFIX}`;
  const lastLines =
    lines.length > 0 && getDisplayWidth(marked) <= columns
      ? [...lines.slice(0, -1), marked]
      : [...lines, DELETED_PARTNER_SUFFIX];
  return lastLines.join('\n');
}
