import type { PrintTemplateContent } from '@marwinto/shared/server-api';
import { getLineWidth } from '@marwinto/shared/vocabulary';
import { ESCP2_PAGE_COLUMNS } from '../encoders/index.ts';
import type { TicketPage } from '../ticket-page.ts';

/** Thermal paper, a dot-matrix page or a ticket that is sent to the customer. */
export type PrintMedium = 'print-58' | 'print-80' | 'print-dm' | 'share';

/** The facts about a print that aren't in the document. */
export interface FormatterContext {
  /** Empty when the shop has no name to print. */
  readonly shopName: string;
  readonly printerName: string;
  readonly operatorName?: string | undefined;
  readonly salesperson?: string | undefined;
  readonly printTime: Date;
  readonly medium?: PrintMedium | undefined;
  readonly customerName?: string | undefined;
  readonly customerPhone?: string | undefined;
  /** Unless it is set, the phone is printed only where it has a line of its own. */
  readonly showCustomerPhone?: boolean | undefined;
  readonly companyInfo?: string | undefined;
  readonly greeting?: string | undefined;
  readonly contactPhone?: string | undefined;
  readonly wechatQrPayload?: string | undefined;
  readonly paymentQrPayload?: string | undefined;
  readonly showCumulativeDebt?: boolean | undefined;
  readonly showProductBarcode?: boolean | undefined;
  readonly showRepurchaseMark?: boolean | undefined;
  /** The layout of a sale; the width of the paper decides when absent. */
  readonly audience?: 'wholesale' | 'retail' | undefined;
}

/** The fields that every printed document has. */
export interface DocumentPrintOptions {
  readonly billNo: string;
  readonly billDate: Date | string;
  readonly isVoided?: boolean | undefined;
  /** Set, if only to an empty name, on documents that have a supplier. */
  readonly supplierName?: string | undefined;
  readonly customerName?: string | undefined;
  readonly customerPhone?: string | undefined;
  readonly partnerDeleted?: boolean | undefined;
  readonly remark?: string | undefined;
}

export interface TicketPartner {
  readonly role: 'customer' | 'supplier';
  /** The name as it is printed. */
  readonly name: string;
  readonly phone?: string | undefined;
}

/** A ticket while it is written. */
export interface TicketDraft<Options extends DocumentPrintOptions = DocumentPrintOptions> {
  readonly page: TicketPage;
  readonly context: FormatterContext;
  readonly options: Options;
  readonly template: Partial<PrintTemplateContent>;
  readonly partner: TicketPartner;
}

export function deriveLineWidth(
  medium: PrintMedium | undefined,
  { paperSize }: Partial<PrintTemplateContent>,
): number {
  if (medium === 'print-dm') return ESCP2_PAGE_COLUMNS;
  return getLineWidth(medium === 'share' ? '80mm' : paperSize);
}

export function isDotMatrix({ context }: Pick<TicketDraft, 'context'>): boolean {
  return context.medium === 'print-dm';
}
