/*
 * Takes a shop from login to a sale against a local server while its worker process is killed on
 * the way. No window opens: the session gets an object with the few members given here, hands its
 * handler to `handle`, and `ask` calls that handler as the page would. The server and the built
 * programs must be ready before the session is connected.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildPrograms } from '@marwinto/desktop/build';
import { connectSession, createPrinters } from '@marwinto/desktop/testing';
import type { DesktopHost, Handler } from '@marwinto/desktop-host';
import { type LoginCode, startLocalServer } from '@marwinto/local-server';
import type { AccountBridge } from '@marwinto/shared/bridge';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';

const application = join(import.meta.dirname, '..', '..', 'apps', 'desktop');
const directory = mkdtempSync(join(tmpdir(), '小店 数据 '));
/**
 * A small program around the real worker that makes its process id known.
 */
const workerProgram = join(directory, 'worker.ts');
const closed = Promise.withResolvers<void>();

let server: Awaited<ReturnType<typeof startLocalServer>>;
/**
 * The server hands its login codes over here, and the test signs in with the first.
 */
const codes: LoginCode[] = [];
let ask: <Name extends keyof AccountBridge>(
  name: Name,
  ...args: Parameters<AccountBridge[Name]>
) => ReturnType<AccountBridge[Name]>;

beforeAll(async () => {
  server = await startLocalServer({
    directory: join(directory, 'server'),
    empty: true,
    onLoginCode: (code) => codes.push(code),
  });
  // The worker starts four times, which from a thousand files would take most of the test.
  await buildPrograms();
  // Has to be a URL: `import()` would take the drive letter of a Windows path for a scheme.
  const worker = pathToFileURL(join(application, 'dist', 'programs', 'worker.js')).href;
  // The id is written before the worker loads, so the test can find the process early.
  // `JSON.stringify` escapes the backslashes in the paths.
  writeFileSync(
    workerProgram,
    `import { writeFileSync } from 'node:fs';
    writeFileSync(${JSON.stringify(join(directory, 'worker.pid'))}, String(process.pid));
    await import(${JSON.stringify(worker)});`,
  );
  let handler: Handler = () => undefined;
  const window: Partial<DesktopHost> = {
    closed: closed.promise,
    send: () => undefined,
    handle: (_channel, given) => {
      handler = given;
    },
  };
  connectSession(window as DesktopHost, {
    directory,
    serverAddress: server.address,
    appVersion: '1.0.0',
    workerProgram,
    createPrinters,
  });
  // Reads `handler` at each call, and turns what it throws into a rejection.
  ask = (async (...request: readonly unknown[]) => await handler(...request)) as typeof ask;
});

afterAll(async () => {
  // Tells the session that its window is gone before the server goes away.
  closed.resolve();
  await server.close();
  // Files can't be deleted while a process that is ending still holds them, so this is repeated
  // for up to ten seconds.
  await vi.waitFor(() => rmSync(directory, { recursive: true, force: true }), 10_000);
});

/** Ends the worker while it reads, as the system does when the memory is short. Another one answers. */
async function killWorkerAtWork(): Promise<void> {
  // Not awaited yet: the request has to be open when its worker dies.
  const begun = expect(ask('readTill')).resolves.toHaveProperty('today');
  const file = join(directory, 'worker.pid');
  await vi.waitFor(() => expect(existsSync(file)).toBe(true), 30_000);
  process.kill(Number(readFileSync(file, 'utf8')), 'SIGKILL');
  // Without this the next call could take the id of the dead worker for that of its successor.
  rmSync(file);
  await begun;
}

it('signs in and sells, though the worker is killed twice', async () => {
  const phone = server.signIns[0]?.phone ?? '';
  await ask('sendCode', phone);
  await ask('login', phone, codes[0]?.code ?? '');
  await killWorkerAtWork();

  await ask('saveProduct', { code: 'W66', specMode: 'single', retailPrice: 10, singleInitStock: 5 });
  const { products, customers } = await ask('readCounter');
  // One piece at 10, paid with 10 in cash, so nothing stays owed.
  const { billNo } = await ask('submit', {
    requestId: randomUUID(),
    customerId: customers[0]?.id ?? '',
    items: [{ productId: products[0]?.id ?? '', quantity: 1, unitPrice: 10 }],
    cash: 10,
  });
  expect(billNo).toBeTruthy();
  await killWorkerAtWork();
  // The worker that took the sale is gone, so the attempt can't have lived in its memory alone.
  expect(await ask('readTill')).toMatchObject({ attempt: { billNo } });

  // Another worker reads the documents, beside the one that has written them.
  const { rows } = await ask('listDocumentTimeline', { keyword: '', hideVoided: true, offset: 0 });
  expect(rows).toContainEqual(expect.objectContaining({ billNo }));
});
