import type { SyncPushRequest, SyncPushResponse } from '@marwinto/shared/sync';
import {
  getHeaderTableForDetail,
  isDocumentEventSourcedHeaderTable,
  isDocumentEventSourcedTable,
} from '@marwinto/shared/tables';
import type { Backend, Writer } from '../backend.ts';
import { type PushContext, type PushedRow, type PushScope, readBatch, textField } from './batch.ts';
import { checkLines, followChains, settleLatestVersions } from './documents.ts';
import { checkEffects } from './effects.ts';
import { checkGuards } from './guards.ts';
import { checkInvariants } from './invariants.ts';
import { checkLedgers } from './ledgers.ts';
import { checkRecords } from './records.ts';
import { settleKnownRows } from './repeats.ts';
import { skipReplayedLedgerRows } from './replays.ts';
import { checkStoredValue } from './stored-value.ts';
import { checkUniqueValues } from './unique-values.ts';
import { Verdict } from './verdict.ts';

/** Undoes what has been stored of a push that is refused. */
class RefusedPush extends Error {
  readonly verdict: Verdict;

  constructor(verdict: Verdict) {
    super('The push is refused');
    this.verdict = verdict;
  }
}

/** Stores all of a push or nothing: the client sends everything again as long as one row is refused. */
export function push(
  backend: Backend,
  scope: PushScope,
  { changes }: Pick<SyncPushRequest, 'changes'>,
  writer: Writer,
): SyncPushResponse {
  const context: PushContext = { ...scope, backend };
  try {
    const replays = backend.write(writer, () => {
      const batch = readBatch(context, changes);
      const verdict = new Verdict(context, batch);
      settleKnownRows(batch, verdict);
      checkRecords(batch, verdict);
      checkGuards(context, batch, verdict);
      followChains(context, batch, verdict);
      skipReplayedLedgerRows(context, batch, verdict);

      // Stored before it is judged, so that the checks see the data as it would be. A refusal undoes it.
      store(context, batch, verdict);
      checkLines(context, batch, verdict);
      checkUniqueValues(context, batch, verdict);
      checkLedgers(context, batch, verdict);
      checkInvariants(context, batch, verdict);
      checkEffects(context, batch, verdict);
      checkStoredValue(context, batch, verdict);
      if (!verdict.isAccepted) throw new RefusedPush(verdict);
      return verdict.replays;
    });
    return { success: true, idempotentReplays: replays };
  } catch (error) {
    if (!(error instanceof RefusedPush)) throw error;
    return { success: false, conflicts: error.verdict.conflicts() };
  }
}

function store({ backend, tenantId }: PushContext, batch: readonly PushedRow[], verdict: Verdict): void {
  const { rows } = backend;
  const bills = new Map<string, readonly [headerTable: string, billNo: string]>();
  for (const row of batch) {
    if (!verdict.isOpen(row)) continue;
    const { table, record, operation } = row;
    if (operation === 'delete') rows.change(table, record, { isDeleted: true });
    else rows.put(table, { ...record, tenantId });
    if (!isDocumentEventSourcedTable(table)) continue;
    const header = isDocumentEventSourcedHeaderTable(table) ? table : getHeaderTableForDetail(table);
    const billNo = textField(row, 'billNo');
    if (header) bills.set(`${header} ${billNo}`, [header, billNo]);
  }
  for (const bill of bills.values()) settleLatestVersions(rows, tenantId, ...bill);
}
