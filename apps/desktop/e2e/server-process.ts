import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { ServerReady } from '@marwinto/local-server';

const PROGRAM = join(import.meta.dirname, '..', '..', 'local-server', 'src', 'main.ts');

/** The business server as a process of its own, which can be killed and comes back under the same address. */
export class ServerProcess {
  address = '';
  private readonly directory: string;
  private child: ChildProcess | undefined;
  private terminal = '';

  private constructor(directory: string) {
    this.directory = directory;
  }

  /** Starts a server with an empty business in a directory of its own. */
  static async start(directory: string): Promise<ServerProcess> {
    const server = new ServerProcess(directory);
    await server.comeBack();
    return server;
  }

  get lastCode(): string {
    return /.*验证码 (\d{4})/s.exec(this.terminal)?.[1] ?? '';
  }

  async comeBack(): Promise<void> {
    const port = this.address ? ['--port', new URL(this.address).port] : [];
    const child = fork(PROGRAM, ['--directory', this.directory, '--empty', ...port], {
      silent: true,
      // The time zone of the shop.
      env: { ...process.env, TZ: 'Asia/Shanghai' },
    });
    this.child = child;
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.terminal += text;
      });
    }
    const [ready] = await Promise.race([
      once(child, 'message') as Promise<[ServerReady]>,
      once(child, 'exit').then(() => Promise.reject(new Error(`The server has ended:\n${this.terminal}`))),
    ]);
    this.address = ready.address;
  }

  async kill(): Promise<void> {
    const { child } = this;
    this.child = undefined;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const ended = once(child, 'exit');
    child.kill('SIGKILL');
    await ended;
  }
}
