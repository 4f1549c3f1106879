import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { dataDirectory } from '@marwinto/desktop-host';
import { buildPage, buildPrograms } from '../../build.ts';
import { assertWritable } from './data-folder.ts';
import type { StartedSession } from './session.ts';
import { openWindow } from './window/index.ts';

const application = join(import.meta.dirname, '..', '..');
const programs = join(application, 'dist', 'programs');
const { version } = JSON.parse(readFileSync(join(application, 'package.json'), 'utf8')) as {
  readonly version: string;
};
const options = parseArgs({
  options: {
    server: { type: 'string' },
    directory: { type: 'string' },
    empty: { type: 'boolean' },
    'probe-version': { type: 'string' },
  },
  strict: false,
}).values;
const server = options.server ? String(options.server) : process.env.LANPU_SERVER || undefined;
if (server && !/^https?:$/.test(URL.parse(server)?.protocol ?? '')) {
  throw new Error('--server takes an address such as http://127.0.0.1:24680.');
}
// npm starts scripts in the project's folder, wherever it was called.
const directory = options.directory
  ? resolve(process.env.INIT_CWD ?? '', String(options.directory))
  : dataDirectory('lanpu');
assertWritable(directory);

const closed = openWindow({
  dataDirectory: directory,
  pageFile: join(application, 'dist', 'page', 'index.html'),
  probeFile: join(application, 'src', 'probe', 'main.ts'),
  connectSession: async (window) => (await session)?.connect(window),
});
// Started beside the browser, to save time. The migration probe has no session.
const session = options['probe-version'] === undefined ? startSession() : undefined;
const [exitCode, started] = await Promise.all([closed, session]);
process.exitCode = exitCode;
await started?.close();

/** Imported here, because much of the application comes with this module. */
async function startSession(): Promise<StartedSession> {
  await Promise.all([buildPage('page'), buildPrograms()]);
  const program: typeof import('./session.ts') = await import(
    pathToFileURL(join(programs, 'session.js')).href
  );
  return program.startSession({
    directory,
    appVersion: version,
    workerProgram: join(programs, 'worker.js'),
    server,
    isEmpty: Boolean(options.empty),
  });
}
