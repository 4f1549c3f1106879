/*
 * Runs an HTTP server on the loopback address. It refuses requests that `readOwnAddress` finds
 * foreign and takes the rest through `serve`, `answer` and `send`. `serve` asks the fault plan, if
 * there is one, what should go wrong, and then replaces the answer, spoils its sending or leaves
 * the fault to the route. `answer` calls the route and turns what it throws into a JSON error. The
 * address that the client used is kept in async storage for the length of its request, where
 * `address` finds it.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { isDamage, sqliteErrorName } from '@marwinto/object-store';
import { type Answer, HttpRequest, json } from './exchange.ts';
import type { Fault, FaultPlan } from './faults.ts';
import { readOwnAddress } from './own-address.ts';
import { Refusal } from './refusal.ts';

export type Route = (request: HttpRequest, fault: Fault | undefined) => Promise<Answer>;

const LOOPBACK = '127.0.0.1';
const RUBBISH: Answer = { status: 200, headers: { 'content-type': 'text/html' }, body: '<html>登录无线网络' };
const REDIRECT: Answer = { status: 302, headers: { location: 'http://127.0.0.1:9/' } };
const FOREIGN = json(403, { code: 'FORBIDDEN', message: '本机业务服务不接受来自其他网页的请求' });

/** Serves this machine alone, and lets requests go wrong as a trial plans it. */
export class HttpServer {
  readonly server: Server;
  private readonly route: Route;
  private readonly plan: FaultPlan | undefined;
  private readonly reportError: (error: unknown) => void;
  private readonly askedAddress = new AsyncLocalStorage<string>();
  private count = 0;

  constructor(
    route: Route,
    options: {
      readonly faults?: FaultPlan | undefined;
      readonly reportError: (error: unknown) => void;
    },
  ) {
    this.route = route;
    this.plan = options.faults;
    this.reportError = options.reportError;
    this.server = createServer((message, response) => {
      const address = readOwnAddress(message.headers);
      const served = address
        ? this.askedAddress.run(address, () => this.serve(message, response))
        : send(response, FOREIGN);
      // Gets what `answer` can't turn into a response, such as an error in a streamed body once
      // the status is out. Breaking the connection is then the only sign left to give.
      served.catch((error: unknown) => {
        this.reportError(error);
        response.destroy();
      });
    });
  }

  /** The server's address; during a request, the one by which its client knows the server. */
  get address(): string {
    return (
      this.askedAddress.getStore() ?? `http://${LOOPBACK}:${(this.server.address() as AddressInfo).port}`
    );
  }

  async listen(port: number): Promise<void> {
    // Registered before the call to `listen`. `once` also rejects on an error event, so a port
    // that is taken reaches the caller as a rejection.
    const listening = once(this.server, 'listening');
    this.server.listen(port, LOOPBACK);
    await listening;
  }

  async close(): Promise<void> {
    // Stops new connections first, then ends the open ones; otherwise a request left open by the
    // `hang` fault could keep the close waiting.
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    await closed;
  }

  private async serve(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = new HttpRequest(message, this.address);
    const { pathname } = request.url;
    const fault = this.plan?.({ path: pathname, number: ++this.count, headers: message.headers });
    switch (fault?.kind) {
      case 'lose-request':
        response.destroy();
        return;
      case 'hang':
        return;
      case 'status':
        return await send(
          response,
          json(fault.status, { code: 'SERVICE_UNAVAILABLE', message: '服务暂不可用' }),
        );
      case 'redirect':
        return await send(response, REDIRECT);
      case 'rubbish':
        return await send(response, RUBBISH);
    }

    // Reads the whole request first, because it is carried out even when its client gives up.
    if (fault) await request.bytes();
    // The body is kept after the first read, so both runs get the same bytes. The first answer is
    // dropped.
    if (fault?.kind === 'twice') await this.answer(request, fault);
    // Faults that have no branch in this method, such as `slow` or `refuse-row`, reach the route
    // through this argument.
    const answer = await this.answer(request, fault);
    if (fault?.kind === 'late') await wait(fault.ms);
    if (fault?.kind === 'lose-answer') response.destroy();
    else await send(response, answer, fault?.kind === 'cut-off');
  }

  async answer(request: HttpRequest, fault: Fault | undefined): Promise<Answer> {
    try {
      return await this.route(request, fault);
    } catch (error) {
      if (error instanceof Refusal) {
        return json(error.status, { code: error.code, message: error.message });
      }
      this.reportError(error);
      return json(500, {
        success: false,
        code: 'INTERNAL_ERROR',
        category: 'SYSTEM',
        message: nameTrouble(error),
        requestId: request.header('x-request-id') ?? String(this.count),
      });
    }
  }
}

function nameTrouble(error: unknown): string {
  if (isDiskFull(error)) return '服务器的磁盘已满，无法保存';
  return isDamage(error) ? '服务器的数据文件损坏，请用备份换回' : '系统内部错误';
}

/**
 * A full disk shows up under two names: SQLite's own, and the ENOSPC of a plain file write.
 */
export function isDiskFull(error: unknown): boolean {
  return sqliteErrorName(error) === 'SQLITE_FULL' || Object(error).code === 'ENOSPC';
}

async function send(
  response: ServerResponse,
  { status, headers, body = '' }: Answer,
  isCutOff = false,
): Promise<void> {
  if (typeof body === 'string' || body instanceof Uint8Array) {
    const bytes = Buffer.from(body);
    response.writeHead(status, { ...headers, ...(status !== 304 && { 'content-length': bytes.length }) });
    // The header has announced the full length, so the client can tell that something is missing:
    // of 9 bytes it gets 4. The connection is broken only in the callback, once that half has been
    // handed on.
    if (isCutOff) response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
    else response.end(bytes);
    return;
  }
  response.writeHead(status, headers);
  for await (const part of body) {
    // Leaving the loop also ends the generator behind the body, so no more parts are made for a
    // client that has gone.
    if (response.destroyed) return;
    response.write(part, () => isCutOff && response.destroy());
  }
  response.end();
}
