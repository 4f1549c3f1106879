/*
 * Settles the paper, the device and the layout with which a ticket is printed. The context from
 * the session is first completed with the printer and the operator, and is then turned into the
 * settings that the formatters read. Missing or unknown values end up as 80 mm paper, while a
 * dot-matrix device overrules the paper width in both the layout and the number of columns.
 */
import type { PaperWidthMm, PrinterDeviceKind, TicketPrintContext } from '@marwinto/shared/bridge';
import type { PrintTemplateContent } from '@marwinto/shared/server-api';
import { getLineWidth, type PaperSize } from '@marwinto/shared/vocabulary';
import { ESCP2_PAGE_COLUMNS } from './encoders/index.ts';
import type { FormatterContext } from './formatters/index.ts';

export interface DesktopPrintContextInput {
  /** The context that the session provides. */
  readonly base?: TicketPrintContext;
  readonly paperWidthMm?: number | undefined;
  readonly deviceKind?: string | undefined;
  readonly operatorName?: string | undefined;
}

/** Adds the printer and the operator of this computer. */
export function createDesktopPrintContext({
  base = {},
  paperWidthMm,
  deviceKind = base.deviceKind,
  operatorName,
}: DesktopPrintContextInput): TicketPrintContext {
  // A missing or blank name becomes falsy here, so the operator of the session's context stays in
  // place.
  const operator = operatorName?.trim();
  // The inputs are plain numbers and strings, so they are narrowed here: any width but 58 becomes
  // 80, and any kind but escp2 becomes escpos.
  return {
    ...base,
    paperWidthMm: paperWidthMm === 58 ? 58 : 80,
    deviceKind: deviceKind === 'escp2' ? 'escp2' : 'escpos',
    ...(operator && { operatorName: operator }),
  };
}

/** The settings that a dot-matrix printer asks of a layout, whatever the paper width says. */
export function resolvePrintContextForDevice(
  deviceKind: PrinterDeviceKind | undefined,
): Pick<FormatterContext, 'medium' | 'audience'> {
  // The empty object matters to the caller that spreads it: the medium chosen by paper width then
  // stays.
  return deviceKind === 'escp2' ? { medium: 'print-dm', audience: 'wholesale' } : {};
}

export function paperSizeOf(paperWidthMm: PaperWidthMm | undefined): PaperSize {
  return paperWidthMm === 58 ? '58mm' : '80mm';
}

export function buildFormatterContext(printContext: TicketPrintContext): FormatterContext {
  const { shopName, salesReceiptFooterContact, paperWidthMm, deviceKind } = printContext;
  // The device settings must come last. With 58 mm paper and an escp2 device, the medium is first
  // print-58 and then replaced by print-dm.
  return {
    shopName: shopName?.trim() ?? '',
    printerName: 'Desktop',
    operatorName: printContext.operatorName,
    printTime: new Date(),
    showCumulativeDebt: printContext.showCumulativeDebt,
    showProductBarcode: printContext.showProductBarcode,
    showRepurchaseMark: printContext.showRepurchaseMark,
    showCustomerPhone: printContext.showCustomerPhone,
    companyInfo: salesReceiptFooterContact?.trim() || undefined,
    medium: paperWidthMm === 58 ? 'print-58' : 'print-80',
    ...resolvePrintContextForDevice(deviceKind),
  };
}

/** The columns of a ticket's text. */
export function resolveLineWidth(
  { paperSize }: Pick<PrintTemplateContent, 'paperSize'>,
  deviceKind: PrinterDeviceKind | undefined,
): number {
  return deviceKind === 'escp2' ? ESCP2_PAGE_COLUMNS : getLineWidth(paperSize);
}
