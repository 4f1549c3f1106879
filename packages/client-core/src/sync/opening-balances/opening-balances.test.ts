import { created } from '@marwinto/local-server/testing';
import { OPENING_BALANCE_STALE_MESSAGE } from '@marwinto/shared/finance';
import { keysToCamelPlain } from '@marwinto/shared/sync';
import { describe, expect, it, vi } from 'vitest';
import { readUnseenSyncNotices } from '../notices/index.ts';
import { Branch, openBusiness } from '../testing/branch.ts';
import { resolveRejectedOpeningBalanceAdjustment } from './rejection.ts';

async function openBranches() {
  const server = await openBusiness();
  const [one, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
  await one.sync();
  const customer = one.desk.customer('王芳', '13900000001');
  await one.write(created({ customers: [customer] }));
  await one.sync();
  await other.sync();
  return { one, other, customer };
}

function flowsOf({ database }: Branch) {
  return database.storage.all<{ id: string; _status: string }>('select id, _status from partner_ar_flows');
}

describe('an opening balance that two tills adjust', () => {
  it('keeps the adjustment that the server has accepted', async () => {
    const { one, other, customer } = await openBranches();
    const accepted = one.desk.adjustOpeningBalance(customer, [], 0, 100);
    const late = other.desk.adjustOpeningBalance(customer, [], 0, 300);
    const later = other.desk.adjustOpeningBalance(customer, ['another'], 5, 300);
    await one.write(accepted.changes);
    await other.write(late.changes, later.changes);
    await one.sync();
    const push = vi.spyOn(other.till.sync, 'push');
    await other.sync();
    // The adjustment on another basis was pushed, because only the server can judge it.
    expect(push.mock.calls.map(([{ changes }]) => changes.partner_ar_flows?.created)).toEqual([
      [expect.objectContaining({ id: later.flowId })],
    ]);
    expect(flowsOf(other)).toEqual([{ id: accepted.flowId, _status: 'synced' }]);
    const notices = readUnseenSyncNotices(other.database, other.till);
    expect(notices.map(({ id }) => id)).toEqual([late.flowId, later.flowId]);
    expect(new Set(notices.map(({ label, reason }) => `${label}：${reason}`))).toEqual(
      new Set([`王芳：${OPENING_BALANCE_STALE_MESSAGE}`]),
    );
  });

  it('gives up a refused adjustment, or becomes what the server says', async () => {
    const { one, customer } = await openBranches();
    const refused = one.desk.adjustOpeningBalance(customer, [], 0, 100);
    const replaced = one.desk.adjustOpeningBalance(customer, [], 0, 200);
    await one.write(refused.changes, replaced.changes);
    const conflict = (recordId: string) => ({ table: 'partner_ar_flows', recordId });
    await resolveRejectedOpeningBalanceAdjustment(one.database, conflict(refused.flowId));
    expect(flowsOf(one)).toEqual([{ id: replaced.flowId, _status: 'created' }]);

    const { partner_ar_flows, operation_logs } = replaced.changes;
    const [flow, audit] = [partner_ar_flows?.created[0], operation_logs?.created[0]];
    const accepted = {
      ...conflict(replaced.flowId),
      serverRecord: { ...flow, remark: '服务端' },
      context: {
        openingBalanceAcceptedAudit: keysToCamelPlain({
          ...audit,
          changes: JSON.parse(String(audit?.changes)),
        }),
      },
    };
    const unpaired = { ...accepted, recordId: refused.flowId };
    await expect(resolveRejectedOpeningBalanceAdjustment(one.database, unpaired)).rejects.toThrow(
      '未完整配对',
    );
    await resolveRejectedOpeningBalanceAdjustment(one.database, accepted);
    expect(one.database.storage.all('select remark, _status from partner_ar_flows')).toEqual([
      { remark: '服务端', _status: 'synced' },
    ]);
    expect(one.database.storage.all('select changes, _status from operation_logs')).toEqual([
      { changes: audit?.changes, _status: 'synced' },
    ]);
    await expect(
      resolveRejectedOpeningBalanceAdjustment(one.database, conflict(replaced.flowId)),
    ).rejects.toThrow('不能撤销已接受的期初调整');
  });
});
