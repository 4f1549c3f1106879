import { type ChildProcess, fork } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

const PROGRAM = join(import.meta.dirname, '..', '..', '..', 'local-server', 'src', 'main.ts');
const RESTART_DELAY_MS = 1000;

/** Starts this machine's own business server, which ends with the application, and answers its address. */
export function startLocalServer(dataDirectory: string, isEmpty: boolean): Promise<string> {
  const directory = join(dataDirectory, 'local-server');
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  return new Promise((resolve, reject) => {
    const start = (...options: readonly string[]): void => {
      // The codes to sign in with appear where the application was started.
      const server = fork(PROGRAM, ['--directory', directory, ...options]);
      letEndAlone(server);
      let isReady = false;
      server.once('message', (ready) => {
        isReady = true;
        resolve((ready as { readonly address: string }).address);
      });
      server.once('error', reject);
      server.once('exit', () => {
        // It comes back under the address that it had.
        if (isReady) setTimeout(() => start(), RESTART_DELAY_MS).unref();
        else reject(new Error('本机业务服务未能启动，原因见启动岚铺的终端'));
      });
    };
    start(...(isEmpty ? ['--empty'] : []));
  });
}

/** It ends with this process, so this process mustn't wait for its end. */
function letEndAlone(server: ChildProcess): void {
  server.unref();
  server.channel?.unref();
}
