import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { normalizeSaleActionInput } from '@marwinto/client-core/sales';
import { dataDirectory } from '@marwinto/desktop-host';
import { connectSession } from './bridge/index.ts';
import { startLocalServer } from './local-server.ts';
import { createPrinters } from './printers/index.ts';
import { openWindow } from './window/index.ts';

const application = join(import.meta.dirname, '..', '..');
const directory = dataDirectory('lanpu');
const { version } = JSON.parse(readFileSync(join(application, 'package.json'), 'utf8')) as {
  readonly version: string;
};
const { server = process.env.LANPU_SERVER, empty = false } = parseArgs({
  options: { server: { type: 'string' }, empty: { type: 'boolean' } },
  strict: false,
}).values;

process.exitCode = await openWindow({
  dataDirectory: directory,
  pageFile: join(application, 'dist', 'page', 'index.html'),
  probeFile: join(application, 'src', 'probe', 'main.ts'),
  imageSource: server ? undefined : 'http://127.0.0.1:*',
  connectSession(window) {
    connectSession(window, {
      directory,
      serverAddress: server ? String(server) : startLocalServer(directory, Boolean(empty)),
      appVersion: version,
      workerProgram: join(application, 'dist', 'worker', 'worker.js'),
      createPrinters,
      normalizeSaleActionInput,
    });
  },
});
