import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { measure, report } from '@marwinto/tools/bench';
import { parseSyncPullResponse } from './messages.ts';
import { convertPayloadToSyncChanges } from './payload.ts';
import { parseSyncRecord } from './record-schemas.ts';
import { records, uuid } from './testing/records.ts';

const PAGE_SIZE = 5000;

const tables = Object.entries(records);
const page = JSON.stringify({
  changes: Object.fromEntries(
    tables.map(([table, record], index) => {
      const count = Math.floor((PAGE_SIZE + index) / tables.length);
      const created = Array.from({ length: count }, (_, n) => ({ ...record, id: uuid(n) }));
      return [table, { created, updated: [], deleted: [] }];
    }),
  ),
  timestamp: Date.now(),
  page: { nextCursor: 'x'.repeat(200) },
});

function readPage() {
  const { changes } = parseSyncPullResponse(JSON.parse(page));
  let count = 0;
  for (const [table, { created }] of Object.entries(changes)) {
    for (const record of created) parseSyncRecord(table, record);
    count += created.length;
  }
  if (count !== PAGE_SIZE) throw new Error(`The page has ${count} records`);
  return changes;
}

report(
  `read and check a page of ${PAGE_SIZE} records (${Math.round(page.length / 1024)} KiB)`,
  measure(readPage),
  { maxMs: 150 },
);

const changes = readPage();
report(
  'turn the page into rows of the local database',
  measure(() => convertPayloadToSyncChanges(changes)),
  { maxMs: 50 },
);

setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

/** The memory that the result of the work occupies, in KiB. */
function keptBy(work: () => unknown): number {
  collectGarbage();
  const before = process.memoryUsage().heapUsed;
  const results = [work()];
  collectGarbage();
  const kept = process.memoryUsage().heapUsed - before;
  return results.length && Math.round(kept / 1024);
}

const plain = keptBy(() => JSON.parse(page));
const checked = keptBy(readPage);
console.log(`      a checked page holds ${checked} KiB, the bare records ${plain} KiB`);
if (checked > plain * 1.2) process.exitCode = 1;
