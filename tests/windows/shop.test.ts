import { randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { normalizeSaleActionInput } from '@marwinto/client-core/sales';
import type { DesktopHost, Handler } from '@marwinto/desktop-host';
import { type LoginCode, startLocalServer } from '@marwinto/local-server';
import type { CatalogView } from '@marwinto/shared/bridge';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { connectSession } from '../../apps/desktop/src/shell/bridge/index.ts';
import { createPrinters } from '../../apps/desktop/src/shell/printers/index.ts';

const application = join(import.meta.dirname, '..', '..', 'apps', 'desktop');
const directory = mkdtempSync(join(tmpdir(), '小店 数据 '));
const workerProgram = join(directory, 'worker.ts');
const closed = Promise.withResolvers<void>();

let server: Awaited<ReturnType<typeof startLocalServer>>;
const codes: LoginCode[] = [];
let ask: (...request: readonly unknown[]) => Promise<unknown>;

beforeAll(async () => {
  server = await startLocalServer({
    directory: join(directory, 'server'),
    onLoginCode: (code) => codes.push(code),
  });
  const worker = pathToFileURL(join(application, 'src', 'worker', 'main.ts')).href;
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
    normalizeSaleActionInput,
  });
  ask = async (...request) => await handler(...request);
});

afterAll(async () => {
  closed.resolve();
  await server.close();
  await vi.waitFor(() => rmSync(directory, { recursive: true, force: true }), 10_000);
});

/** Ends the worker while it reads, as the system does when the memory is short. Another one answers. */
async function killWorkerAtWork(): Promise<void> {
  const begun = expect(ask('catalog', '')).resolves.toHaveProperty('products');
  const file = join(directory, 'worker.pid');
  await vi.waitFor(() => expect(existsSync(file)).toBe(true), 30_000);
  process.kill(Number(readFileSync(file, 'utf8')), 'SIGKILL');
  rmSync(file);
  await begun;
}

it('signs in and sells, though the worker is killed twice', async () => {
  const phone = server.signIns[0]?.phone ?? '';
  await ask('sendCode', phone);
  await ask('login', phone, codes[0]?.code);
  await killWorkerAtWork();

  const view = (await ask('catalog', '')) as CatalogView;
  const product = view.products.find(({ specMode }) => specMode === 'single');
  const sold = (await ask('submit', {
    requestId: randomUUID(),
    customerId: view.customers[0]?.id,
    items: [{ productId: product?.id, quantity: 1, unitPrice: 10 }],
    cash: 10,
  })) as CatalogView;
  expect(sold.receipt?.billNo).toBeTruthy();
  await killWorkerAtWork();
  expect(await ask('catalog', '')).toMatchObject({ attempt: { billNo: sold.receipt?.billNo } });
});
