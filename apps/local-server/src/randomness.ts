import { randomBytes } from 'node:crypto';

/** The source of all ids, tokens and codes, so that a trial can be repeated. */
export class Randomness {
  private readonly bytes: (size: number) => Uint8Array;

  constructor(bytes: (size: number) => Uint8Array = randomBytes) {
    this.bytes = bytes;
  }

  /** A version 4 UUID. */
  id(): string {
    const bytes = this.bytes(16);
    const digits = Buffer.from(bytes).toString('hex');
    const variant = (((bytes[8] ?? 0) & 0x3f) | 0x80).toString(16);
    return [
      digits.slice(0, 8),
      digits.slice(8, 12),
      `4${digits.slice(13, 16)}`,
      variant + digits.slice(18, 20),
      digits.slice(20),
    ].join('-');
  }

  /** A token that nobody can guess. */
  token(): string {
    return Buffer.from(this.bytes(32)).toString('base64url');
  }

  /** From 0 up to, but never, 1. */
  fraction(): number {
    return Buffer.from(this.bytes(4)).readUInt32BE() / 2 ** 32;
  }

  loginCode(): string {
    return String(Math.floor(this.fraction() * 10_000)).padStart(4, '0');
  }
}
