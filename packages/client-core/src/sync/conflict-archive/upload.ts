/*
 * Uploads rows that are about to be lost as one JSON text, cut into parts. `uploadConflictArchive`
 * first drops synced and repeated rows, then sends the parts one after another and closes with a
 * request that describes the whole. Only a matching digest in the last answer yields a receipt;
 * any failure before that rejects, so a caller that awaits it can keep its rows.
 */
import { generateId, type Model } from '@marwinto/object-store';
import {
  SYNC_CONFLICT_ARCHIVE_MAX_PARTS,
  SYNC_CONFLICT_ARCHIVE_PART_BYTES,
  SYNC_CONFLICT_ARCHIVE_VERSION,
  type SyncConflictArchiveRequest,
  type SyncConflictArchiveRow,
  type SyncConflictArchiveStatus,
} from '@marwinto/shared/sync';
import { sha256Hex, utf8ByteLength } from '@marwinto/shared/text';

export type ConflictArchiveSender = (
  request: SyncConflictArchiveRequest,
  signal?: AbortSignal,
) => Promise<SyncConflictArchiveStatus>;

export interface ConflictArchiveReceipt {
  readonly archiveId: string;
  readonly digest: string;
  readonly partCount: number;
  /**
   * Counted in UTF-8 over the whole text, not in string length.
   */
  readonly byteLength: number;
  readonly rowCount: number;
}

export interface ConflictArchive {
  readonly records: readonly Model[];
  /** A short word on what is about to happen to the rows. */
  readonly reason: string;
  readonly signal?: AbortSignal | undefined;
}

const REASON_LENGTH = 100;

/** The rows that the server doesn't have as they are here, each once. */
export function buildConflictArchiveRows(records: readonly Model[]): SyncConflictArchiveRow[] {
  const rows = new Map<string, SyncConflictArchiveRow>();
  for (const { id, raw, collection } of records) {
    const { name: table } = collection.table;
    const operation = raw._status;
    // The table is part of the key, so equal ids in two tables stay apart.
    const key = `${table}:${id}`;
    if (operation !== 'synced' && !rows.has(key)) rows.set(key, { table, id, operation, raw: { ...raw } });
  }
  return [...rows.values()];
}

/** Undefined when there was nothing to keep. Throws unless the server confirms that it has everything. */
export async function uploadConflictArchive({
  send,
  records,
  reason,
  signal,
  archiveId = generateId(),
}: ConflictArchive & {
  readonly send: ConflictArchiveSender;
  readonly archiveId?: string;
}): Promise<ConflictArchiveReceipt | undefined> {
  const rows = buildConflictArchiveRows(records);
  if (rows.length === 0) return undefined;
  // Serialised once, so that the parts and the digest describe the same text. As it holds the
  // time, a later upload of the same rows can have another digest.
  const text = JSON.stringify({
    version: SYNC_CONFLICT_ARCHIVE_VERSION,
    reason: reason.slice(0, REASON_LENGTH) || 'conflict_cleanup',
    createdAt: Date.now(),
    rows,
  });
  const parts = splitUtf8Chunks(text);
  // Checked before the first request, so an archive that is too large sends nothing.
  if (parts.length > SYNC_CONFLICT_ARCHIVE_MAX_PARTS) {
    throw new Error(
      `Conflict archive exceeds max parts (${parts.length}/${SYNC_CONFLICT_ARCHIVE_MAX_PARTS})`,
    );
  }
  const whole = { partCount: parts.length, byteLength: utf8ByteLength(text), digest: sha256Hex(text) };
  for (const [index, payload] of parts.entries()) {
    await send({ operation: 'part', archiveId, index, payload, digest: sha256Hex(payload) }, signal);
  }
  const { completedDigest } = await send({ operation: 'complete', archiveId, ...whole }, signal);
  if (completedDigest !== whole.digest) {
    throw new Error(`Conflict archive receipt digest mismatch for ${archiveId}`);
  }
  return { archiveId, ...whole, rowCount: rows.length };
}

/** Cuts a text between characters into parts that are each as long as the limit allows. */
export function splitUtf8Chunks(text: string, maxBytes = SYNC_CONFLICT_ARCHIVE_PART_BYTES): string[] {
  if (maxBytes <= 0) throw new Error('maxBytes must be positive');
  const parts: string[] = [];
  let start = 0;
  let bytes = 0;
  let position = 0;
  // Iterating a string yields whole code points, so a surrogate pair is never split. `bytes`
  // counts UTF-8 and `position` UTF-16 units: 😀 adds 4 to one and 2 to the other.
  for (const character of text) {
    const size = utf8ByteLength(character);
    // Requiring `bytes > 0` prevents empty parts. A single character larger than the limit
    // therefore gets a part of its own that exceeds it.
    if (bytes > 0 && bytes + size > maxBytes) {
      parts.push(text.slice(start, position));
      start = position;
      bytes = 0;
    }
    bytes += size;
    position += character.length;
  }
  if (start < text.length) parts.push(text.slice(start));
  return parts;
}
