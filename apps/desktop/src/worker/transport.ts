import { buildHttpError } from '@marwinto/shared/server-api';
import type { GoOnRequest, ServerWork, SyncTransport, TransportReply } from './messages.ts';

interface Waiting {
  resolve(page: never): void;
  reject(error: Error): void;
}

type Request = ServerWork | Pick<GoOnRequest, 'kind'>;

/** Requests to the server that the shell performs for this process, with the promises that wait for them. */
export class ServerRequests {
  private readonly post: (request: Request & { readonly rpcId: number }) => void;
  private readonly pending = new Map<number, Waiting>();
  private nextId = 1;

  constructor(post: (request: Request & { readonly rpcId: number }) => void) {
    this.post = post;
  }

  /** The answer needs no check, because the shell has checked it against the server's contract. */
  send<Answer>(request: Request): Promise<Answer> {
    const rpcId = this.nextId++;
    return new Promise((resolve, reject) => {
      this.pending.set(rpcId, { resolve, reject });
      this.post({ ...request, rpcId });
    });
  }

  /** Settles a request. A reply to one that was given up is dropped. */
  settle(reply: TransportReply): void {
    const waiting = this.pending.get(reply.rpcId);
    this.pending.delete(reply.rpcId);
    if (!('error' in reply)) {
      waiting?.resolve(reply.page as never);
      return;
    }
    const { status, code, message, category } = reply.error;
    const error = buildHttpError(status, { code }, message);
    waiting?.reject(category === undefined ? error : Object.assign(error, { category }));
  }

  rejectPendingRpcs(message: string): void {
    for (const { reject } of this.pending.values()) reject(new Error(message));
    this.pending.clear();
  }
}

/** Signals aren't passed on, because only the shell can cancel a request that has been sent. */
export function createWorkerTransport(requests: ServerRequests): SyncTransport {
  return {
    pull: (payload) => requests.send({ kind: 'pull', payload }),
    push: (payload) => requests.send({ kind: 'push', payload }),
    v2Command: (name, input, { shopId, idempotencyKey } = {}) =>
      requests.send({ kind: 'v2Command', payload: { name, input, idempotencyKey }, shopId }),
    conflictArchive: (payload) => requests.send({ kind: 'conflictArchive', payload }),
  };
}
