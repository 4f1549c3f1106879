import { createHash } from 'node:crypto';
import type { SyncConflictArchiveRequest, SyncConflictArchiveStatus } from '@marwinto/shared/sync';
import type { Backend } from '../backend.ts';
import { Refusal } from '../http/refusal.ts';

/** The owner of an archive. Others may use the same id for their own. */
export interface ArchiveOwner {
  readonly tenantId: string;
  readonly userId: string;
  readonly shopId: string;
}

/** Keeps copies of rows that a device is about to give up. They are never applied to anything. */
export function keepArchive(
  backend: Backend,
  { tenantId, userId, shopId }: ArchiveOwner,
  request: SyncConflictArchiveRequest,
): SyncConflictArchiveStatus {
  const owner = [tenantId, userId, shopId].join('/');
  if (request.operation === 'part') storePart(backend, owner, request);
  if (request.operation === 'complete') complete(backend, owner, request);
  return readStatus(backend, owner, request.archiveId);
}

function storePart(
  { database }: Backend,
  owner: string,
  part: Extract<SyncConflictArchiveRequest, { operation: 'part' }>,
): void {
  const { archiveId, index, payload, digest } = part;
  if (digestOf(payload) !== digest) throw damaged();
  const known = database.get(
    'select digest from archive_parts where owner = ? and archive_id = ? and position = ?',
    owner,
    archiveId,
    index,
  );
  if (known && known.digest !== digest) throw new Refusal(409, 'CONFLICT', '存档分片与已上传的内容不一致');
  database.run(
    `insert or ignore into archive_parts (owner, archive_id, position, payload, digest) values (?, ?, ?, ?, ?)`,
    owner,
    archiveId,
    index,
    payload,
    digest,
  );
}

function complete(
  { database }: Backend,
  owner: string,
  end: Extract<SyncConflictArchiveRequest, { operation: 'complete' }>,
): void {
  const { archiveId, partCount, byteLength, digest } = end;
  const parts = database.all(
    'select payload from archive_parts where owner = ? and archive_id = ? order by position',
    owner,
    archiveId,
  );
  const payload = parts.map((part) => String(part.payload)).join('');
  const isWhole = parts.length === partCount && Buffer.byteLength(payload) === byteLength;
  if (!isWhole || digestOf(payload) !== digest) throw damaged();
  database.run(
    'insert or ignore into archives (owner, archive_id, digest, payload) values (?, ?, ?, ?)',
    owner,
    archiveId,
    digest,
    payload,
  );
}

function readStatus({ database }: Backend, owner: string, archiveId: string): SyncConflictArchiveStatus {
  const parts = database.all(
    'select position, digest from archive_parts where owner = ? and archive_id = ? order by position',
    owner,
    archiveId,
  );
  const archive = database.get(
    'select digest from archives where owner = ? and archive_id = ?',
    owner,
    archiveId,
  );
  return {
    archiveId,
    parts: parts.map(({ position, digest }) => ({ index: Number(position), digest: String(digest) })),
    completedDigest: archive ? String(archive.digest) : null,
  };
}

function damaged(): Refusal {
  return new Refusal(422, 'VALIDATION_FAILED', '存档内容不完整或已损坏，请重新上传');
}

function digestOf(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
