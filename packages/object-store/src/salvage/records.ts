import type { SqlValue } from '../storage.ts';
import type { Pages } from './pages.ts';

/** The first byte of a page tells its kind. Pages of indexes aren't read, because their tables hold the same data. */
export const INNER_PAGE = 5;
export const LEAF_PAGE = 13;

/** The first page begins with the header of the file. */
function startOf(page: number): number {
  return page === 1 ? 100 : 0;
}

export function kindOf(bytes: Buffer, page: number): number {
  return bytes[startOf(page)] ?? 0;
}

/** The pages below an inner one. */
export function childrenOf(bytes: Buffer, page: number): number[] {
  const last = bytes.readUInt32BE(startOf(page) + 8);
  return [...cellsOf(bytes, startOf(page), 12).map((cell) => bytes.readUInt32BE(cell)), last];
}

/** The values of the records on a leaf. What makes no sense is left out. */
export function* recordsOf(
  pages: Pages,
  page: number,
  isWanted = (_: StoredRecord) => true,
): Generator<SqlValue[]> {
  const bytes = pages.read(page);
  for (const cell of cellsOf(bytes, startOf(page), 8)) {
    const values = attempt(() => {
      const record = new StoredRecord(pages, bytes, cell);
      return isWanted(record) ? record.values() : undefined;
    });
    if (values) yield values;
  }
}

function attempt<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch (error) {
    if (error instanceof RangeError) return undefined;
    throw error;
  }
}

function cellsOf(bytes: Buffer, start: number, headerBytes: number): number[] {
  const count = bytes.readUInt16BE(start + 3);
  const first = start + headerBytes;
  const most = Math.min(count, Math.floor((bytes.length - first) / 2));
  return Array.from({ length: most }, (_, index) => bytes.readUInt16BE(first + 2 * index)).filter(
    (cell) => cell >= first + 2 * most && cell < bytes.length - 4,
  );
}

/** One record of a leaf page. Reading a damaged one throws a RangeError. */
export class StoredRecord {
  private readonly payload: Buffer;
  private readonly types: readonly number[];
  private readonly bodyStart: number;

  constructor(pages: Pages, page: Buffer, cell: number) {
    const [length, afterLength] = readVarint(page, cell);
    const [, start] = readVarint(page, afterLength);
    this.payload = readPayload(pages, page, { start, length });
    const [headerEnd, afterHeader] = readVarint(this.payload, 0);
    if (headerEnd > this.payload.length) throw new RangeError('The header of a record is cut off');
    const types: number[] = [];
    for (let place = afterHeader; place < headerEnd; ) {
      const [type, next] = readVarint(this.payload, place);
      types.push(type);
      place = next;
    }
    this.types = types;
    this.bodyStart = headerEnd;
  }

  get length(): number {
    return this.types.length;
  }

  /** Reads all values of the record, or only the first `most`. */
  values(most = this.types.length): SqlValue[] {
    let place = this.bodyStart;
    return this.types.slice(0, most).map((type) => {
      const start = place;
      place += bytesOf(type);
      if (place > this.payload.length) throw new RangeError('A value is cut off');
      return readValue(this.payload, type, start);
    });
  }
}

interface Payload {
  readonly start: number;
  readonly length: number;
}

/** The part of a record that doesn't fit on its leaf continues on pages of its own. */
function readPayload(pages: Pages, page: Buffer, { start, length }: Payload): Buffer {
  const usable = pages.pageBytes;
  if (length > usable * pages.count) throw new RangeError('A record is longer than its file');
  const most = usable - 35;
  if (length <= most) return cut(page, start, length);
  const least = Math.floor(((usable - 12) * 32) / 255) - 23;
  const wanted = least + ((length - least) % (usable - 4));
  const held = wanted <= most ? wanted : least;
  const parts = [cut(page, start, held)];
  let next = page.readUInt32BE(start + held);
  for (let left = length - held; left > 0; left -= usable - 4) {
    if (next === 0 || next > pages.count) throw new RangeError('The rest of a record is lost');
    const bytes = pages.read(next);
    parts.push(cut(bytes, 4, Math.min(left, usable - 4)));
    next = bytes.readUInt32BE(0);
  }
  return Buffer.concat(parts);
}

function cut(bytes: Buffer, start: number, length: number): Buffer {
  if (start + length > bytes.length) throw new RangeError('A record reaches beyond its page');
  return bytes.subarray(start, start + length);
}

/** A number in seven bits a byte, the highest first, and the place behind it. */
function readVarint(bytes: Buffer, start: number): readonly [value: number, next: number] {
  let value = 0;
  for (let place = start; place < start + 8; place++) {
    const byte = bytes.readUInt8(place);
    value = value * 128 + (byte & 127);
    if (byte < 128) return [value, place + 1];
  }
  // The ninth byte has eight bits. Only row ids are that long, and they aren't read.
  return [value * 256 + bytes.readUInt8(start + 8), start + 9];
}

const WHOLE_NUMBER_BYTES = [0, 1, 2, 3, 4, 6, 8];
const FRACTION = 7;
const FIRST_TEXT = 12;

function bytesOf(type: number): number {
  if (type >= FIRST_TEXT) return Math.floor((type - FIRST_TEXT) / 2);
  return type === FRACTION ? 8 : (WHOLE_NUMBER_BYTES[type] ?? 0);
}

function readValue(payload: Buffer, type: number, place: number): SqlValue {
  if (type >= FIRST_TEXT) return payload.toString('utf8', place, place + bytesOf(type));
  if (type === FRACTION) return payload.readDoubleBE(place);
  if (type === 0) return null;
  if (type >= 8) return type - 8;
  const bytes = bytesOf(type);
  return bytes === 8 ? Number(payload.readBigInt64BE(place)) : payload.readIntBE(place, bytes);
}
