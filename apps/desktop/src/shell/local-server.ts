import { fork } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

const PROGRAM = join(import.meta.dirname, '..', '..', '..', 'local-server', 'src', 'main.ts');

/** Starts this machine's own business server, which ends with the application, and answers its address. */
export function startLocalServer(dataDirectory: string, isEmpty: boolean): Promise<string> {
  const directory = join(dataDirectory, 'local-server');
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  // The codes to sign in with appear where the application was started.
  const server = fork(PROGRAM, ['--directory', directory, ...(isEmpty ? ['--empty'] : [])]);
  // It ends with this process, so this process mustn't wait for its end.
  server.unref();
  server.channel?.unref();
  return new Promise((resolve, reject) => {
    server.once('message', (ready) => resolve((ready as { readonly address: string }).address));
    server.once('error', reject);
    server.once('exit', () => reject(new Error('The local business server could not be started.')));
  });
}
