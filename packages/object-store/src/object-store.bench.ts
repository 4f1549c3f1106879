import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type Measured, measureEach, report, summarise } from '@marwinto/tools/bench';
import { boolean, creationTime, Database, date, model, number, Storage, text } from './index.ts';

/** The store beside bare `node:sqlite`, on the same table, with the same durability, in the same run. */
const ROWS = 300_000;

class Item extends model('items', {
  group_id: text.indexed,
  code: text,
  name: text.trimmed,
  remark: text.optional,
  kind: text,
  quantity: number,
  price: number.optional,
  position: number,
  is_latest: boolean,
  is_deleted: boolean,
  created_at: creationTime,
  sold_at: date.optional,
}) {}

const folder = mkdtempSync(join(tmpdir(), 'object-store-bench-'));
const schema = { version: 1, tables: [Item.table] };

function openStore(name: string): Database {
  return new Database(new Storage({ file: join(folder, name), schema }), [Item]);
}

/** A plain connection to a file that the store has set up. */
function openBare(name: string): DatabaseSync {
  new Storage({ file: join(folder, name), schema }).close();
  const connection = new DatabaseSync(join(folder, name));
  connection.exec('pragma synchronous = full; pragma cache_size = -65536');
  return connection;
}

function prepareItems(database: Database, count: number): Item[] {
  const items = database.collection(Item);
  return Array.from({ length: count }, (_, index) =>
    items.prepareCreate((item) => {
      item.groupId = `group-${index % 1000}`;
      item.code = `CODE-${index}`;
      item.name = `Item number ${index}`;
      item.kind = 'piece';
      item.quantity = index % 100;
      item.price = (index % 10_000) / 100;
      item.position = index;
      item.isLatest = true;
    }),
  );
}

const INSERT = `insert into items (id, _status, _changed, group_id, code, name, remark, kind, quantity, price, position,
  is_latest, is_deleted, created_at, sold_at) values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

function insertBare(connection: DatabaseSync, count: number): void {
  const insert = connection.prepare(INSERT);
  connection.exec('begin immediate');
  for (let index = 0; index < count; index++) {
    insert.run(
      randomUUID(),
      'created',
      '',
      `group-${index % 1000}`,
      `CODE-${index}`,
      `Item number ${index}`,
      null,
      'piece',
      index % 100,
      (index % 10_000) / 100,
      index,
      1,
      0,
      Date.now(),
      null,
    );
  }
  connection.exec('commit');
}

/** Measures both in turns, so that a busy moment of the machine falls on both. */
async function compare(
  name: string,
  maxRatio: number,
  store: (round: number) => unknown,
  bare: (round: number) => unknown,
  { rounds = 7, warmUp = 1 } = {},
): Promise<void> {
  const times: { store: Measured[]; bare: Measured[] } = { store: [], bare: [] };
  for (let round = -warmUp; round < rounds; round++) {
    globalThis.gc?.();
    const bareTime = await measureEach(() => bare(round), { rounds: 1, warmUp: 0 });
    globalThis.gc?.();
    const storeTime = await measureEach(() => store(round), { rounds: 1, warmUp: 0 });
    if (round < 0) continue;
    times.bare.push(bareTime);
    times.store.push(storeTime);
  }
  report(name, middle(times.store), { beside: { name: 'bare', measured: middle(times.bare) }, maxRatio });
}

function middle(measured: readonly Measured[]): Measured {
  return summarise(measured.map(({ median }) => median));
}

await compare(
  `create ${ROWS} rows in one batch`,
  1.66,
  async (round) => {
    const database = openStore(`store-${round}.db`);
    await database.write(() => database.batch(prepareItems(database, ROWS)));
    database.storage.close();
  },
  (round) => {
    const connection = openBare(`bare-${round}.db`);
    insertBare(connection, ROWS);
    connection.close();
  },
  { rounds: 5 },
);

const database = openStore('store-0.db');
const bare = openBare('bare-0.db');
const items = database.collection(Item);
const select = bare.prepare('select * from items where position >= ?');

await compare(
  `read ${ROWS} rows by raw SQL`,
  1.11,
  () => database.storage.all('select * from items where position >= ?', [0]),
  () => select.all(0),
);
await compare(
  `read ${ROWS} typed rows`,
  1.11,
  () => items.query().rows(),
  () => select.all(0),
);
await compare(
  `read ${ROWS} models`,
  2,
  () => items.query().models(),
  () => select.all(0),
);

const one = bare.prepare('select * from items where id = ?');
const ids = items
  .query()
  .rows()
  .slice(0, 20_000)
  .map(({ id }) => id);
const bareIds = select
  .all(0)
  .slice(0, 20_000)
  .map(({ id }) => String(id));
await compare(
  'find 20000 models by id',
  2,
  () => ids.map((id) => items.find(id)),
  () => bareIds.map((id) => one.get(id)),
);

await compare(
  '100 small committed writes',
  2,
  async () => {
    for (let write = 0; write < 100; write++) {
      await database.write(() => database.batch(prepareItems(database, 3)));
    }
  },
  () => {
    for (let write = 0; write < 100; write++) insertBare(bare, 3);
  },
  { rounds: 15, warmUp: 3 },
);

const heapBefore = heapInUse();
let heapMost = 0;
let read = 0;
for (const _ of items.query().iterate()) {
  if (++read % 50_000 === 0) heapMost = Math.max(heapMost, heapInUse());
}
const grownMb = (heapMost - heapBefore) / 2 ** 20;
console.log(
  `${grownMb < 5 ? ' ok ' : 'SLOW'}  heap grown while iterating ${read} rows: ${grownMb.toFixed(1)} MB, limit 5 MB`,
);
if (grownMb >= 5) process.exitCode = 1;

bare.close();
database.storage.close();
rmSync(folder, { recursive: true });

function heapInUse(): number {
  globalThis.gc?.();
  return process.memoryUsage().heapUsed;
}
