/*
 * Lists the print queues of Windows, finds the default one, and describes or feeds a single queue
 * through `Spooler`. Where the size of an answer isn't known, the spooler is called twice: first
 * without a buffer to learn the size, then with one that is decoded into plain objects. Except
 * where a missing answer is a valid result, a refused call that matters passes through `assert`,
 * which turns it into a `SpoolerError` with Windows' own error number.
 */
import koffi, { type TypeObject } from 'koffi';
import { lastError } from './last-error.ts';

/** A print queue as the spooler describes it. */
export interface SpoolerQueue {
  readonly name: string;
  readonly port: string;
  readonly driver: string;
  /**
   * A set of bits as Windows gives it, like `status`.
   */
  readonly attributes: number;
  readonly status: number;
  readonly jobs: number;
}

/** A call of the spooler that Windows has refused. */
export class SpoolerError extends Error {
  override readonly name = 'SpoolerError';
  readonly call: SpoolerCall;
  readonly code: number;

  constructor(call: SpoolerCall, code: number) {
    super(`${call} failed with Windows error ${code}`);
    this.call = call;
    this.code = code;
  }
}

export type SpoolerCall =
  | 'EnumPrinters'
  | 'OpenPrinter'
  | 'GetPrinter'
  | 'StartDocPrinter'
  | 'StartPagePrinter'
  | 'WritePrinter'
  | 'EndDocPrinter';

type Handle = unknown;

/**
 * What Windows fills in at level 4. Decoding goes by position, so the order and types must stay.
 */
const QUEUE_NAME = koffi.struct({ name: 'str16', server: 'str16', attributes: 'uint32' });
/**
 * The same for level 2, in lists and in `Spooler.read`. Fields that nobody reads still have to be
 * here, because they place the ones after them.
 */
const QUEUE_DETAILS = koffi.struct({
  server: 'str16',
  name: 'str16',
  share: 'str16',
  port: 'str16',
  driver: 'str16',
  comment: 'str16',
  location: 'str16',
  deviceMode: 'void *',
  separatorFile: 'str16',
  processor: 'str16',
  datatype: 'str16',
  parameters: 'str16',
  securityDescriptor: 'void *',
  attributes: 'uint32',
  priority: 'uint32',
  defaultPriority: 'uint32',
  startTime: 'uint32',
  untilTime: 'uint32',
  status: 'uint32',
  jobs: 'uint32',
  pagesPerMinute: 'uint32',
});
const DOCUMENT = koffi.struct({ name: 'str16', outputFile: 'str16', datatype: 'str16' });

const winspool = koffi.load('winspool.drv');
const EnumPrinters = winspool.func(
  'int __stdcall EnumPrintersW(uint32 flags, str16 server, uint32 level, void *buffer, uint32 size, _Out_ uint32 *needed, _Out_ uint32 *count)',
) as (
  flags: number,
  server: null,
  level: number,
  buffer: Buffer | null,
  size: number,
  needed: number[],
  count: number[],
) => number;
const GetDefaultPrinter = winspool.func(
  'int __stdcall GetDefaultPrinterW(void *buffer, _Inout_ uint32 *length)',
) as (buffer: Buffer | null, length: number[]) => number;
const OpenPrinter = winspool.func(
  'int __stdcall OpenPrinterW(str16 name, _Out_ void **handle, void *defaults)',
) as (name: string, handle: Handle[], defaults: null) => number;
const GetPrinter = winspool.func(
  'int __stdcall GetPrinterW(void *handle, uint32 level, void *buffer, uint32 size, _Out_ uint32 *needed)',
) as (handle: Handle, level: number, buffer: Buffer | null, size: number, needed: number[]) => number;
const StartDocPrinter = winspool.func('__stdcall', 'StartDocPrinterW', 'uint32', [
  'void *',
  'uint32',
  koffi.pointer(DOCUMENT),
]) as (
  handle: Handle,
  level: 1,
  document: { readonly name: string; readonly outputFile: null; readonly datatype: string },
) => number;
const WritePrinter = winspool.func(
  'int __stdcall WritePrinter(void *handle, const void *bytes, uint32 size, _Out_ uint32 *written)',
) as (handle: Handle, bytes: Uint8Array, size: number, written: number[]) => number;
const onHandle = (name: string): ((handle: Handle) => number) =>
  winspool.func('__stdcall', name, 'int', ['void *']) as (handle: Handle) => number;
const StartPagePrinter = onHandle('StartPagePrinter');
const EndPagePrinter = onHandle('EndPagePrinter');
const EndDocPrinter = onHandle('EndDocPrinter');
const AbortPrinter = onHandle('AbortPrinter');
const ClosePrinter = onHandle('ClosePrinter');

const LOCAL_AND_CONNECTED = 2 | 4;

/** Asks only this computer, so that a printer of the network that is off holds nobody up. */
export function listQueueNames(): string[] {
  return enumerate<{ readonly name: string }>(4, QUEUE_NAME).map(({ name }) => name);
}

/** May have to ask the computers that share the queues. */
export function listQueues(): SpoolerQueue[] {
  return enumerate<SpoolerQueue>(2, QUEUE_DETAILS).map(pickDetails);
}

/**
 * Undefined when there is no default queue, or when the second call fails, for instance because a
 * longer name has become the default in between.
 */
export function findDefaultQueue(): string | undefined {
  const length = [0];
  // Without a buffer this only sets the length, counted in UTF-16 units with the closing zero.
  GetDefaultPrinter(null, length);
  // Two bytes for each unit: the name `Lab` needs 4 units, so 8 bytes.
  const buffer = Buffer.alloc((length[0] ?? 0) * 2);
  if (buffer.length === 0 || !GetDefaultPrinter(buffer, length)) return undefined;
  // Drops the closing zero and whatever follows it.
  return buffer.toString('utf16le').replace(/\0.*/s, '');
}

/** An open queue. Whoever opens it closes it. */
export class Spooler implements Disposable {
  private readonly handle: Handle;

  /**
   * Throws when the queue can't be opened; then there is no handle to close.
   */
  constructor(queue: string) {
    const handle: Handle[] = [null];
    assert('OpenPrinter', OpenPrinter(queue, handle, null));
    this.handle = handle[0];
  }

  read(): SpoolerQueue {
    const needed = [0];
    // Expected to fail: it only tells how many bytes the description needs.
    GetPrinter(this.handle, 2, null, 0, needed);
    const buffer = Buffer.alloc(needed[0] ?? 0);
    assert('GetPrinter', GetPrinter(this.handle, 2, buffer, buffer.length, needed));
    // The texts are pointers into the buffer, so they are decoded while it is still held.
    return pickDetails(koffi.decode(buffer, QUEUE_DETAILS));
  }

  /** Submits the bytes as one job that no driver touches. What can't be submitted whole is withdrawn. */
  sendRaw(title: string, bytes: Uint8Array): void {
    const document = { name: title, outputFile: null, datatype: 'RAW' };
    // Outside the `try`, because a document that never started needs no withdrawal.
    assert('StartDocPrinter', StartDocPrinter(this.handle, 1, document));
    try {
      assert('StartPagePrinter', StartPagePrinter(this.handle));
      this.write(bytes);
      EndPagePrinter(this.handle);
      // Inside the `try`, so that a job whose end is refused is withdrawn too.
      assert('EndDocPrinter', EndDocPrinter(this.handle));
    } catch (error) {
      // `assert` has already read the error number, so this call can't replace it.
      AbortPrinter(this.handle);
      throw error;
    }
  }

  /**
   * The spooler may take less than it is offered. If it takes 4096 of 10000 bytes, the next round
   * offers the remaining 5904. Empty input makes no call.
   */
  private write(bytes: Uint8Array): void {
    for (let sent = 0; sent < bytes.length; ) {
      const written = [0];
      const rest = bytes.subarray(sent);
      const isTaken = WritePrinter(this.handle, rest, rest.length, written);
      // A success that took nothing counts as a failure too, or the loop would never end.
      assert('WritePrinter', isTaken && (written[0] ?? 0));
      sent += written[0] ?? 0;
    }
  }

  /**
   * Lets a `using` declaration close the queue, also when an error leaves its block.
   */
  [Symbol.dispose](): void {
    ClosePrinter(this.handle);
  }
}

/** Leaves out the pointers, which are worth nothing without the buffer. */
function pickDetails({ name, port, driver, attributes, status, jobs }: SpoolerQueue): SpoolerQueue {
  return { name, port, driver, attributes, status, jobs };
}

/**
 * `level` and `type` must belong together: Windows fills the buffer by the one, and it is decoded
 * by the other.
 */
function enumerate<Entry>(level: 2 | 4, type: TypeObject): Entry[] {
  const needed = [0];
  const count = [0];
  EnumPrinters(LOCAL_AND_CONNECTED, null, level, null, 0, needed, count);
  // A queue may be added between the two calls.
  const buffer = Buffer.alloc((needed[0] ?? 0) + 4096);
  assert(
    'EnumPrinters',
    EnumPrinters(LOCAL_AND_CONNECTED, null, level, buffer, buffer.length, needed, count),
  );
  // The entries stand at the start of the buffer and their texts elsewhere in it, so the count,
  // not the buffer's size, tells how many to decode.
  return koffi.decode(buffer, type, count[0] ?? 0);
}

/**
 * Zero means failure. It must directly follow the call it checks, because another Windows call
 * could overwrite the error number.
 */
function assert(call: SpoolerCall, result: number): void {
  if (!result) throw new SpoolerError(call, lastError());
}
