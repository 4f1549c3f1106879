import type { SpecAxisLabels } from '../sku/spec-axis-labels.ts';
import type { DocumentCenterType } from '../vocabulary/document-categories.ts';
import type { PackFields } from './lines.ts';
import type { DayRange, ListPage } from './lists.ts';

export const DOCUMENT_KINDS = [
  'salesOrder',
  'salesExchange',
  'purchaseOrder',
  'purchaseReturn',
  'receipt',
  'payment',
  'expense',
  'inventoryCheck',
  'inventoryTransfer',
] as const;
/** The documents that can be printed. */
export type DocKind = (typeof DOCUMENT_KINDS)[number];

/** The documents that a new one can start from. */
export type PrefillDocKind = Extract<DocKind, 'salesOrder' | 'purchaseOrder'>;

export type PaperWidthMm = 58 | 80;
export type PrinterDeviceKind = 'escpos' | 'escp2';

/** The settings of the tenant and the device, and the account, as a ticket needs them. An unknown one is absent. */
export interface TicketPrintContext {
  readonly shopName?: string;
  readonly showCumulativeDebt?: boolean;
  readonly salesReceiptFooterContact?: string;
  readonly showProductBarcode?: boolean;
  readonly showRepurchaseMark?: boolean;
  readonly showCustomerPhone?: boolean;
  /** The payload of the QR code by which a customer pays. It is printed on the tickets of sales. */
  readonly paymentQrPayload?: string;
  readonly specAxisLabels?: SpecAxisLabels;
  readonly retailMode?: boolean;
  readonly paperWidthMm?: PaperWidthMm;
  readonly deviceKind?: PrinterDeviceKind;
  readonly operatorName?: string;
}

/** A document as it is printed; only the printing side knows the form of its commands. */
export interface DocumentTicket<Command = unknown> {
  readonly kind: DocKind;
  readonly billNo: string;
  readonly title: string;
  readonly commands: readonly Command[];
  /** The whole ticket as text. */
  readonly ticket: string;
}

export interface TimelineOptions extends DayRange {
  readonly documentType?: DocumentCenterType;
  readonly keyword: string;
  readonly hideVoided: boolean;
  readonly offset: number;
  readonly limit?: number;
}

/** The heading of a day. */
export interface TimelineDateRow {
  readonly kind: 'date';
  readonly id: string;
  readonly dayKey: string;
  readonly label: string;
}

export interface TimelineDocumentRow {
  readonly kind: 'document';
  readonly id: string;
  readonly documentType: DocumentCenterType;
  readonly typeLabel: string;
  readonly printDocKind: DocKind;
  readonly billNo: string;
  /** Like `dayKey`, empty when the document has an impossible date. */
  readonly businessDateIso: string;
  readonly dayKey: string;
  readonly partnerName: string | null;
  readonly amount: number | null;
  readonly summaryText: string;
  readonly remark: string | null;
  readonly isVoided: boolean;
}

export type TimelineRow = TimelineDateRow | TimelineDocumentRow;

export interface TimelinePage extends ListPage {
  readonly rows: readonly TimelineRow[];
}

export interface OperationLogOptions {
  readonly module?: string;
  readonly userId?: string;
  readonly limit?: number;
}

/** A present or former member of the staff. */
export interface OperatorName {
  readonly id: string;
  readonly name: string;
}

/** The names are absent where this till doesn't know them. */
export interface OperationLogEntry {
  readonly id: string;
  readonly userId: string;
  readonly userName: string | undefined;
  readonly module: string;
  readonly action: string;
  readonly operationType: string;
  readonly resourceType: string;
  readonly resourceId: string;
  readonly resourceName: string | undefined;
  /** ISO time in UTC; empty where the row has an impossible one. */
  readonly operatedAt: string;
  readonly changes: unknown;
}

export interface PrefillLine extends PackFields {
  readonly baseUnitName?: string;
  readonly productBusinessId: string;
  readonly skuBusinessId: string;
  readonly productCode: string;
  readonly colorName: string;
  readonly sizeName: string;
  readonly quantity: number;
  readonly unitPrice: number;
}

/** The money of an earlier document. */
export interface DocumentDeal {
  readonly docKind: PrefillDocKind;
  readonly billNo: string;
  readonly partnerId: string | null;
  /** The amount of the document. */
  readonly amount: number;
  /** The payment made together with the document. */
  readonly paidAmount: number;
  readonly paymentMethod: string;
  /** Money paid for the document later, once the document is void and as long as no other one uses it. */
  readonly paidLater: number;
  /** "YYYY-MM-DD" */
  readonly businessDay: string;
}

/** An earlier document, to start a new one from. */
export interface DocumentPrefill extends DocumentDeal {
  readonly partnerName: string | null;
  readonly discountAmount: number;
  readonly pointsUsed: number;
  readonly remark: string | null;
  readonly lines: readonly PrefillLine[];
  /** Labels of the goods and partners that were deleted since, such as 款号 A1: a new document can't name them. */
  readonly gone: readonly string[];
}

export interface TicketShareInput {
  readonly table: 'sales_orders';
  readonly billNo: string;
}

export interface TicketShareLink {
  readonly token: string;
  readonly path: string;
  readonly expiresAt: string;
}

export interface StatementShareInput {
  readonly customerId: string;
  readonly periodStart: string;
  readonly periodEnd: string;
  /** 1 to 365. */
  readonly expiresInDays?: number;
}

export interface StatementShareLink {
  readonly id: string;
  readonly token: string;
  readonly shareUrl: string;
  readonly expiresAt: string;
}

/** The document that was booked from a form. */
export interface BookedDocument {
  readonly billNo: string;
}
