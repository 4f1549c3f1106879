import type { PrinterPreferences } from '@marwinto/shared/bridge';
import type { Log } from '../log-file.ts';
import { printNetworkTicket } from './network.ts';
import { sendWindowsRawBytes } from './raw-print.ts';

/** 100 ms on, then 500 ms off, on the printer's first drawer connector. */
const OPEN_DRAWER = Uint8Array.of(0x1b, 0x70, 0x00, 0x32, 0xfa);

/** Later the cashier has taken the key, and a drawer that jumps open would startle him. */
const INACTIVITY_LIMIT_MS = 2000;

/** The drawer is plugged into the thermal printer. */
export async function openCashDrawer(
  rawPrintProgram: string | undefined,
  printer: PrinterPreferences,
  log: Log,
): Promise<void> {
  switch (printer.transport) {
    case 'win_raw_escpos': {
      const { printerName } = printer;
      const job = { printerName, bytes: OPEN_DRAWER, deviceKind: 'escpos' } as const;
      return sendWindowsRawBytes(rawPrintProgram, job, log);
    }
    case 'tcp_escpos':
      return printNetworkTicket(OPEN_DRAWER, printer, INACTIVITY_LIMIT_MS);
    default:
      throw new Error('请先选择本机热敏打印机');
  }
}
