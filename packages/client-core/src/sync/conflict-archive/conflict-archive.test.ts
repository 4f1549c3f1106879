/*
 * Covers cutting an archive into parts, uploading it to a test server, and the gate that uploads
 * only while a sender is bound. The upload test shares one unsynced customer across its steps, and
 * the order matters: the gate is tried first without a sender, then with one.
 */
import { created } from '@marwinto/local-server/testing';
import { describe, expect, it } from 'vitest';
import { emptyDbMutationPlan } from '../mutation-plan/index.ts';
import { Branch, openBusiness } from '../testing/branch.ts';
import {
  archiveRecordsBeforeDestructiveCleanup,
  bindConflictArchiveSender,
  collectArchiveRecordsFromMutationPlan,
} from './gate.ts';
import { splitUtf8Chunks, uploadConflictArchive } from './upload.ts';

describe('an archive', () => {
  it('is cut between characters, into parts that are as long as they may be', () => {
    expect(splitUtf8Chunks('')).toEqual([]);
    expect(splitUtf8Chunks('abcd', 4)).toEqual(['abcd']);
    expect(splitUtf8Chunks('abcde', 4)).toEqual(['abcd', 'e']);
    // With 5 bytes allowed, ab takes 2 and 😀 4, which is too much together. 😀 and 货 would take 7,
    // while 货 and c fit with 4.
    expect(splitUtf8Chunks('ab😀货c', 5)).toEqual(['ab', '😀', '货c']);
    expect(() => splitUtf8Chunks('a', 0)).toThrow('maxBytes must be positive');
  });

  it('holds what the server lacks, and counts only once the server has all of it', async () => {
    const server = await openBusiness();
    const branch = await Branch.open(server, 'a');
    const { database, desk, till } = branch;
    await branch.sync();
    const customers = database.collectionNamed('customers');
    const known = customers.query().models();
    await branch.write(created({ customers: [desk.customer('王芳'.repeat(100), '1')] }));
    const records = customers.query().models();
    const send = till.sync.conflictArchive.bind(till.sync);
    const reason = 'r'.repeat(150);
    // Each record is passed twice, yet one row is counted: repeats collapse by table and id, and
    // synced customers are skipped.
    const receipt = await uploadConflictArchive({ send, records: [...records, ...records], reason });
    expect(receipt).toMatchObject({ partCount: 1, rowCount: 1 });
    // The parts do arrive, but without the server's digest the upload must still fail.
    const upload = uploadConflictArchive({
      send: async (request) => ({ ...(await send(request)), completedDigest: null }),
      records,
      reason,
    });
    await expect(upload).rejects.toThrow('Conflict archive receipt digest mismatch');

    expect(await archiveRecordsBeforeDestructiveCleanup({ records, reason })).toBeUndefined();
    bindConflictArchiveSender(send);
    expect(await archiveRecordsBeforeDestructiveCleanup({ records: known, reason })).toBeUndefined();
    // An empty reason is replaced by a fixed word, so it doesn't stop the upload.
    expect(await archiveRecordsBeforeDestructiveCleanup({ records, reason: '' })).toBeDefined();
    bindConflictArchiveSender(undefined);

    // The records appear in two lists but are collected once. The raw to restore is not collected.
    const plan = {
      ...emptyDbMutationPlan(),
      destroyRecords: records,
      syncStatusRestores: records.map((record) => ({ record })),
      restoreRaws: [{ collection: customers, raw: { id: 'new' } }],
    };
    expect(collectArchiveRecordsFromMutationPlan(plan)).toEqual(records);
  });
});
