import type { Printer } from '@marwinto/desktop-host';
import type {
  PrinterCatalog,
  PrinterDeviceKind,
  RawPrinterTargetSummary,
  SystemPrinterDetail,
} from '@marwinto/shared/bridge';
import {
  isVirtualWindowsPrinter,
  kindOf,
  type PrinterQueue,
  resolveWindowsRawPrinterTarget,
  sortPrintersForSelection,
} from './windows-printers.ts';

export interface PrinterLists {
  /** Knows the default printer. */
  readonly listSystemPrinters: () => Promise<readonly Printer[]>;
  /** Knows ports, drivers and states, on Windows only. */
  readonly listWindowsPrinters: () => Promise<readonly PrinterQueue[]>;
}

/** The printers of this computer, the best choice first. A list that can't be read counts as empty. */
export async function readSystemPrinterCatalog({
  listSystemPrinters,
  listWindowsPrinters,
}: PrinterLists): Promise<PrinterCatalog> {
  const [known, statuses] = await Promise.all([
    listSystemPrinters().catch(() => []),
    listWindowsPrinters().catch(() => []),
  ]);
  const printers = sortPrintersForSelection(mergeByName(known, statuses));
  const systemPrinterDetails = printers.map((printer) => describePrinter(printer, printers));
  return {
    systemPrinters: printers.map(({ name }) => name),
    systemPrinterDetails,
    ...(printers.length > 0 && {
      rawPrinterAutoTargets: {
        escpos: automaticTarget(printers, 'escpos'),
        escp2: automaticTarget(printers, 'escp2'),
      },
    }),
  };
}

function mergeByName(known: readonly Printer[], statuses: readonly PrinterQueue[]): PrinterQueue[] {
  const queues = new Map<string, PrinterQueue>();
  for (const printer of known) {
    const name = printer.name.trim();
    if (name) queues.set(name, { name, ...(printer.isDefault && { isDefault: true }) });
  }
  for (const { name, port, driver, offline, paused, jobs = 0 } of statuses) {
    if (!name) continue;
    queues.set(name, {
      ...queues.get(name),
      name,
      ...(port && { port }),
      ...(driver && { driver }),
      offline: offline === true,
      paused: paused === true,
      jobs: Number.isFinite(jobs) ? jobs : 0,
    });
  }
  return [...queues.values()];
}

function describePrinter(printer: PrinterQueue, printers: readonly PrinterQueue[]): SystemPrinterDetail {
  const deviceKind = kindOf(printer);
  const detail = {
    ...printer,
    virtual: isVirtualWindowsPrinter(printer),
    ...(deviceKind !== 'unknown' && { deviceKind }),
  };
  if (!printer.offline && !printer.paused) return detail;
  const target = resolveWindowsRawPrinterTarget(printers, {
    requestedName: printer.name,
    deviceKind: 'escp2',
  });
  if (!target.ok || target.printer.name === printer.name) return detail;
  const { name, port } = target.printer;
  return { ...detail, onlineFallbackName: name, ...(port && { onlineFallbackPort: port }) };
}

function automaticTarget(
  printers: readonly PrinterQueue[],
  deviceKind: PrinterDeviceKind,
): RawPrinterTargetSummary {
  const target = resolveWindowsRawPrinterTarget(printers, { deviceKind });
  if (!target.ok) return { ok: false, error: target.error };
  const { name, port } = target.printer;
  return { ok: true, printerName: name, ...(port && { port }) };
}
