import { closeSync, existsSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs';

const MAGIC = 'SQLite format 3\0';
const USUAL_PAGE_BYTES = 4096;
const LOG_HEADER_BYTES = 32;
const FRAME_HEADER_BYTES = 24;

/** The pages of a database file as its last commit left them, as far as the file still has them. */
export class Pages {
  readonly pageBytes: number;
  /** Pages are numbered from 1 to this one. */
  readonly count: number;
  private readonly descriptor: number | undefined;
  private readonly log: Buffer;
  /** Where the newest copy of a page begins in the log. */
  private readonly logged: ReadonlyMap<number, number>;

  constructor(file: string) {
    this.descriptor = existsSync(file) ? openSync(file, 'r') : undefined;
    this.log = existsSync(`${file}-wal`) ? readFileSync(`${file}-wal`) : Buffer.alloc(0);
    const header = this.readFile(0, 100);
    const isWhole = header.toString('latin1', 0, MAGIC.length) === MAGIC;
    const pageBytes = [
      isWhole ? header.readUInt16BE(16) : 0,
      this.log.length > LOG_HEADER_BYTES ? this.log.readUInt32BE(8) : 0,
    ].find(isPageSize);
    this.pageBytes = pageBytes ?? USUAL_PAGE_BYTES;
    this.logged = findCommitted(this.log, this.pageBytes);
    const fileBytes = this.descriptor === undefined ? 0 : fstatSync(this.descriptor).size;
    this.count = [...this.logged.keys()].reduce(
      (most, page) => Math.max(most, page),
      Math.floor(fileBytes / this.pageBytes),
    );
  }

  /** One that is missing is full of zeros. */
  read(page: number): Buffer {
    const logged = this.logged.get(page);
    if (logged !== undefined) return this.log.subarray(logged, logged + this.pageBytes);
    return this.readFile((page - 1) * this.pageBytes, this.pageBytes);
  }

  close(): void {
    if (this.descriptor !== undefined) closeSync(this.descriptor);
  }

  private readFile(position: number, length: number): Buffer {
    const bytes = Buffer.alloc(length);
    if (this.descriptor === undefined) return bytes;
    try {
      readSync(this.descriptor, bytes, 0, length, position);
    } catch {
      // The disk no longer gives this part, and others are to be read all the same.
    }
    return bytes;
  }
}

function isPageSize(bytes: number): boolean {
  return bytes >= 512 && bytes <= 32_768 && Number.isInteger(Math.log2(bytes));
}

/** What was written after the last commit doesn't count, nor what an earlier round has left in the log. */
function findCommitted(log: Buffer, pageBytes: number): ReadonlyMap<number, number> {
  const committed = new Map<number, number>();
  if (log.length < LOG_HEADER_BYTES) return committed;
  const sum = new Checksum(log.readUInt32BE(0) % 2 === 0);
  sum.add(log.subarray(0, 24));
  let sinceCommit: (readonly [page: number, place: number])[] = [];
  const frameBytes = FRAME_HEADER_BYTES + pageBytes;
  for (let frame = LOG_HEADER_BYTES; frame + frameBytes <= log.length; frame += frameBytes) {
    const content = frame + FRAME_HEADER_BYTES;
    sum.add(log.subarray(frame, frame + 8));
    sum.add(log.subarray(content, content + pageBytes));
    if (!sum.equals(log.readUInt32BE(frame + 16), log.readUInt32BE(frame + 20))) break;
    sinceCommit.push([log.readUInt32BE(frame), content]);
    const isCommit = log.readUInt32BE(frame + 4) > 0;
    if (!isCommit) continue;
    for (const [page, place] of sinceCommit) committed.set(page, place);
    sinceCommit = [];
  }
  return committed;
}

/** Of everything in the log up to here. */
class Checksum {
  private readonly isLittleEndian: boolean;
  private first = 0;
  private second = 0;

  constructor(isLittleEndian: boolean) {
    this.isLittleEndian = isLittleEndian;
  }

  add(bytes: Buffer): void {
    const words = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    for (let place = 0; place < bytes.length; place += 8) {
      this.first = (this.first + words.getUint32(place, this.isLittleEndian) + this.second) >>> 0;
      this.second = (this.second + words.getUint32(place + 4, this.isLittleEndian) + this.first) >>> 0;
    }
  }

  equals(first: number, second: number): boolean {
    return this.first === first && this.second === second;
  }
}
