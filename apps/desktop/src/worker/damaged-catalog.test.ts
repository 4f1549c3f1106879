import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { changesOf, created, Desk, type OpenServer, openServer, Till } from '@marwinto/local-server/testing';
import { isDamage } from '@marwinto/object-store';
import type { ActionAnswer, ActionArguments, ActionName, SaleAttempt } from '@marwinto/shared/bridge';
import { safeAdd } from '@marwinto/shared/money';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { currentGeneration, startGeneration } from '../shell/catalog-host/generation.ts';
import { openDesktopCatalogSession } from './catalog-session.ts';
import { type CatalogSession, closeAllSqliteBridges } from './catalog-worker.ts';
import type { SyncTransport } from './messages.ts';

const PAGE = 4096;
const SALES = 40;

type Run = <Name extends ActionName>(
  name: Name,
  ...args: ActionArguments<Name>
) => Promise<ActionAnswer<Name>>;

const home = mkdtempSync(join(tmpdir(), 'damaged-'));
const [business, till] = [join(home, 'business'), join(home, 'till')];
/** The files of a till that has sold without its server, after a power cut and after an orderly end. */
const [cutOff, closed] = [join(home, 'cut-off'), join(home, 'closed')];
let owner: Till;
let sold: readonly string[];
let server: OpenServer | undefined;
let session: CatalogSession | undefined;

beforeAll(async () => {
  server = await openServer({ directory: business });
  owner = await server.signIn();
  const desk = new Desk(owner);
  const customer = desk.customer('王芳', '13900000001');
  const { goods, changes } = desk.product('A1');
  await owner.push({ ...created({ customers: [customer] }), ...changes });
  // Enough sales for each table to have pages of its own.
  await owner.push(changesOf(...Array.from({ length: 300 }, () => desk.sell(customer, goods))));

  const run = await openTill({ pull: (request) => owner.sync.pull(request) });
  await run('readTill');
  const billNos: string[] = [];
  for (let quantity = 1; quantity <= SALES; quantity++) {
    const items = [{ productId: goods.productId, quantity, unitPrice: 10 }];
    const input = { requestId: randomUUID(), customerId: String(customer.id), items, cash: 10 };
    const { billNo }: SaleAttempt = await run('submit', input);
    await run('next', input.requestId);
    billNos.push(billNo);
  }
  sold = billNos;
  await cp(till, cutOff, { recursive: true });
  await closeTill();
  await cp(till, closed, { recursive: true });
  await server.close();
  server = undefined;
  await cp(business, join(home, 'business-then'), { recursive: true });
});
afterEach(async () => {
  await closeTill();
  await server?.close();
  server = undefined;
});
afterAll(() => {
  process.chdir(tmpdir());
  rmSync(home, { recursive: true });
});

/** Opens the till's catalog as its worker does. */
async function openTill(sync: Partial<SyncTransport> = owner.sync): Promise<Run> {
  await closeTill();
  const folder = currentGeneration(till);
  mkdirSync(folder, { recursive: true });
  process.chdir(folder);
  const { tenantId, userId, shopId } = owner;
  const opened = await openDesktopCatalogSession(sync as SyncTransport, tenantId);
  session = opened;
  const scope = { online: true, tenantId, userId, shopId, permissions: ['*'] };
  return async (name, ...args) => (await opened.run(scope, { name, args })).answer as never;
}

async function closeTill(): Promise<void> {
  await session?.close();
  session = undefined;
  closeAllSqliteBridges();
  // Windows can't remove a folder that a process works in.
  process.chdir(home);
}

/** Takes till and server back to where they stood, and does something to the till's file. */
async function damage(state: string, work: (file: string) => void): Promise<void> {
  rmSync(till, { recursive: true });
  await cp(state, till, { recursive: true });
  rmSync(business, { recursive: true });
  await cp(join(home, 'business-then'), business, { recursive: true });
  work(join(till, 'initial', 'catalog.db'));
  server = await openServer({ directory: business, port: 0 });
  const { token, tenantId, userId, shopId } = owner;
  owner = Object.assign(new Till(server.address), { token, tenantId, userId, shopId });
}

function zero(file: string, page = 0): void {
  const bytes = readFileSync(file);
  bytes.fill(0, (page - 1) * PAGE, page * PAGE);
  writeFileSync(file, bytes);
}

/** Puts the last page of a table in the place of the one before it. */
function writeTwice(file: string, table: string): void {
  const [target = 0, source = 0] = pagesOf(file, table).slice(-2);
  const bytes = readFileSync(file);
  bytes.copy(bytes, (target - 1) * PAGE, (source - 1) * PAGE, source * PAGE);
  writeFileSync(file, bytes);
}

/** Makes the table's own definition unreadable. */
function breakSqlOf(file: string, table: string): void {
  const bytes = readFileSync(file);
  bytes.write('"', bytes.indexOf('_status', bytes.indexOf(`CREATE TABLE "${table}"`)));
  writeFileSync(file, bytes);
}

/** The pages of a table or index. */
function pagesOf(file: string, name: string): readonly number[] {
  using database = new DatabaseSync(file);
  const pages = database.prepare('select pageno from dbstat where name = ? order by pageno').all(name);
  return pages.map(({ pageno }) => Number(pageno));
}

/** Works at the till until something can't be read, and goes on in the next catalog. */
async function renew(): Promise<Run> {
  const work = async () => {
    const run = await openTill();
    await run('readTill');
    await run('listDocumentTimeline', { keyword: 'SO', hideVoided: true, offset: 0, limit: 50 });
    await run('upload');
  };
  expect(await work().then(() => 'nothing is damaged', isDamage)).toBe(true);
  await closeTill();
  startGeneration(till, { isDamaged: true });
  return await openTill();
}

/** The numbers of the server's sales, after a check that none has lost a line. */
async function readSales(): Promise<readonly string[]> {
  const { rows } = await owner.pull();
  const lines = Map.groupBy(rows.sales_order_details ?? [], ({ billNo }) => billNo);
  return (rows.sales_orders ?? []).map(({ billNo, totalAmount }) => {
    expect(safeAdd(...(lines.get(billNo) ?? []).map(({ amount }) => Number(amount)))).toBe(totalAmount);
    return String(billNo);
  });
}

/** How many of the sales are saved. One of which nothing is left can't even be named. */
type Saved = 'all' | 'all or named' | 'some';

it.each<[string, Saved, string, (file: string) => void]>([
  ['the header is overwritten', 'all', closed, (file) => writeFileSync(file, 'x'.repeat(99), { flag: 'r+' })],
  ['an index is damaged', 'all', closed, (file) => zero(file, pagesOf(file, 'idx_sales_orders_list')[0])],
  [
    'lines are lost',
    'all or named',
    closed,
    (file) => zero(file, pagesOf(file, 'sales_order_details').at(-2)),
  ],
  ['a page is there twice', 'all or named', closed, (file) => writeTwice(file, 'sales_orders')],
  ['the list of its tables is damaged', 'all', closed, (file) => breakSqlOf(file, 'sales_order_details')],
  ['a part of its log is damaged', 'all or named', cutOff, (file) => zero(`${file}-wal`, 9)],
  ['the file is cut short', 'some', closed, (file) => truncateSync(file, statSync(file).size - 8 * PAGE)],
  ['the file is empty beside its log', 'all', cutOff, (file) => truncateSync(file)],
])('a till sends what can still be read when %s', async (_, saved, state, work) => {
  await damage(state, work);
  const { syncNotices, pendingSales } = await (await renew())('readTill');
  const atServer = new Set(await readSales());
  const sent = sold.filter((billNo) => atServer.has(billNo));
  const named = sold.filter((billNo) => syncNotices.some(({ label }) => label.endsWith(billNo)));
  expect(pendingSales).toBe(0);
  expect(syncNotices.map(({ reason }) => reason).join()).toContain(`${sent.length} 张单据已找回`);
  if (saved === 'all') expect(sent).toEqual(sold);
  if (saved === 'all or named') expect([...sent, ...named].toSorted()).toEqual(sold.toSorted());

  // The next start goes on with what was saved.
  expect(await (await openTill({}))('readTill')).toMatchObject({ syncNotices });
});

it('a till whose next file is damaged too, before the server had anything, sends it all the same', async () => {
  const destroy = () => writeFileSync(join(currentGeneration(till), 'catalog.db'), 'x'.repeat(99));
  await damage(closed, (file) => writeFileSync(file, 'x'.repeat(99), { flag: 'r+' }));
  await renew();
  await closeTill();
  destroy();
  await (await renew())('readTill');
  expect(await readSales()).toEqual(expect.arrayContaining([...sold]));

  // The server has the sales now. They aren't saved from the older file again, so later changes stay.
  await closeTill();
  destroy();
  const { syncNotices } = await (await renew())('readTill');
  expect(syncNotices.map(({ reason }) => reason).join()).toContain('没有找到可以上传的单据');
});

it('a till goes on without its log', async () => {
  await damage(cutOff, (file) => rmSync(`${file}-wal`));
  expect(await (await openTill())('upload')).toBeUndefined();
});
