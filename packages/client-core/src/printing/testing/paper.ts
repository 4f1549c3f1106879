import iconv from 'iconv-lite';
import { getDisplayWidth } from '../text-width.ts';

/** The paper after a printer has read its bytes. Unknown commands fail, so that none goes unseen. */
export interface Paper {
  /** The printed lines, centred and aligned as the printer does it, drawn pictures as boxes of their size. */
  readonly lines: readonly string[];
  /** The widest line in columns, enlarged characters counted in full. */
  readonly width: number;
  readonly cuts: number;
}

interface Style {
  align: number;
  scale: number;
}

/** Reads bytes for a thermal printer with that many columns. */
export function readEscPos(bytes: Uint8Array, columns: number): Paper {
  return new Reader(bytes, columns).read(ESC_POS);
}

/** Reads bytes for a dot-matrix printer. */
export function readEscP2(bytes: Uint8Array, columns = 100): Paper {
  return new Reader(bytes, columns).read(ESC_P2);
}

type Commands = Readonly<Record<string, (reader: Reader) => void>>;

class Reader {
  readonly style: Style = { align: 0, scale: 1 };
  cuts = 0;
  private readonly bytes: Uint8Array;
  private readonly columns: number;
  private readonly lines: string[] = [];
  private position = 0;
  private line = '';
  private lineWidth = 0;
  private width = 0;

  constructor(bytes: Uint8Array, columns: number) {
    this.bytes = bytes;
    this.columns = columns;
  }

  read(commands: Commands): Paper {
    while (this.position < this.bytes.length) {
      const byte = this.next();
      if (byte === 0x0a) this.endLine();
      else if (byte === 0x0c) this.cuts++;
      else if (byte === 0x1b || byte === 0x1c || byte === 0x1d) this.command(byte, commands);
      else this.character(byte);
    }
    if (this.line !== '') this.endLine();
    return { lines: this.lines, width: this.width, cuts: this.cuts };
  }

  next(): number {
    const byte = this.bytes[this.position++];
    if (byte === undefined) throw new Error('The bytes end inside a command');
    return byte;
  }

  skip(count: number): void {
    for (let i = 0; i < count; i++) this.next();
  }

  number(): number {
    return this.next() + this.next() * 256;
  }

  draw(text: string, columns: number): void {
    this.line += text;
    this.lineWidth += columns;
  }

  /** A band whose line feed moves the paper less than a line: the text goes on below. */
  endLine(): void {
    const gap = Math.max(0, this.columns - this.lineWidth);
    const indent = [0, Math.floor(gap / 2), gap][this.style.align] ?? 0;
    this.lines.push(' '.repeat(indent) + this.line);
    this.width = Math.max(this.width, this.lineWidth);
    this.line = '';
    this.lineWidth = 0;
  }

  dropLine(): void {
    this.line = '';
    this.lineWidth = 0;
  }

  private character(byte: number): void {
    const text = iconv.decode(Buffer.from(byte < 0x80 ? [byte] : [byte, this.next()]), 'gb18030');
    this.draw(text, getDisplayWidth(text) * this.style.scale);
  }

  private command(lead: number, commands: Commands): void {
    const code = this.next();
    const name = `${lead.toString(16)} ${code.toString(16).padStart(2, '0')}`;
    const command = commands[name];
    if (!command) throw new Error(`Unknown printer command ${name} at ${this.position - 2}`);
    command(this);
  }
}

const nothing = () => undefined;
const skips = (count: number) => (reader: Reader) => reader.skip(count);
const align = (reader: Reader) => {
  reader.style.align = reader.next();
};

const ESC_POS: Commands = {
  '1b 40': nothing,
  '1b 61': align,
  '1b 45': skips(1),
  '1d 21': (reader) => {
    reader.style.scale = (reader.next() >> 4) + 1;
  },
  '1d 56': (reader) => {
    reader.skip(2);
    reader.cuts++;
  },
  '1d 68': skips(1),
  '1d 6b': (reader) => {
    reader.skip(1);
    const data = Array.from({ length: reader.next() }, () => String.fromCharCode(reader.next()));
    reader.draw(`[barcode ${data.join('')}]`, 0);
    reader.endLine();
  },
  '1d 76': (reader) => {
    reader.skip(2);
    const width = reader.number();
    const height = reader.number();
    reader.skip(width * height);
    reader.draw(`[${width * 8}x${height}]`, 0);
    reader.endLine();
  },
};

const ESC_P2: Commands = {
  '1b 40': nothing,
  '1c 26': nothing,
  '1b 32': nothing,
  '1b 43': skips(1),
  '1b 4f': nothing,
  '1b 78': skips(1),
  '1b 6c': skips(1),
  '1b 61': align,
  '1b 45': nothing,
  '1b 46': nothing,
  '1b 57': (reader) => {
    reader.style.scale = reader.next() + 1;
  },
  '1b 77': skips(1),
  '1c 57': skips(1),
  '1b 2a': (reader) => {
    const bytesPerDot = reader.next() === 0x21 ? 3 : 1;
    const dots = reader.number();
    reader.skip(dots * bytesPerDot);
    const columns = dots / 9;
    reader.draw(columns === 1 ? '│' : '─'.repeat(columns), columns);
  },
  // A feed of 24/180 inch ends a text line of a grid; the bands between carry only the dividers on.
  '1b 33': (reader) => {
    const feed = reader.next();
    reader.skip(1);
    if (feed === 24) reader.endLine();
    else reader.dropLine();
  },
};
