import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { type Answer, HttpRequest, json } from './exchange.ts';
import type { Fault, FaultPlan } from './faults.ts';
import { Refusal } from './refusal.ts';

export type Route = (request: HttpRequest, fault: Fault | undefined) => Promise<Answer>;

const LOOPBACK = '127.0.0.1';
const RUBBISH: Answer = { status: 200, headers: { 'content-type': 'text/html' }, body: '<html>登录无线网络' };
const REDIRECT: Answer = { status: 302, headers: { location: 'http://127.0.0.1:9/' } };

/** Serves this machine alone. What a trial lets go wrong goes wrong here. */
export class HttpServer {
  readonly server: Server;
  private readonly route: Route;
  private readonly plan: FaultPlan | undefined;
  private readonly reportError: (error: unknown) => void;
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
      this.serve(message, response).catch((error: unknown) => {
        this.reportError(error);
        response.destroy();
      });
    });
  }

  get address(): string {
    return `http://${LOOPBACK}:${(this.server.address() as AddressInfo).port}`;
  }

  async listen(port: number): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      this.server.once('error', reject);
      this.server.listen(port, LOOPBACK, resolve);
    });
  }

  async close(): Promise<void> {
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
        return send(response, json(fault.status, { code: 'SERVICE_UNAVAILABLE', message: '服务暂不可用' }));
      case 'redirect':
        return send(response, REDIRECT);
      case 'rubbish':
        return send(response, RUBBISH);
    }

    // A client that gives up takes nothing back: its request is carried out all the same.
    if (fault) await request.bytes();
    if (fault?.kind === 'twice') await this.answer(request, fault);
    const answer = await this.answer(request, fault);
    if (fault?.kind === 'late') await wait(fault.ms);
    if (fault?.kind === 'lose-answer') response.destroy();
    else if (fault?.kind === 'cut-off') cutOff(response, answer);
    else send(response, answer);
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
        message: '系统内部错误',
        requestId: request.header('x-request-id') ?? String(this.count),
      });
    }
  }
}

function send(response: ServerResponse, { status, headers, body }: Answer): void {
  const length = body === undefined ? 0 : Buffer.byteLength(body);
  response.writeHead(status, { ...headers, ...(status !== 304 && { 'content-length': length }) });
  response.end(body);
}

function cutOff(response: ServerResponse, { status, headers, body = '' }: Answer): void {
  const bytes = Buffer.from(body);
  response.writeHead(status, { ...headers, 'content-length': bytes.length });
  response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
}
