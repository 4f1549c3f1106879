import type { PrinterDeviceKind } from '@marwinto/shared/bridge';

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

export type RawPrinterTarget =
  | {
      readonly ok: true;
      readonly printer: PrinterQueue;
      /** Why it was chosen; another than the requested one unless it is "exact_online". */
      readonly reason:
        | 'exact_online'
        | 'same_printer_online_fallback'
        | 'base_name_online_fallback'
        | 'auto_detected_by_kind'
        | 'auto_detected_single_physical';
    }
  | { readonly ok: false; readonly error: string };

const KIND_LABELS: Readonly<Record<PrinterDeviceKind, string>> = {
  escp2: '针式打印机',
  escpos: '热敏打印机',
};

/** Windows adds it to the queue of a printer that was plugged in again. */
const COPY_SUFFIX = /(?:\s*[(（]\s*(?:副本|copy)\s*[0-9]*\s*[)）])+\s*$/i;
const VIRTUAL_PORT = /^(?:portprompt:|nul:|file:|shrfax:|xpsport:|microsoft\.|kingsoft\b)/i;
const VIRTUAL_NAME =
  /microsoft print to pdf|microsoft xps|onenote|wps pdf|kingsoft virtual|adobe pdf|foxit|pdfcreator|cutepdf|\bfax\b|虚拟|导出为/i;
const LOCAL_HARDWARE_PORT = /^(?:usb[0-9]+|(?:lpt|com)[0-9]*:?|dot4_)/i;
const DOT_MATRIX =
  /esc\/p|lq[- ]?[0-9]|epson.*(?:lq|fx|lx|dlq|plq)|针式|平推|映美|jolimark|得实|dascom|富士通|fujitsu|\boki\b|star\s*nx|ar-[0-9]|dpk/i;
const THERMAL =
  /(?:xp|gp|pos)[- ]?[0-9]|xprinter|gprinter|tm[- ]?[tu]|热敏|票据|小票|芯烨|佳博|汉印|hprt|rongta|容大|sunmi|商米|btp[- ]|deli.*(?:dl-|e)|58mm|80mm/i;

/** Prints to a file, not on paper. */
export function isVirtualWindowsPrinter({ name, port = '' }: PrinterQueue): boolean {
  return VIRTUAL_PORT.test(port) || VIRTUAL_NAME.test(name);
}

/** The best choice first: ready on paper, then off or paused, then virtual. */
export function sortPrintersForSelection(printers: readonly PrinterQueue[]): PrinterQueue[] {
  const groupOf = (printer: PrinterQueue) =>
    isVirtualWindowsPrinter(printer) ? 2 : isOnline(printer) ? 0 : 1;
  return printers.toSorted(
    (left, right) => groupOf(left) - groupOf(right) || compareHardwarePreference(left, right),
  );
}

/** The queue for raw bytes: the requested one, another queue of the same printer, or the one that fits the kind. */
export function resolveWindowsRawPrinterTarget(
  printers: readonly PrinterQueue[],
  wanted: { readonly requestedName?: string; readonly deviceKind: PrinterDeviceKind },
): RawPrinterTarget {
  const ready = sortPrintersForSelection(printers.filter(isReady));
  const name = wanted.requestedName?.trim();
  return name ? chooseRequested(printers, ready, name) : chooseByKind(printers, ready, wanted.deviceKind);
}

function chooseRequested(
  printers: readonly PrinterQueue[],
  ready: readonly PrinterQueue[],
  requested: string,
): RawPrinterTarget {
  const exact = printers.find((printer) => printer.name.trim() === requested);
  if (exact && isOnline(exact)) return { ok: true, printer: exact, reason: 'exact_online' };
  if (exact) {
    const [twin] = ready.filter((printer) => printer.name !== exact.name && isSamePrinter(printer, exact));
    if (twin) return { ok: true, printer: twin, reason: 'same_printer_online_fallback' };
    return refuse(
      `打印机「${exact.name}」当前处于${stateOf(exact)}状态，且未找到在线的同型号队列，请检查 USB 连接或电源`,
    );
  }
  const baseName = baseNameOf(requested);
  const [sibling] = ready.filter((printer) => baseName !== '' && baseNameOf(printer.name) === baseName);
  if (sibling) return { ok: true, printer: sibling, reason: 'base_name_online_fallback' };
  return refuse(`未找到打印机「${requested}」，请检查 USB 连接或在设置中改为自动检测`);
}

/** Chooses a printer by its kind. A printer of the other kind would print the commands as text. */
function chooseByKind(
  printers: readonly PrinterQueue[],
  ready: readonly PrinterQueue[],
  wanted: PrinterDeviceKind,
): RawPrinterTarget {
  const [fitting] = ready.filter((printer) => kindOf(printer) === wanted);
  if (fitting) return { ok: true, printer: fitting, reason: 'auto_detected_by_kind' };

  const unknown = ready.filter((printer) => kindOf(printer) === 'unknown');
  const plugged = unknown.filter(isOnLocalHardwarePort);
  const [only, ...others] = unknown.length === 1 ? unknown : plugged;
  if (only && others.length === 0) {
    return { ok: true, printer: only, reason: 'auto_detected_single_physical' };
  }
  if (unknown.length > 0) {
    const names = unknown.map((printer) => printer.name).join('、');
    return refuse(`检测到多台在线本机打印机，请在设置中手动指定一台：${names}`);
  }
  const label = KIND_LABELS[wanted];
  const off = printers.find((printer) => !isVirtualWindowsPrinter(printer) && kindOf(printer) === wanted);
  return refuse(
    off
      ? `未检测到在线的${label}，但检测到「${off.name}」处于${stateOf(off)}状态，请检查 USB 连接与电源`
      : `未检测到在线的${label}，请检查 USB 连接后重试`,
  );
}

function refuse(error: string): RawPrinterTarget {
  return { ok: false, error };
}

function isOnline({ offline, paused }: PrinterQueue): boolean {
  return !offline && !paused;
}

function isReady(printer: PrinterQueue): boolean {
  return isOnline(printer) && !isVirtualWindowsPrinter(printer);
}

function stateOf({ offline }: PrinterQueue): string {
  return offline ? '脱机' : '已暂停';
}

function isSamePrinter(left: PrinterQueue, right: PrinterQueue): boolean {
  const driverOf = ({ driver = '' }: PrinterQueue) => driver.trim().toLowerCase();
  const isSame = (one: string, other: string) => one !== '' && one === other;
  return isSame(driverOf(left), driverOf(right)) || isSame(baseNameOf(left.name), baseNameOf(right.name));
}

function baseNameOf(name: string): string {
  return name.trim().replace(COPY_SUFFIX, '').toLowerCase();
}

/** A queue is named by its owner, a driver by its maker; either may tell. */
export function kindOf({ name, driver = '' }: PrinterQueue): PrinterDeviceKind | 'unknown' {
  const text = `${name} ${driver}`;
  if (DOT_MATRIX.test(text)) return 'escp2';
  return THERMAL.test(text) ? 'escpos' : 'unknown';
}

function isOnLocalHardwarePort({ port = '' }: PrinterQueue): boolean {
  return LOCAL_HARDWARE_PORT.test(port);
}

function compareHardwarePreference(left: PrinterQueue, right: PrinterQueue): number {
  return (
    Number(isOnLocalHardwarePort(right)) - Number(isOnLocalHardwarePort(left)) ||
    Number(right.isDefault === true) - Number(left.isDefault === true) ||
    (left.jobs ?? 0) - (right.jobs ?? 0) ||
    left.name.localeCompare(right.name)
  );
}
