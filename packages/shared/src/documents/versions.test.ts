/*
 * Checks how the versions of a document follow one another, how its opening state is found again,
 * and how a reopening splits into a void and a copy. The builders get one fixed state, and whole
 * objects are compared, so a field that is lost or added fails the test. Event ids are random and
 * are matched by their shape. The reopening gets mock steps, which show when the copy runs and
 * what a failure of either step does.
 */
import { describe, expect, it, vi } from 'vitest';
import { isDocumentTerminalCancelled } from './cancellation.ts';
import { startDocumentReopen } from './reopening.ts';
import {
  buildCancelEventData,
  buildDetailEventBase,
  buildModifyEventData,
  calculateNextSequence,
  pickOpeningDetailRows,
  pickOpeningHeaderRow,
} from './versions.ts';

/**
 * Holds chain fields that the next version must replace, such as isLatest false and eventId e3,
 * next to business fields such as finalAmount and remark that must come through unchanged.
 */
const current = {
  sequence: 3,
  eventId: 'e3',
  prevEventId: 'e2',
  createdBy: 'maker',
  operatedBy: 'maker',
  eventType: 'created',
  isLatest: false,
  status: 'partial',
  finalAmount: 100,
  paidAmount: 30,
  remark: '急',
};
/**
 * Groups of 8, 4, 4, 4 and 12 lowercase hex digits; the version digit inside the UUID is not
 * checked.
 */
const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

it('numbers a version after the one it follows', () => {
  // A missing number counts as 0, so null, undefined and 0 all lead to 1. The index that map
  // passes as well is ignored, as the function takes one parameter.
  expect([3, 0, null, undefined].map(calculateNextSequence)).toEqual([4, 1, 1, 1]);
});

describe('buildModifyEventData', () => {
  it('takes over the changes but for the place in the chain', () => {
    // Sets every field of the chain to a wrong value. Three changes may come through: paidAmount,
    // status and operatedBy. The other six have to lose against the values that the builder works
    // out.
    const changes = {
      paidAmount: 100,
      status: 'completed',
      operatedBy: 'cashier',
      eventType: 'created',
      sequence: 9,
      isLatest: false,
      eventId: 'forged',
      prevEventId: 'forged',
      createdBy: 'cashier',
    };
    // createdBy is expected as maker, from the spread of current, although the changes say
    // cashier: whoever modifies a document does not become its creator.
    expect(buildModifyEventData(current, changes)).toEqual({
      ...current,
      paidAmount: 100,
      status: 'completed',
      operatedBy: 'cashier',
      eventType: 'modified',
      sequence: 4,
      isLatest: true,
      eventId: expect.stringMatching(UUID),
      prevEventId: 'e3',
    });
  });

  it('chains versions built one on the other', () => {
    // A built version must serve as the state for the next one: 3 leads to 4, and 4 to 5, without
    // a read in between.
    const first = buildModifyEventData(current, { paidAmount: 50 });
    const second = buildModifyEventData(first, { paidAmount: 70 });
    expect(second).toMatchObject({ sequence: 5, prevEventId: first.eventId });
    expect(second.eventId).not.toBe(first.eventId);
  });

  it('starts a chain from a state that has none', () => {
    // The state has no eventId, so there is nothing to point to. The stale prevEventId must be
    // overwritten with undefined and not carried along by the spread.
    const first = buildModifyEventData({ prevEventId: 'stale', createdBy: 'maker' }, {});
    expect(first).toMatchObject({ sequence: 1 });
    expect(first.prevEventId).toBeUndefined();
  });
});

it('cancels a document for good and leaves its figures alone', () => {
  const cancelledAt = new Date('2026-03-01T02:03:04Z');
  const version = buildCancelEventData(current, { operatedBy: 'boss', reason: '开错', cancelledAt });
  // finalAmount stays 100 and paidAmount stays 30: a cancellation marks the document and does not
  // set its amounts to zero.
  expect(version).toEqual({
    ...current,
    eventType: 'cancelled',
    status: 'cancelled',
    sequence: 4,
    isLatest: true,
    eventId: expect.stringMatching(UUID),
    prevEventId: 'e3',
    operatedBy: 'boss',
    cancelledBy: 'boss',
    cancelledReason: '开错',
    cancelledAt,
  });
  // Without a reason the text is empty rather than missing, and without a date the current time is
  // used. That date alone makes the document count as cancelled.
  const bare = buildCancelEventData(current, { operatedBy: 'boss' });
  expect(bare.cancelledReason).toBe('');
  expect(isDocumentTerminalCancelled({ cancelledAt: bare.cancelledAt })).toBe(true);
});

it('numbers the lines of a document', () => {
  // The index counts from zero, so 4 is the fifth line.
  expect(buildDetailEventBase(4, 'modified')).toEqual({
    sequence: 5,
    sortOrder: 5,
    eventType: 'modified',
    isLatest: true,
  });
});

describe('the document as it was opened', () => {
  const fallback = { id: 'now', eventType: 'modified' };

  // A live creation wins even behind a row with sequence 1; a deleted creation gives way to that
  // row. Sequence 2 is no opening state, so it leads to the fallback, as an empty history does.
  it.each([
    [
      [
        { id: 'm', eventType: 'modified', sequence: 1 },
        { id: 'c', eventType: 'created' },
      ],
      'c',
    ],
    [
      [
        { id: 'c', eventType: 'created', isDeleted: true },
        { id: 'm', eventType: 'modified', sequence: 1 },
      ],
      'm',
    ],
    [[{ id: 'm', eventType: 'modified', sequence: 2 }], 'now'],
    [[], 'now'],
  ])('picks from %j the header %s', (history, id) => {
    expect(pickOpeningHeaderRow(history, fallback)).toMatchObject({ id });
  });

  it('picks the lines that it was made with, in their order', () => {
    // Without a sortOrder the line counts as 0 and so comes before the line with 1.
    const created = (id: string, sortOrder?: number) => ({ id, eventType: 'created', sortOrder });
    const history = [
      created('c', 3),
      created('a', 1),
      { ...created('x', 1), isDeleted: true },
      { ...created('y', 1), eventType: 'modified' },
      created('b', 2),
      created('first'),
    ];
    // x is deleted and y is a modification, so both drop out although their sortOrder would put
    // them beside a.
    expect(pickOpeningDetailRows(history, []).map(({ id }) => id)).toEqual(['first', 'a', 'b', 'c']);
    expect(pickOpeningDetailRows([], [fallback])).toEqual([fallback]);
  });
});

describe('startDocumentReopen', () => {
  it('copies nothing when the void fails', async () => {
    const copy = vi.fn(async () => {});
    const failure = new Error('作废失败');
    // toBe asks for the same error object: the failure of the void reaches the caller unwrapped.
    await expect(startDocumentReopen(() => Promise.reject(failure), copy)).rejects.toBe(failure);
    expect(copy).not.toHaveBeenCalled();
  });

  it('copies only when it is told to, again after a failure', async () => {
    // The first call fails and each later one succeeds, which lets one reopening go through both
    // outcomes.
    const copy = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('offline')).mockResolvedValue();
    const reopening = await startDocumentReopen(async () => 'voided', copy);
    expect(reopening.voidResult).toBe('voided');
    expect(copy).not.toHaveBeenCalled();
    // A failed copy is reported as a result and not thrown, so the caller can try again without
    // voiding the document a second time.
    expect(await reopening.continueReopen()).toBe('copy_failed');
    expect(await reopening.continueReopen()).toBe('copied');
  });
});
