import { expect, it } from 'vitest';
import { sha256Hex } from '../text/digest.ts';
import {
  syncConflictArchivePayloadSchema,
  syncConflictArchiveRequestSchema,
  syncConflictArchiveStatusSchema,
} from './conflict-archive.ts';
import { uuid } from './testing/records.ts';

const digest = sha256Hex('x');
const part = { operation: 'part', archiveId: uuid(1), index: 511, payload: 'x'.repeat(131_072), digest };
const complete = {
  operation: 'complete',
  archiveId: uuid(1),
  partCount: 512,
  byteLength: 67_108_864,
  digest,
};
const archive = {
  version: 1,
  reason: 'r'.repeat(100),
  rows: [{ table: 'customers', id: 'c1', operation: 'updated', raw: { name: '王五', _status: 'updated' } }],
};

it.each([
  [syncConflictArchiveRequestSchema, part, { index: 512 }],
  [syncConflictArchiveRequestSchema, part, { payload: `${part.payload}x` }],
  [syncConflictArchiveRequestSchema, part, { payload: '' }],
  [syncConflictArchiveRequestSchema, part, { digest: digest.toUpperCase() }],
  [syncConflictArchiveRequestSchema, complete, { partCount: 0 }],
  [syncConflictArchiveRequestSchema, complete, { partCount: 513 }],
  [syncConflictArchiveRequestSchema, complete, { byteLength: 67_108_865 }],
  [syncConflictArchivePayloadSchema, archive, { rows: [] }],
  [syncConflictArchivePayloadSchema, archive, { reason: 'r'.repeat(101) }],
  [syncConflictArchivePayloadSchema, archive, { version: 2 }],
  [
    syncConflictArchiveStatusSchema,
    { archiveId: uuid(1), parts: [{ index: 0, digest }], completedDigest: null },
    { completedDigest: 'x' },
  ],
])('keeps to the limits', (schema, message, change) => {
  expect(schema.parse(message)).toEqual(message);
  expect(schema.safeParse({ ...message, ...change }).success).toBe(false);
});
