import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { run } from './command.ts';

interface PrintServer {
  /** The variables that show the server to Wine, and the queue to the tests. */
  readonly environment: Readonly<Record<string, string>>;
  stop(): Promise<void>;
}

const QUEUE = '前台小票';
const START_LIMIT_MS = 10_000;

const FOLDERS = ['ServerRoot', 'RequestRoot', 'CacheDir', 'StateDir', 'TempDir'];
const LOGS = ['AccessLog', 'ErrorLog', 'PageLog'];
/** The print server asks for no login, because nobody else reaches its socket. */
const SETTINGS = `Browsing No
DefaultAuthType None
<Policy default>
<Limit All>
</Limit>
</Policy>
`;

/** Starts a print server of our own, with one queue that passes on what it gets to a socket. */
export async function startPrintServer(folder: string): Promise<PrintServer> {
  const socket = join(folder, 'socket');
  for (const name of FOLDERS) mkdirSync(join(folder, name), { recursive: true });
  writeFileSync(join(folder, 'cupsd.conf'), `Listen ${socket}\n${SETTINGS}`);
  writeFileSync(
    join(folder, 'cups-files.conf'),
    [...FOLDERS, ...LOGS].map((name) => `${name} ${join(folder, name)}\n`).join(''),
  );
  const files = ['-c', join(folder, 'cupsd.conf'), '-s', join(folder, 'cups-files.conf')];
  const server = spawn('/usr/sbin/cupsd', ['-f', ...files], { stdio: 'inherit' });
  const queue = ['-p', QUEUE, '-E', '-v', 'socket://127.0.0.1:9100', '-m', 'raw'];
  const env = { ...process.env, LC_ALL: 'C.UTF-8' };
  await untilServed(() => run('/usr/sbin/lpadmin', ['-h', socket, ...queue], { env }));
  await run('/usr/sbin/lpadmin', ['-h', socket, '-d', QUEUE], { env });
  return {
    environment: { CUPS_SERVER: socket, TICKET_QUEUE: QUEUE },
    async stop() {
      server.kill();
      if (server.exitCode === null) await once(server, 'exit');
    },
  };
}

async function untilServed(attempt: () => Promise<void>): Promise<void> {
  const limit = Date.now() + START_LIMIT_MS;
  for (;;) {
    try {
      await attempt();
      return;
    } catch (error) {
      if (Date.now() > limit) throw error;
      await setTimeout(200);
    }
  }
}
