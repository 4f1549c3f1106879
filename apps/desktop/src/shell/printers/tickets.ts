import {
  buildEscP2SmokeCommands,
  buildEscPosSmokeCommands,
  renderPrintCommandsToText,
} from '@marwinto/client-core/printing';
import type { PrinterPreferences } from '@marwinto/shared/bridge';
import { resolveDesktopPrinterDeviceKind } from '../device-preferences/index.ts';
import type { PrintedTicket } from './routing.ts';

export { renderPreorderTicket } from '@marwinto/client-core/printing';
export { printSaleTicket } from './routing.ts';

/** Prints on whatever printer is on the screen, saved or not. */
export function buildTestPage(printer: PrinterPreferences): PrintedTicket {
  const isDotMatrix = resolveDesktopPrinterDeviceKind(printer) === 'escp2';
  const commands = isDotMatrix ? buildEscP2SmokeCommands() : buildEscPosSmokeCommands();
  const ticket = renderPrintCommandsToText(commands, printer.paperWidthMm === 58 ? 32 : 48);
  return { title: '测试页', commands, ticket };
}
