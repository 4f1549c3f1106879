import type { ActionName } from '@marwinto/shared/bridge';
import { describe, expect, it, vi } from 'vitest';
import {
  CANCELLED,
  type FakeWorker,
  next,
  provideFakeWorkers,
  read,
  readCatalog,
  settled,
  workers,
} from './testing/fake-workers.ts';

provideFakeWorkers();

describe('long reads', () => {
  const isReader = ({ args }: FakeWorker) => args[0] === 'long-reads';

  /** The last worker of the kind, once it has got the action. */
  async function workerAt(name: ActionName, kind: 'reader' | 'till') {
    return await vi.waitFor(() => {
      const worker = workers.findLast((each) => isReader(each) === (kind === 'reader'));
      const message = worker?.received.findLast(({ action }) => Object(action).name === name);
      if (!worker || !message) throw new Error(`The ${kind} has not got ${name}`);
      const end = (answer: object) => worker.post({ kind: 'complete', runId: message.runId, ...answer });
      return { worker, end };
    });
  }

  it('run in a second worker beside the first, and see what was written before them', async () => {
    const written = read('saveProduct');
    const reports = read('readBusinessReports');
    const write = await workerAt('saveProduct', 'till');
    await settled();
    expect(workers).toHaveLength(1);
    write.end({ answer: 'saved' });
    expect(await written).toBe('saved');

    const report = await workerAt('readBusinessReports', 'reader');
    expect(report.worker.folder).toBe(write.worker.folder);
    const sold = read('submit');
    (await workerAt('submit', 'till')).end({ answer: 'sold' });
    expect(await sold).toBe('sold');
    report.end({ answer: 'reports' });
    expect(await reports).toBe('reports');
  });

  it('are left to the first when the second can not read yet, in the order of asking', async () => {
    const answers = [read('listDocumentTimeline'), read('listOperationLogs')];
    const { end, worker } = await workerAt('listDocumentTimeline', 'reader');
    end({ kind: 'failed', message: 'too early', code: 'LEFT_TO_THE_TILL' });
    const left = await workerAt('listDocumentTimeline', 'till');
    await settled();
    expect(worker.received).toHaveLength(1);
    left.end({ answer: 'rows' });
    (await workerAt('listOperationLogs', 'reader')).end({ answer: 'logs' });
    expect(await Promise.all(answers)).toEqual(['rows', 'logs']);
  });

  it('are read again when their worker dies, and a report that kills it leaves the till alone', async () => {
    const report = read('readBusinessReports');
    (await next('run')).worker.exit();
    (await next('run', 2)).worker.exit();
    await expect(report).rejects.toThrow('目录进程已退出');
    expect(workers.map(isReader)).toEqual([true, true]);
  });

  it('end at once when nobody waits for them, and their worker when nobody has asked for a while', async () => {
    const left = new AbortController();
    const abandoned = read('readBusinessReports', left.signal);
    const first = await next('run');
    left.abort();
    expect(first.worker.kill).toHaveBeenCalledOnce();
    first.worker.exit();
    await expect(abandoned).rejects.toThrow(CANCELLED);

    const answered = read('readBusinessReports');
    const second = await next('run', 2);
    vi.useFakeTimers();
    second.complete({ answer: 'reports' });
    expect(await answered).toBe('reports');
    await vi.advanceTimersByTimeAsync(2 * 60_000);
    expect(second.worker.kill).toHaveBeenCalledOnce();
    vi.useRealTimers();

    const late = read('readBusinessReports');
    const third = await next('run', 3);
    await readCatalog.close();
    third.worker.exit();
    await expect(late).rejects.toThrow(CANCELLED);
    expect(workers).toHaveLength(3);
  });
});
