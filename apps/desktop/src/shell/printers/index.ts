import { join } from 'node:path';
import {
  buildEscP2SmokeCommands,
  buildEscPosSmokeCommands,
  createDesktopPrintContext,
  type PrintCommand,
  renderPreorderTicket,
  renderPrintCommandsToText,
} from '@marwinto/client-core/printing';
import type { PrinterPreferences, TicketPrintContext } from '@marwinto/shared/bridge';
import type { PrinterSources, TicketPrinters } from '../bridge/index.ts';
import { readDevicePreferences, resolveDesktopPrinterDeviceKind } from '../device-preferences/index.ts';
import { openCashDrawer } from './cash-drawer.ts';
import { readSystemPrinterCatalog } from './catalog.ts';
import { openPrintLog } from './print-log.ts';
import { findRawPrintProgram, listWindowsPrinters } from './raw-print.ts';
import { type PrintedTicket, printSaleTicket } from './routing.ts';

/** The printers of this computer. */
export function createPrinters({
  window,
  directory,
  getTicketPrintContext,
  getOperatorName,
}: PrinterSources): TicketPrinters {
  const log = openPrintLog(join(directory, 'print-log.jsonl'));
  const rawPrintProgram = findRawPrintProgram();
  const printTicket = (ticket: PrintedTicket, printer: PrinterPreferences): Promise<void> =>
    printSaleTicket({ window, rawPrintProgram, log }, ticket, printer);
  const buildDesktopPrintContext = (): TicketPrintContext => {
    const { printer } = readDevicePreferences(directory);
    return createDesktopPrintContext({
      base: getTicketPrintContext(),
      paperWidthMm: printer.paperWidthMm,
      deviceKind: resolveDesktopPrinterDeviceKind(printer),
      operatorName: getOperatorName(),
    });
  };
  return {
    readSystemPrinterCatalog: () =>
      readSystemPrinterCatalog({
        listSystemPrinters: () => window.printers(),
        listWindowsPrinters: () => listWindowsPrinters(rawPrintProgram, log),
      }),
    buildDesktopPrintContext,
    printTicket: ({ commands, ...ticket }, printer) =>
      printTicket({ ...ticket, commands: commands as readonly PrintCommand[] }, printer),
    buildTestPage,
    printPreorder: (preorder) =>
      printTicket(
        renderPreorderTicket(preorder, buildDesktopPrintContext()),
        readDevicePreferences(directory).printer,
      ),
    openDrawer: () => {
      const { printer } = readDevicePreferences(directory);
      // Where there is none, or only a key to it, that is no failure of the sale.
      openCashDrawer(rawPrintProgram, printer, log).catch(() => undefined);
    },
  };
}

/** Prints on whatever printer is on the screen, saved or not. */
function buildTestPage(printer: PrinterPreferences): PrintedTicket {
  const isDotMatrix = resolveDesktopPrinterDeviceKind(printer) === 'escp2';
  const commands = isDotMatrix ? buildEscP2SmokeCommands() : buildEscPosSmokeCommands();
  const ticket = renderPrintCommandsToText(commands, printer.paperWidthMm === 58 ? 32 : 48);
  return { title: '测试页', commands, ticket };
}
