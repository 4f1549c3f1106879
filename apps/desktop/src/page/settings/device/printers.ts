/*
 * Holds the rules for picking a printer and the way to speak to it, as functions without state or
 * side effects. The form uses them to order and label its options, to turn a picked printer into
 * changes of the device record, and to get advice on the present choice. The answers rest on the
 * group a transport belongs to (network, raw or the rest) and on what the catalog tells of each
 * printer.
 */
import type { PrinterCatalog, PrinterTransport, SystemPrinterDetail } from '@marwinto/shared/bridge';
import type { SettingsValues } from '../settings-values.ts';

type Device = SettingsValues['device'];

const NETWORK_TRANSPORTS: readonly PrinterTransport[] = ['tcp_escpos', 'tcp_escp2'];
const RAW_TRANSPORTS: readonly PrinterTransport[] = ['win_raw_escpos', 'win_raw_escp2'];

/**
 * Two transports share a label, but listTransports offers only one of them at a time, so the user
 * never sees the same text twice.
 */
const TRANSPORT_LABELS: Readonly<Record<PrinterTransport, string>> = {
  system_queue: '系统打印',
  win_raw_escpos: '热敏小票机（直接打印）',
  win_raw_escp2: '针式打印机（直接打印）',
  bluetooth_reserved: '系统打印',
  tcp_escpos: '网口小票机',
  tcp_escp2: '网口针式打印机',
};

export function isNetworkTransport(transport: PrinterTransport): boolean {
  return NETWORK_TRANSPORTS.includes(transport);
}

export function isRawTransport(transport: PrinterTransport): boolean {
  return RAW_TRANSPORTS.includes(transport);
}

/** The ways in which the chosen printer can be spoken to. */
export function listTransports(
  { transport }: Device,
  printers: readonly SystemPrinterDetail[],
): readonly { readonly value: PrinterTransport; readonly label: string }[] {
  // A raw transport that is already set stays on offer even if no printer has a job count;
  // otherwise the select would lack an option for its own value.
  const isRawPossible = isRawTransport(transport) || printers.some(takesRawBytes);
  // From a network transport this list leads only to the other network one. The way out is the
  // choice of another printer.
  const listed: readonly PrinterTransport[] = isNetworkTransport(transport)
    ? NETWORK_TRANSPORTS
    : [
        transport === 'bluetooth_reserved' ? transport : 'system_queue',
        ...(isRawPossible ? RAW_TRANSPORTS : []),
      ];
  return listed.map((value) => ({ value, label: TRANSPORT_LABELS[value] }));
}

export function formatPrinterOptionLabel(printer: SystemPrinterDetail): string {
  const { name, port, jobs = 0 } = printer;
  // A missing port and a count of zero drop out, while the state is always there, so the brackets
  // are never empty. Offline on USB001 with 3 jobs gives "脱机 · USB001 · 3个待打印".
  const facts = [stateOf(printer), port, jobs > 0 && `${jobs}个待打印`].filter(Boolean);
  return `${name}（${facts.join(' · ')}）`;
}

/** Lists the receipt printers that are ready first. */
export function sortByLikeliness(printers: readonly SystemPrinterDetail[]): readonly SystemPrinterDetail[] {
  // Ranks are 1 or 0 and the sort is stable, so printers of equal rank keep the catalog's order.
  // The catalog's own array stays as it is.
  const rankOf = (printer: SystemPrinterDetail) =>
    Number(isReady(printer) && printer.deviceKind !== undefined);
  return printers.toSorted((left, right) => rankOf(right) - rankOf(left));
}

/** Which printer it is when none is named. */
export function describeAutomaticChoice({ transport }: Device, catalog: PrinterCatalog | undefined): string {
  if (!isRawTransport(transport)) {
    const usual = catalog?.systemPrinterDetails.find(({ isDefault }) => isDefault);
    return usual ? `系统默认打印机（${usual.name}）` : '系统默认打印机';
  }
  // A raw transport goes by the catalog's target for its kind, not by the default printer. If that
  // target is missing or failed, the label names no printer.
  const target = rawTargetOf(transport, catalog);
  return target?.ok ? `自动选择（${target.printerName}）` : '自动选择';
}

/** Takes a printer by its name alone: how to speak to it, and often its paper, follows from what it is. */
export function choosePrinter(printer: SystemPrinterDetail): Partial<Device> {
  const { name: printerName, driver = '', deviceKind } = printer;
  // Takes the first 58 or 80 in the name and driver, for escpos printers only: "POS-58" gives 58,
  // "XP-80C" gives 80. Without a match paper is undefined.
  const [paper] = deviceKind === 'escpos' ? (/58|80/.exec(`${printerName} ${driver}`) ?? []) : [];
  // The raw way needs both a known kind and a job count: escp2 with a count becomes win_raw_escp2.
  // An unknown width is left out altogether, so that merging the result keeps the width that was
  // set before.
  return {
    printerName,
    transport: deviceKind && takesRawBytes(printer) ? `win_raw_${deviceKind}` : 'system_queue',
    ...(paper && { paperWidthMm: paper === '58' ? 58 : 80 }),
  };
}

export interface PrinterAdvice {
  readonly text: string;
  /** The printer to take in its place. */
  readonly instead?: SystemPrinterDetail | undefined;
}

/** Nothing can come out anywhere. */
export function lacksPrinter({ transport }: Device, catalog: PrinterCatalog): boolean {
  // A network printer is reached by its address, so an empty list of installed printers doesn't
  // matter to it.
  return !isNetworkTransport(transport) && catalog.systemPrinterDetails.length === 0;
}

/** Warns of a problem with the chosen printer before a ticket is missing. */
export function advisePrinter(device: Device, catalog: PrinterCatalog): PrinterAdvice | undefined {
  // The order of the checks counts. An empty list is reported before a missing name, and a named
  // printer is judged before the raw target, which matters only when no name is given.
  const { transport, printerName } = device;
  const printers = catalog.systemPrinterDetails;
  if (isNetworkTransport(transport)) return undefined;
  if (lacksPrinter(device, catalog))
    return { text: '这台电脑上还没有打印机。接好 USB 线、装好驱动后，点「重新查找打印机」。' };
  if (printerName) return adviseInstead(printerName, printers);
  if (isRawTransport(transport)) {
    const target = rawTargetOf(transport, catalog);
    return target && !target.ok ? { text: target.error } : undefined;
  }
  const [likeliest] = sortByLikeliness(printers);
  // If no ready printer has a known kind, the first in the list may be any printer, even a virtual
  // one. It is offered only if it is ready itself.
  if (!likeliest || !isReady(likeliest)) return undefined;
  return { text: `这台电脑上有「${likeliest.name}」，用它打印小票吗？`, instead: likeliest };
}

/**
 * Anything but win_raw_escp2 is looked up as escpos, so callers make sure first that the transport
 * is raw.
 */
function rawTargetOf(transport: PrinterTransport, catalog: PrinterCatalog | undefined) {
  return catalog?.rawPrinterAutoTargets?.[transport === 'win_raw_escp2' ? 'escp2' : 'escpos'];
}

function adviseInstead(name: string, printers: readonly SystemPrinterDetail[]): PrinterAdvice | undefined {
  const chosen = printers.find((printer) => printer.name === name);
  if (!chosen) return { text: `没有找到「${name}」，请接好打印机，或换一台。` };
  // Only being offline or paused calls for advice; a virtual printer that was chosen by name
  // passes.
  if (!chosen.offline && !chosen.paused) return undefined;
  const instead = printers.find(
    (printer) => printer.name !== name && isReady(printer) && mayBeSameModel(printer, chosen),
  );
  const state = `${name} ${chosen.offline ? '脱机了' : '已暂停'}`;
  return instead
    ? { text: `${state}，同型号的「${instead.name}」在线。`, instead }
    : { text: `${state}，请检查电源和 USB 线。` };
}

/**
 * A missing driver rules nothing out: the two count as different models only when both drivers are
 * known and differ.
 */
function mayBeSameModel(one: SystemPrinterDetail, other: SystemPrinterDetail): boolean {
  return !one.driver || !other.driver || one.driver === other.driver;
}

/**
 * A missing offline or paused counts as no, so a printer of which little more than the name is
 * known can be ready.
 */
function isReady({ offline, paused, virtual }: SystemPrinterDetail): boolean {
  return !offline && !paused && !virtual;
}

/**
 * Compares with undefined because an idle printer has 0 jobs, which a plain truth test would take
 * for unknown.
 */
function takesRawBytes({ jobs }: SystemPrinterDetail): boolean {
  return jobs !== undefined;
}

/**
 * The first match wins: a virtual printer is called virtual even when it is offline, and offline
 * hides paused.
 */
function stateOf({ virtual, offline, paused }: SystemPrinterDetail): string {
  if (virtual) return '虚拟打印机';
  if (offline) return '脱机';
  return paused ? '已暂停' : '在线';
}
