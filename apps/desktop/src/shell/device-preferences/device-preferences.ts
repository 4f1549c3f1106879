import { mkdirSync, readFileSync } from 'node:fs';
import { isIPv4 } from 'node:net';
import { join } from 'node:path';
import { writeWhole } from '@marwinto/desktop-host/replace-file';
import {
  type DevicePreferences,
  PRINTER_TRANSPORTS,
  type PrinterDeviceKind,
  type PrinterPreferences,
  type PrinterTransport,
} from '@marwinto/shared/bridge';

type Fields = Readonly<Record<string, unknown>>;

const FILE_NAME = 'device-preferences.json';
const MAX_PRINTER_NAME_LENGTH = 120;
const MAX_PREFIX_LENGTH = 32;

const VALID_TRANSPORTS: ReadonlySet<unknown> = new Set(PRINTER_TRANSPORTS);
const NETWORK_TRANSPORTS: ReadonlySet<unknown> = new Set<PrinterTransport>(['tcp_escpos', 'tcp_escp2']);
const DOT_MATRIX_TRANSPORTS: ReadonlySet<unknown> = new Set<PrinterTransport>(['win_raw_escp2', 'tcp_escp2']);

export const DEFAULT_DESKTOP_DEVICE_PREFERENCES: DevicePreferences = sanitizePreferences({});

/** Reads the settings of this computer. A field that is missing or damaged has its default. */
export function readDevicePreferences(directory: string): DevicePreferences {
  try {
    return sanitizePreferences(JSON.parse(readFileSync(join(directory, FILE_NAME), 'utf8')));
  } catch {
    return sanitizePreferences({});
  }
}

/** Replaces the whole record. A bad value is refused with a sentence for the user. */
export function writeDevicePreferences(directory: string, next: unknown): DevicePreferences {
  const preferences = validateDevicePreferencePatch(next);
  mkdirSync(directory, { recursive: true });
  writeWhole(join(directory, FILE_NAME), JSON.stringify(preferences, null, 2));
  return preferences;
}

export function resolveDesktopPrinterDeviceKind({
  transport,
}: Pick<PrinterPreferences, 'transport'>): PrinterDeviceKind {
  return DOT_MATRIX_TRANSPORTS.has(transport) ? 'escp2' : 'escpos';
}

export function sanitizePreferences(raw: unknown): DevicePreferences {
  const { printer, scanner } = sectionsOf(raw);
  const networkHost = textOf(printer.networkHost).trim();
  return {
    printer: {
      transport: isTransport(printer.transport) ? printer.transport : 'system_queue',
      ...(networkHost && { networkHost }),
      printerName: textOf(printer.printerName).trim().slice(0, MAX_PRINTER_NAME_LENGTH),
      paperWidthMm: printer.paperWidthMm === 58 ? 58 : 80,
      silentPrint: printer.silentPrint === true,
    },
    scanner: {
      mode: scanner.mode === 'disabled' ? 'disabled' : 'keyboard_wedge',
      suffixKey: scanner.suffixKey === 'Tab' ? 'Tab' : 'Enter',
      prefix: textOf(scanner.prefix).slice(0, MAX_PREFIX_LENGTH),
    },
  };
}

export function validateDevicePreferencePatch(raw: unknown): DevicePreferences {
  if (typeof raw !== 'object' || raw === null) throw new Error('本机设备偏好参数无效');
  const { printer, scanner } = sectionsOf(raw);
  const checks: readonly (readonly [isValid: boolean, refusal: string])[] = [
    [isAbsentOr(printer.transport, isTransport), '打印机传输方式无效'],
    [
      !NETWORK_TRANSPORTS.has(printer.transport) || isIPv4(String(printer.networkHost ?? '').trim()),
      '请输入网口打印机的 IPv4 地址',
    ],
    [isAbsentOr(printer.printerName, isTextWithin(MAX_PRINTER_NAME_LENGTH)), '打印机名称长度无效'],
    [isAbsentOr(printer.paperWidthMm, isOneOf(58, 80)), '纸张宽度仅支持 58mm 或 80mm'],
    [isAbsentOr(printer.silentPrint, isOneOf(true, false)), '静默打印开关无效'],
    [isAbsentOr(scanner.mode, isOneOf('keyboard_wedge', 'disabled')), '扫码枪模式无效'],
    [isAbsentOr(scanner.suffixKey, isOneOf('Enter', 'Tab')), '扫码枪结束符无效'],
    [isAbsentOr(scanner.prefix, isTextWithin(MAX_PREFIX_LENGTH)), '扫码枪前缀长度无效'],
  ];
  const refused = checks.find(([isValid]) => !isValid);
  if (refused) throw new Error(refused[1]);
  return sanitizePreferences(raw);
}

function sectionsOf(raw: unknown): { readonly printer: Fields; readonly scanner: Fields } {
  const { printer, scanner } = fieldsOf(raw);
  return { printer: fieldsOf(printer), scanner: fieldsOf(scanner) };
}

function fieldsOf(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function isTransport(value: unknown): value is PrinterTransport {
  return VALID_TRANSPORTS.has(value);
}

function isAbsentOr(value: unknown, isValid: (value: unknown) => boolean): boolean {
  return value === undefined || isValid(value);
}

function isOneOf(...values: readonly unknown[]): (value: unknown) => boolean {
  return (value) => values.includes(value);
}

function isTextWithin(maxLength: number): (value: unknown) => boolean {
  return (value) => typeof value === 'string' && value.length <= maxLength;
}
