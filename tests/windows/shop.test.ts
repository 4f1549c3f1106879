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

function killWorker(): void {
  const file = join(directory, 'worker.pid');
  process.kill(Number(readFileSync(file, 'utf8')), 'SIGKILL');
  rmSync(file);
}

it('signs in and sells, however often the worker is killed', async () => {
  const phone = server.signIns[0]?.phone ?? '';
  await ask('sendCode', phone);
  await ask('login', phone, codes[0]?.code);

  const begun = ask('catalog', '');
  await vi.waitFor(() => expect(existsSync(join(directory, 'worker.pid'))).toBe(true), 20_000);
  killWorker();
  await expect(begun).rejects.toThrow('目录进程已退出');

  const view = (await ask('catalog', '')) as CatalogView;
  const [product, customer] = [view.products[0], view.customers[0]];
  expect(product).toBeDefined();
  const sale = {
    requestId: randomUUID(),
    customerId: customer?.id,
    items: [{ productId: product?.id, quantity: 1, unitPrice: 10 }],
    cash: 10,
  };
  const sold = (await ask('submit', sale)) as CatalogView;
  killWorker();
  const again = (await ask('catalog', '')) as CatalogView;
  expect(again.attempt?.billNo).toBe(sold.receipt?.billNo);
});
