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
  /** For each page in the log, the position of its newest copy. */
  private readonly logged: ReadonlyMap<number, number>;

  constructor(file: string) {
    this.descriptor = existsSync(file) ? openSync(file, 'r') : undefined;
    this.log = readLog(file);
    const header = this.readFile(0, 100);
    const isWhole = header.toString('latin1', 0, MAGIC.length) === MAGIC;
    const pageBytes = isWhole ? header.readUInt16BE(16) : 0;
    this.pageBytes = isPageSize(pageBytes) ? pageBytes : pageBytesOf(this.log);
    this.logged = new Map(readCommits(this.log, this.pageBytes).flatMap(({ pages }) => pages));
    const fileBytes = this.descriptor === undefined ? 0 : fstatSync(this.descriptor).size;
    this.count = [...this.logged.keys()].reduce(
      (most, page) => Math.max(most, page),
      Math.floor(fileBytes / this.pageBytes),
    );
  }

  /** A missing page reads as zeros. */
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

/**
 * Whether commits stand behind a fault in the log. SQLite reads it up to there, takes the rest for something that was never
 * stored, and writes over it.
 */
export function hasLostCommits(file: string): boolean {
  const log = readLog(file);
  return readCommits(log, pageBytesOf(log)).some(({ isWhole }) => !isWhole);
}

function readLog(file: string): Buffer {
  return existsSync(`${file}-wal`) ? readFileSync(`${file}-wal`) : Buffer.alloc(0);
}

function pageBytesOf(log: Buffer): number {
  const pageBytes = log.length > LOG_HEADER_BYTES ? log.readUInt32BE(8) : 0;
  return isPageSize(pageBytes) ? pageBytes : USUAL_PAGE_BYTES;
}

interface Commit {
  /** Each with its place in the log. */
  readonly pages: readonly (readonly [page: number, place: number])[];
  readonly isWhole: boolean;
}

/** Leaves out pages that were written after the last commit or are left over from an earlier round of the log. */
function readCommits(log: Buffer, pageBytes: number): readonly Commit[] {
  const commits: Commit[] = [];
  const frameBytes = FRAME_HEADER_BYTES + pageBytes;
  if (log.length < LOG_HEADER_BYTES + frameBytes) return commits;
  const isLittleEndian = log.readUInt32BE(0) % 2 === 0;
  const sumOf = (before: Buffer, ...parts: readonly Buffer[]) => checksum(before, parts, isLittleEndian);
  let sumBefore = log.subarray(24, 32);
  let isWhole = sumOf(Buffer.alloc(8), log.subarray(0, 24)).equals(sumBefore);
  const round = isWhole ? log.subarray(16, 24) : log.subarray(LOG_HEADER_BYTES + 8, LOG_HEADER_BYTES + 16);
  let pages: (readonly [page: number, place: number])[] = [];
  for (let frame = LOG_HEADER_BYTES; frame + frameBytes <= log.length; frame += frameBytes) {
    const content = frame + FRAME_HEADER_BYTES;
    const isOfRound = round.equals(log.subarray(frame + 8, frame + 16));
    const sum = log.subarray(frame + 16, content);
    const isSound =
      isOfRound &&
      sumOf(sumBefore, log.subarray(frame, frame + 8), log.subarray(content, content + pageBytes)).equals(
        sum,
      );
    if (isSound) pages.push([log.readUInt32BE(frame), content]);
    else isWhole = false;
    sumBefore = sum;
    const isCommit = isOfRound && log.readUInt32BE(frame + 4) > 0;
    if (!isCommit) continue;
    commits.push({ pages, isWhole });
    pages = [];
    isWhole = true;
  }
  // A power cut in the middle of a commit leaves the last one so, and nobody was told that it was stored.
  return commits.at(-1)?.isWhole === false ? commits.slice(0, -1) : commits;
}

/** The log's checksums are chained: each one continues from that of the frame before. */
function checksum(before: Buffer, parts: readonly Buffer[], isLittleEndian: boolean): Buffer {
  let first = before.readUInt32BE(0);
  let second = before.readUInt32BE(4);
  for (const bytes of parts) {
    const words = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    for (let place = 0; place < bytes.length; place += 8) {
      first = (first + words.getUint32(place, isLittleEndian) + second) >>> 0;
      second = (second + words.getUint32(place + 4, isLittleEndian) + first) >>> 0;
    }
  }
  const sum = Buffer.alloc(8);
  sum.writeUInt32BE(first, 0);
  sum.writeUInt32BE(second, 4);
  return sum;
}
