/*
 * Prints through a real queue and checks what arrives at the other end. A TCP server on port 9100
 * plays the printer: each connection is one job, which goes into `jobs` when the sender has
 * finished, and `nextJob` takes the oldest out. The tests share this list and the log file, so a
 * test has to take out the jobs that it causes. Without a queue in the environment they are
 * skipped.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import { findRawPrintProgram, openLog, printSaleTicket } from '@marwinto/desktop/testing';
import { listPrinters, printPicture } from '@marwinto/desktop-host/testing';
import type { PrinterPreferences } from '@marwinto/shared/bridge';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';

/** A queue that sends its jobs to port 9100 of this computer. */
const { TICKET_QUEUE: queue = '' } = process.env;

/**
 * Chinese characters and a space in the name put the handling of paths to the test as well.
 */
const directory = mkdtempSync(join(tmpdir(), '打印 '));
const log = openLog(join(directory, 'print.jsonl'));
const jobs: Buffer[] = [];
let onJob: () => void = () => undefined;
const printer = createServer((socket) => {
  const job: Buffer[] = [];
  socket.on('data', (bytes) => job.push(bytes));
  // The bytes may come in several pieces; only the end of the connection tells that the job is
  // complete.
  socket.on('end', () => {
    jobs.push(Buffer.concat(job));
    socket.end();
    onJob();
  });
});

/**
 * Looks in the list before it waits, so a job that came early isn't missed. Only one caller may
 * wait at a time, because the next would replace `onJob`.
 */
async function nextJob(): Promise<Buffer> {
  while (jobs.length === 0) {
    await new Promise<void>((resolve) => {
      onJob = resolve;
    });
  }
  return jobs.shift() ?? Buffer.alloc(0);
}

const entries = () =>
  readFileSync(join(directory, 'print.jsonl'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));

describe.skipIf(!queue)('a queue of Windows', () => {
  beforeAll(() => new Promise<void>((resolve) => printer.listen(9100, '127.0.0.1', resolve)));
  afterAll(async () => {
    await new Promise((resolve) => printer.close(resolve));
    // Windows refuses to delete files that are still in use, so the removal is tried again.
    rmSync(directory, { recursive: true, force: true, maxRetries: 5 });
  });

  const print = (printerName: string) => {
    const ticket = {
      title: '销售小票',
      commands: [{ type: 'text', content: '合计 ￥5\n' }, { type: 'cut' }],
      ticket: '',
    } as const;
    const preferences: PrinterPreferences = {
      transport: 'win_raw_escpos',
      printerName,
      paperWidthMm: 80,
      silentPrint: true,
    };
    // The raw transport must do without the window; a ticket that took this way would fail the
    // test.
    const window = { print: () => Promise.reject(new Error('no window is needed')) };
    return printSaleTicket({ window, rawPrintProgram: findRawPrintProgram(), log }, ticket, preferences);
  };

  it('is listed', async () => {
    expect(await listPrinters()).toContainEqual({ name: queue, isDefault: true });
  });

  it('passes a ticket on byte for byte', async () => {
    await print(queue);
    expect((await nextJob()).toString('hex')).toBe('1b401b6100bacfbcc620a3a4350a1d564110');
    // The arrays must be of equal length, so nothing else may have been logged before. A test that
    // prints through this log has to come after this one.
    expect(entries()).toMatchObject([
      { event: 'win_raw_send', printerName: queue, resolveReason: 'exact_online', ok: true },
      { event: 'print_ticket', ok: true },
    ]);
  });

  it('is missed when it is not there', async () => {
    await expect(print('仓库')).rejects.toThrow('未找到打印机「仓库」');
  });

  it('prints a picture on as many sheets as it takes', async () => {
    const picture = join(directory, '小票.png');
    // At 300 dots per inch this is 3 inches wide and 30 high, which takes three sheets of about 11
    // inches.
    const [width, height] = [900, 9000];
    writeFileSync(picture, blackPng(width, height));
    const layout = { picture, width, height, dotsPerInch: 300, breaks: [] };
    await printPicture({ title: '小票', printer: queue, ...layout });
    const document = (await nextJob()).toString('latin1');
    // Unlike the ticket, a picture goes through a printer driver and arrives as PostScript.
    expect(document).toMatch(/^%!PS-Adobe/);
    expect(document).toMatch(/%%Pages: 3/);
    await expect(printPicture({ title: '小票', printer: '仓库', ...layout })).rejects.toThrow(
      '找不到打印机 仓库',
    );
  });
});

/**
 * Writes the smallest kind of PNG, with one bit of grey for a pixel, where 0 is black. The
 * header's remaining bytes stay 0 for the standard methods and no interlacing.
 */
function blackPng(width: number, height: number): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([1, 0], 8);
  // Each row starts with a filter byte, 0 for none. For 900 by 9000 that is (113 + 1) × 9000 =
  // 1,026,000 bytes.
  const rows = Buffer.alloc((Math.ceil(width / 8) + 1) * height);
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/**
 * The length counts the content alone, while the checksum covers the name too.
 */
function chunk(name: string, content: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(name), content]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(content.length);
  sum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, sum]);
}
