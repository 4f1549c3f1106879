import type { Printer } from '@marwinto/desktop-host';
import type {
  PrinterCatalog,
  PrinterDeviceKind,
  RawPrinterTargetSummary,
  SystemPrinterDetail,
} from '@marwinto/shared/bridge';

/** A print queue, as far as anybody knows it. */
export interface PrinterQueue {
  readonly name: string;
  readonly isDefault?: true;
  readonly port?: string;
  readonly driver?: string;
  readonly offline?: boolean;
  readonly paused?: boolean;
  readonly jobs?: number;
}

type RawPrinterTarget =
  | { readonly ok: true; readonly printerName: string; readonly printer: PrinterQueue; readonly reason: string }
  | { readonly ok: false; readonly error: string };

/** How raw printing chooses among the queues. */
export interface RawPrinterRules {
  readonly isVirtualWindowsPrinter: (printer: PrinterQueue) => boolean;
  readonly sortPrintersForSelection: (printers: readonly PrinterQueue[]) => readonly PrinterQueue[];
  readonly resolveWindowsRawPrinterTarget: (
    printers: readonly PrinterQueue[],
    wanted: { readonly requestedName?: string; readonly deviceKind: PrinterDeviceKind },
  ) => RawPrinterTarget;
}

export interface PrinterLists {
  /** Knows the default printer. */
  readonly listSystemPrinters: () => Promise<readonly Printer[]>;
  /** Knows ports, drivers and states, on Windows only. */
  readonly listWindowsPrinters: () => Promise<readonly PrinterQueue[]>;
}

/** The printers of this computer, the best choice first. Who can't list them counts as having none. */
export async function readSystemPrinterCatalog(
  { listSystemPrinters, listWindowsPrinters }: PrinterLists,
  rules: RawPrinterRules,
): Promise<PrinterCatalog> {
  const [known, statuses] = await Promise.all([
    listSystemPrinters().catch(() => []),
    listWindowsPrinters().catch(() => []),
  ]);
  const printers = rules.sortPrintersForSelection(mergeByName(known, statuses));
  const systemPrinterDetails = printers.map((printer) => describePrinter(printer, printers, rules));
  return {
    systemPrinters: printers.map(({ name }) => name),
    systemPrinterDetails,
    ...(printers.length > 0 && {
      rawPrinterAutoTargets: {
        escpos: automaticTarget(printers, 'escpos', rules),
        escp2: automaticTarget(printers, 'escp2', rules),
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

function describePrinter(
  printer: PrinterQueue,
  printers: readonly PrinterQueue[],
  { isVirtualWindowsPrinter, resolveWindowsRawPrinterTarget }: RawPrinterRules,
): SystemPrinterDetail {
  const detail = { ...printer, virtual: isVirtualWindowsPrinter(printer) };
  if (!printer.offline && !printer.paused) return detail;
  const target = resolveWindowsRawPrinterTarget(printers, {
    requestedName: printer.name,
    deviceKind: 'escp2',
  });
  if (!target.ok || target.printerName === printer.name) return detail;
  const { port } = target.printer;
  return { ...detail, onlineFallbackName: target.printerName, ...(port && { onlineFallbackPort: port }) };
}

function automaticTarget(
  printers: readonly PrinterQueue[],
  deviceKind: PrinterDeviceKind,
  { resolveWindowsRawPrinterTarget }: RawPrinterRules,
): RawPrinterTargetSummary {
  const target = resolveWindowsRawPrinterTarget(printers, { deviceKind });
  if (!target.ok) return { ok: false, error: target.error };
  const { port } = target.printer;
  return { ok: true, printerName: target.printerName, ...(port && { port }) };
}
