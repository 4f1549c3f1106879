import koffi from 'koffi';
import { lastError } from './last-error.ts';

interface Blob {
  readonly size: number;
  readonly data: unknown;
}

type Convert = (
  input: Blob,
  description: null,
  entropy: null,
  reserved: null,
  prompt: null,
  flags: number,
  output: Partial<Blob>,
) => number;

const BLOB = koffi.struct({ size: 'uint32', data: 'void *' });
const ARGUMENTS = [
  koffi.pointer(BLOB),
  'void *',
  'void *',
  'void *',
  'void *',
  'uint32',
  koffi.out(koffi.pointer(BLOB)),
];
const crypt32 = koffi.load('crypt32.dll');
const CryptProtectData = crypt32.func('__stdcall', 'CryptProtectData', 'int', ARGUMENTS) as Convert;
const CryptUnprotectData = crypt32.func('__stdcall', 'CryptUnprotectData', 'int', ARGUMENTS) as Convert;
const LocalFree = koffi.load('kernel32.dll').func('void * __stdcall LocalFree(void *memory)') as (
  memory: unknown,
) => unknown;

/** A question to the user would hold up the start of the application. */
const NEVER_ASK = 1;

/** Out of memory, or the system's own service doesn't answer: the same bytes may well open the next time. */
const PASSING_FAILURES: ReadonlySet<number> = new Set([8, 14, 1450, 1722, 1723, 1726, 1727]);

/** Encrypts bytes so that only programs of the same account can open them. */
export function protectForAccount(bytes: Buffer): Buffer {
  const result = convert(CryptProtectData, bytes);
  if (typeof result !== 'number') return result;
  throw new Error(`Windows could not encrypt for this account: error ${result}`);
}

/** Undefined for damaged bytes and for those that another account has encrypted. */
export function openForAccount(bytes: Buffer): Buffer | undefined {
  const result = convert(CryptUnprotectData, bytes);
  if (typeof result !== 'number') return result;
  if (PASSING_FAILURES.has(result)) throw new Error(`Windows can't decrypt just now: error ${result}`);
  return undefined;
}

function convert(call: Convert, bytes: Buffer): Buffer | number {
  const output: Partial<Blob> = {};
  if (!call({ size: bytes.length, data: bytes }, null, null, null, null, NEVER_ASK, output)) {
    return lastError();
  }
  const { data, size = 0 } = output;
  try {
    return Buffer.copyBytesFrom(new Uint8Array(koffi.view(data, size)));
  } finally {
    LocalFree(data);
  }
}
