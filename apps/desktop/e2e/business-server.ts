import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { V2Client } from '@marwinto/client-core/server';
import {
  type Fault,
  type LocalServer,
  type LoginCode,
  type RecordedAnswers,
  startLocalServer,
} from '@marwinto/local-server';
import { Till } from '@marwinto/local-server/testing';

const LOOPBACK = '127.0.0.1';
const LOGIN = /^authorization: bearer (\S+)/gim;

interface Trouble {
  fault?: Fault | undefined;
  path?: string | undefined;
}

/** A business server in the test's hands, at the end of a line that keeps what the application sends. */
export class BusinessServer {
  private readonly server: LocalServer;
  private readonly line: Line;
  private readonly codes: readonly LoginCode[];
  private readonly trouble: Trouble;
  private closing: Promise<void> | undefined;

  private constructor(server: LocalServer, line: Line, codes: readonly LoginCode[], trouble: Trouble) {
    this.server = server;
    this.line = line;
    this.codes = codes;
    this.trouble = trouble;
  }

  /** Starts a server with the demo business, or an empty one. It answers recognitions with what was recorded. */
  static async start(
    directory: string,
    { empty = false, recorded }: { readonly empty?: boolean; readonly recorded?: RecordedAnswers } = {},
  ): Promise<BusinessServer> {
    const codes: LoginCode[] = [];
    const trouble: Trouble = {};
    const server = await startLocalServer({
      directory,
      empty,
      recorded,
      onLoginCode: (code) => codes.push(code),
      faults: ({ path }) => (path.includes(trouble.path ?? '') ? trouble.fault : undefined),
    });
    const line = new Line(Number(new URL(server.address).port));
    await line.open();
    return new BusinessServer(server, line, codes, trouble);
  }

  get address(): string {
    return `http://${LOOPBACK}:${this.line.port}`;
  }

  get lastCode(): string {
    return this.codes.at(-1)?.code ?? '';
  }

  /** Signs a user in at another till. */
  signInElsewhere(phone: string): Promise<Till> {
    return Till.signIn({ server: this.server, codes: this.codes, phone, deviceId: 'another-till' });
  }

  /** All that the application has sent, as text. */
  get received(): string {
    return this.line.sent;
  }

  /** The login tokens that the application has sent, the latest at the end. */
  get tokens(): readonly string[] {
    return [...new Set(Array.from(this.received.matchAll(LOGIN), ([, token]) => token ?? ''))];
  }

  /** Lets all requests from now on, or those of a path, fail in this way or with this status. Undefined ends that. */
  failWith(kind: 'hang' | 'rubbish' | 'redirect' | number | undefined, path?: string): void {
    this.trouble.fault = typeof kind === 'number' ? { kind: 'status', status: kind } : kind && { kind };
    this.trouble.path = path;
  }

  /** Delays every answer from now on. */
  delayAnswers(ms: number): void {
    this.trouble.fault = { kind: 'late', ms };
    this.trouble.path = undefined;
  }

  /** Takes the server from the network, as if its machine had been switched off. */
  leave(): Promise<void> {
    return this.line.close();
  }

  async comeBack(): Promise<void> {
    this.failWith(undefined);
    await this.line.open();
  }

  /** Ends the application's login, as its owner may do from another device. */
  async revokeLogin(): Promise<void> {
    const client = new V2Client({
      transport: {
        request: async ({ url, method, headers, data }) => {
          const response = await fetch(this.server.address + url, {
            method,
            headers: { ...headers, authorization: `Bearer ${this.tokens.at(-1)}`, 'x-app-version': '1.0.0' },
            body: JSON.stringify(data),
          });
          return { status: response.status, body: await response.json() };
        },
      },
    });
    await client.command('auth.logout', {});
  }

  close(): Promise<void> {
    this.closing ??= this.line.close().then(() => this.server.close());
    return this.closing;
  }
}

/** Passes on what arrives at its own port, which stays the same when the line is cut and mended. */
class Line {
  port = 0;
  sent = '';
  private readonly target: number;
  private readonly sockets = new Set<Socket>();
  private listener: Server | undefined;

  constructor(target: number) {
    this.target = target;
  }

  async open(): Promise<void> {
    if (this.listener) return;
    const listener = createServer((near) => {
      const far = connect(this.target, LOOPBACK);
      near.on('data', (bytes) => {
        this.sent += bytes.toString('latin1');
      });
      near.pipe(far).pipe(near);
      this.keep(near, far);
      this.keep(far, near);
    });
    this.listener = listener;
    await new Promise<void>((resolve, reject) => {
      listener.once('error', reject).listen(this.port, LOOPBACK, resolve);
    });
    this.port = (listener.address() as AddressInfo).port;
  }

  async close(): Promise<void> {
    const { listener } = this;
    this.listener = undefined;
    const closed = new Promise((resolve) => (listener ? listener.close(resolve) : resolve(undefined)));
    for (const socket of this.sockets) socket.destroy();
    await closed;
  }

  /** When one end goes, so does the other. */
  private keep(socket: Socket, other: Socket): void {
    this.sockets.add(socket);
    socket
      .on('error', () => undefined)
      .on('close', () => {
        this.sockets.delete(socket);
        other.destroy();
      });
  }
}
