import iconv from 'iconv-lite';
import { normalizeThermalPrintText, PRINTER_ENCODING } from '../printable-characters.ts';

/** The bytes for a printer, in the order in which they were added. */
export class PrinterBytes {
  private readonly parts: Uint8Array[] = [];
  private readonly encoding: string;

  constructor(encoding = PRINTER_ENCODING) {
    this.encoding = encoding;
  }

  add(...bytes: readonly (number | readonly number[])[]): this {
    return this.addAll(bytes.flat());
  }

  addAll(bytes: ArrayLike<number>): this {
    this.parts.push(Uint8Array.from(bytes));
    return this;
  }

  /** A text takes exactly the columns that the layout has counted for it. */
  text(text: string): this {
    this.parts.push(iconv.encode(normalizeThermalPrintText(text), this.encoding));
    return this;
  }

  finish(): Uint8Array {
    return Uint8Array.from(Buffer.concat(this.parts));
  }
}
