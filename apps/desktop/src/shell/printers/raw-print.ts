import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { PrinterDeviceKind } from '@marwinto/shared/bridge';
import type { Log } from '../log-file.ts';
import { type PrinterQueue, resolveWindowsRawPrinterTarget } from './windows-printers.ts';

const LIST_LIMIT_MS = 5000;
const PRINT_LIMIT_MS = 15_000;
const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;
const MISSING = '未找到 Windows RAW 打印组件（raw-print.exe），请重新安装或构建桌面端';

export interface RawJob {
  readonly printerName: string;
  readonly bytes: Uint8Array;
  readonly deviceKind: PrinterDeviceKind;
}

/**
 * The file of the program that talks to the Windows spooler; other systems have none. `--list` prints the queues as JSON;
 * with the name of a queue the program sends its standard input there as one job. Its exit code tells whether that worked,
 * a code on its error output why not.
 */
export function findRawPrintProgram(): string | undefined {
  return process.platform === 'win32' ? join(import.meta.dirname, 'raw-print-program.ts') : undefined;
}

/** Who can't list them has none. */
export async function listWindowsPrinters(program: string | undefined, log: Log): Promise<PrinterQueue[]> {
  if (!program) return [];
  const { failure, stdout, stderr } = await run(program, '--list', { limitMs: LIST_LIMIT_MS });
  if (failure === undefined) {
    try {
      return readPrinterList(JSON.parse(stdout));
    } catch (error) {
      log({ event: 'win_raw_list_error', error: String(error), stderr: stderr || undefined });
      return [];
    }
  }
  log({ event: 'win_raw_list_error', error: failure, stderr: stderr || undefined });
  return [];
}

export async function sendWindowsRawBytes(
  program: string | undefined,
  { printerName, bytes, deviceKind }: RawJob,
  log: Log,
): Promise<void> {
  if (!program) throw new Error('Windows USB/系统队列 RAW 打印仅支持 Windows 系统');
  const requestedName = printerName.trim();
  const target = await chooseQueue(program, requestedName, deviceKind, log);
  const started = Date.now();
  const { failure, stdout, stderr } = await run(program, target.printerName, {
    input: bytes,
    limitMs: PRINT_LIMIT_MS,
  });
  const entry = {
    event: 'win_raw_send',
    printerName: target.printerName,
    requestedPrinterName: requestedName || undefined,
    autoResolved: target.reason !== undefined && target.reason !== 'exact_online',
    resolveReason: target.reason,
    exePath: program,
    bytes: bytes.length,
    durationMs: Date.now() - started,
  };
  if (failure === undefined) {
    log({ ...entry, ok: true, stdout: stdout.trim() || undefined });
    return;
  }
  const error = formatWindowsRawPrintError(target.printerName, stderr, failure);
  log({ ...entry, ok: false, stderr: stderr || undefined, error });
  // With a number of Windows in it, a sentence counts as one for technicians and is kept from the cashier.
  throw Object.assign(new Error(error), { userMessage: error.replace(`（${stderr || failure}）`, '') });
}

async function chooseQueue(program: string, requestedName: string, deviceKind: PrinterDeviceKind, log: Log) {
  const printers = await listWindowsPrinters(program, log);
  // The queue may exist although the printers can't be listed, so its name is tried.
  if (printers.length === 0 && requestedName) return { printerName: requestedName, reason: undefined };
  const target = resolveWindowsRawPrinterTarget(printers, { requestedName, deviceKind });
  if (target.ok) return { printerName: target.printer.name, reason: target.reason };
  log({
    event: 'win_raw_resolve_failed',
    requestedPrinterName: requestedName || undefined,
    deviceKind,
    error: target.error,
    detectedPrinters: printers.map(({ name, port, offline, paused }) => ({ name, port, offline, paused })),
  });
  throw new Error(target.error);
}

interface Outcome {
  /** Absent if the program has succeeded. */
  readonly failure?: string;
  readonly stdout: string;
  readonly stderr: string;
}

function run(
  program: string,
  argument: string,
  { input, limitMs }: { readonly input?: Uint8Array; readonly limitMs: number },
): Promise<Outcome> {
  if (!existsSync(program)) return Promise.resolve({ failure: MISSING, stdout: '', stderr: '' });
  return new Promise((resolve) => {
    const child = execFile(
      process.execPath,
      [program, argument],
      { timeout: limitMs, windowsHide: true, maxBuffer: MAX_OUTPUT_BYTES },
      (error, stdout, stderr) => {
        const failure = error?.killed ? '打印组件没有响应' : error?.message;
        resolve({ ...(failure !== undefined && { failure }), stdout, stderr: stderr.trim() });
      },
    );
    // The program's own outcome tells what went wrong.
    child.stdin?.on('error', () => undefined);
    child.stdin?.end(input);
  });
}

/** The first match counts, so causes stand before their effects: a paused queue also fails to take the data. */
const FAILURES: readonly (readonly [code: RegExp, sentence: string])[] = [
  [
    /ERR_PRINTER_OFFLINE:/,
    '打印机「{printer}」当前处于脱机状态，请检查 USB 连接或改选在线的打印机副本队列（{details}）',
  ],
  [/ERR_PRINTER_PAUSED:/, '打印机「{printer}」当前已暂停，请在 Windows 打印队列中恢复打印（{details}）'],
  [/ERR_PRINTER_PAPER_OUT:/, '打印机「{printer}」缺纸，请装纸后重试（{details}）'],
  [/ERR_PRINTER_PAPER_JAM:/, '打印机「{printer}」卡纸，请清理后重试（{details}）'],
  [/ERR_PRINTER_DOOR_OPEN:/, '打印机「{printer}」机盖未关闭，请合紧后重试（{details}）'],
  [/ERR_PRINTER_STATUS:/, '打印机「{printer}」状态异常，请检查打印机队列与连接（{details}）'],
  [/ERR_OPEN_PRINTER:1801\b/, '未找到打印机「{printer}」，请检查打印机名称或 USB 连接'],
  [/ERR_OPEN_PRINTER:5\b/, '无权访问打印机「{printer}」，请检查 Windows 打印队列权限'],
  [/ERR_OPEN_PRINTER:/, '无法打开打印机「{printer}」，请检查驱动与连接状态（{details}）'],
  [
    /ERR_(?:START_DOC|START_PAGE|WRITE_PRINTER):/,
    '向打印机「{printer}」发送数据失败，请检查打印机是否脱机或缺纸（{details}）',
  ],
  [/./, '打印失败（{printer}）：{details}'],
];

export function formatWindowsRawPrintError(printer: string, stderr: string, failure: string): string {
  if (failure === MISSING) return MISSING;
  const details = stderr || failure;
  const [, sentence = ''] = FAILURES.find(([code]) => code.test(details)) ?? [];
  return sentence.replace('{printer}', () => printer).replace('{details}', () => details);
}

/** Checks the list field by field, because another program prints it. An entry without a name is left out. */
function readPrinterList(list: unknown): PrinterQueue[] {
  const entries: readonly unknown[] = Array.isArray(list) ? list : [];
  return entries.flatMap((entry) => {
    const { name, port, driver, offline, paused, jobs }: Readonly<Record<string, unknown>> = Object(entry);
    const trimmed = textOf(name);
    return trimmed
      ? {
          name: trimmed,
          port: textOf(port),
          driver: textOf(driver),
          offline: offline === true,
          paused: paused === true,
          jobs: typeof jobs === 'number' ? jobs : 0,
        }
      : [];
  });
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
