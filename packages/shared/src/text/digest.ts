type TextDigest = (text: string) => string;

let digestText: TextDigest = digestInPlainCode;

/** The worker brings its platform's own digest, which takes megabytes as fast as this module takes short keys. */
export function provideSha256(digest: TextDigest): void {
  digestText = digest;
}

const BLOCK_BYTES = 64;
const PRIMES = firstPrimes(64);
const ROUND_CONSTANTS = Int32Array.from(PRIMES, (prime) => fractionBits(Math.cbrt(prime)));
const INITIAL_STATE = Int32Array.from(PRIMES.slice(0, 8), (prime) => fractionBits(Math.sqrt(prime)));

function firstPrimes(count: number): number[] {
  const primes: number[] = [];
  for (let candidate = 2; primes.length < count; candidate += 1) {
    if (primes.every((prime) => candidate % prime !== 0)) primes.push(candidate);
  }
  return primes;
}

/** The first 32 bits after the point. */
function fractionBits(root: number): number {
  return ((root % 1) * 2 ** 32) | 0;
}

/** The digest of the text's UTF-8 bytes, as 64 lower-case hexadecimal digits. */
export function sha256Hex(text: string): string {
  return digestText(text);
}

function digestInPlainCode(text: string): string {
  const message = paddedMessage(text);
  const state = Int32Array.from(INITIAL_STATE);
  const schedule = new Int32Array(64);
  for (let offset = 0; offset < message.byteLength; offset += BLOCK_BYTES) {
    compress(state, schedule, message, offset);
  }
  return Array.from(state, hexOf).join('');
}

const FNV_OFFSET_BASIS = 2_166_136_261;
const FNV_PRIME = 16_777_619;

/** FNV-1a over the text's UTF-16 code units: short names, not proof against anybody who wants two to be equal. */
export function fnv1a32(text: string, initial: number = FNV_OFFSET_BASIS): number {
  let hash = initial;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
  }
  return hash >>> 0;
}

export function fnv1a32Hex(text: string, initial?: number): string {
  return hexOf(fnv1a32(text, initial));
}

function hexOf(word: number): string {
  return (word >>> 0).toString(16).padStart(8, '0');
}

export function utf8ByteLength(text: string): number {
  let length = 0;
  for (const character of text) length += byteCountOf(character.codePointAt(0) ?? 0);
  return length;
}

function byteCountOf(codePoint: number): number {
  if (codePoint < 0x80) return 1;
  if (codePoint < 0x800) return 2;
  return codePoint < 0x10000 ? 3 : 4;
}

/** The bytes, a one bit, zeros, and the length in bits at the end of the last block. */
function paddedMessage(text: string): DataView {
  const length = utf8ByteLength(text);
  const blocks = Math.ceil((length + 9) / BLOCK_BYTES);
  const bytes = new Uint8Array(blocks * BLOCK_BYTES);
  writeUtf8(text.toWellFormed(), bytes);
  bytes[length] = 0x80;
  const view = new DataView(bytes.buffer);
  view.setBigUint64(bytes.length - 8, BigInt(length) * 8n);
  return view;
}

function writeUtf8(text: string, bytes: Uint8Array): void {
  let end = 0;
  for (const character of text) {
    let codePoint = character.codePointAt(0) ?? 0;
    const count = byteCountOf(codePoint);
    for (let index = end + count - 1; index > end; index -= 1) {
      bytes[index] = 0x80 | (codePoint & 0x3f);
      codePoint >>= 6;
    }
    const leadingBits = count === 1 ? 0 : (0xf00 >> count) & 0xff;
    bytes[end] = leadingBits | codePoint;
    end += count;
  }
}

function rotate(word: number, bits: number): number {
  return (word >>> bits) | (word << (32 - bits));
}

function compress(state: Int32Array, schedule: Int32Array, message: DataView, offset: number): void {
  const at = (index: number) => schedule[index] ?? 0;
  for (let i = 0; i < 64; i += 1) {
    if (i < 16) {
      schedule[i] = message.getInt32(offset + i * 4);
      continue;
    }
    const near = at(i - 2);
    const far = at(i - 15);
    const nearMix = rotate(near, 17) ^ rotate(near, 19) ^ (near >>> 10);
    const farMix = rotate(far, 7) ^ rotate(far, 18) ^ (far >>> 3);
    schedule[i] = at(i - 16) + farMix + at(i - 7) + nearMix;
  }

  let [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = state;
  for (let i = 0; i < 64; i += 1) {
    const mixE = rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25);
    const mixA = rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22);
    const choice = (e & f) ^ (~e & g);
    const majority = (a & b) ^ (a & c) ^ (b & c);
    const next = (h + mixE + choice + (ROUND_CONSTANTS[i] ?? 0) + at(i)) | 0;
    h = g;
    g = f;
    f = e;
    e = (d + next) | 0;
    d = c;
    c = b;
    b = a;
    a = (next + mixA + majority) | 0;
  }
  [a, b, c, d, e, f, g, h].forEach((word, index) => {
    state[index] = (state[index] ?? 0) + word;
  });
}
