import { type ChildProcess, fork } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import { writeWhole } from '@marwinto/desktop-host/replace-file';
import type { ServerFailure, ServerReady } from '@marwinto/local-server';
import { isForTechnicians } from '@marwinto/shared/errors';

const PROGRAM = join(import.meta.dirname, '..', '..', '..', 'local-server', 'src', 'main.ts');
const RESTART_DELAY_MS = 1000;
const NEXT_TRY_MS = 5000;

export interface LocalServerStart {
  /** The application's data directory. */
  readonly directory: string;
  readonly isEmpty: boolean;
  /** Called each time that the server can't start, and with an empty text once it has. */
  readonly onTrouble: (sentence: string) => void;
}

/**
 * Starts this machine's own business server, which ends with the application, and resolves with its address. While it
 * can't start, that is its last address, because it comes back there.
 */
export function startLocalServer({ directory, isEmpty, onTrouble }: LocalServerStart): Promise<string> {
  const home = join(directory, 'local-server');
  const addressFile = join(home, 'address');
  mkdirSync(home, { recursive: true, mode: 0o700 });
  return new Promise((resolve) => {
    const start = (...options: readonly string[]): void => {
      // The codes to sign in with appear where the application was started.
      const server = fork(PROGRAM, ['--directory', home, ...options]);
      letEndAlone(server);
      let isReady = false;
      let trouble: ServerFailure | undefined;
      server.on('message', (message: ServerReady | ServerFailure) => {
        if ('failure' in message) {
          trouble = message;
          return;
        }
        isReady = true;
        keepAddress(addressFile, message.address);
        onTrouble('');
        resolve(message.address);
      });
      whenEnded(server, (exitCode) => {
        if (isReady) {
          startAfter(RESTART_DELAY_MS);
          return;
        }
        const { failure = '', isFinal = false } = trouble ?? {};
        recordSessionDiagnostic('local_server.start_failed', { exitCode });
        const reason = isForTechnicians(failure) ? '' : `：${failure}`;
        onTrouble(isFinal ? failure : `本机业务服务没有启动，正在重试${reason}`);
        if (existsSync(addressFile)) resolve(readFileSync(addressFile, 'utf8'));
        if (!isFinal) startAfter(NEXT_TRY_MS, ...options);
      });
    };
    const startAfter = (delayMs: number, ...options: readonly string[]): void => {
      setTimeout(() => start(...options), delayMs).unref();
    };
    start(...(isEmpty ? ['--empty'] : []));
  });
}

function keepAddress(file: string, address: string): void {
  try {
    writeWhole(file, address);
  } catch (error) {
    // A failure, as on a full disk, only matters at a later start on which the server fails.
    recordSessionDiagnostic('local_server.address_not_stored', { error });
  }
}

/** The server ends with this process, so its channel must not keep this process alive. */
function letEndAlone(server: ChildProcess): void {
  server.unref();
  server.channel?.unref();
}

/** A program that the system can't even start has no exit. */
function whenEnded(server: ChildProcess, listener: (exitCode: number | null) => void): void {
  server.once('exit', listener);
  server.on('error', () => {
    if (server.pid === undefined) listener(null);
  });
}
