/*
 * Takes WebSocket connections on an HTTP server and sends a hint to the sockets of a tenant
 * whenever the backend reports a change. A socket counts as a listener only after it has sent a
 * token that the sessions accept, and it has a limited time for that. The set of listeners is what
 * everything here shares: admission fills it, announcements read it, and a closed socket or an
 * ended session empties it. The constructor subscribes to backend and sessions, but no socket can
 * arrive before `listenOn` has been called.
 */
import type { IncomingMessage, Server } from 'node:http';
import {
  API_ENDPOINTS,
  buildJpushSyncHintPayload,
  SYNC_HINT_WS_CLOSE_CODES,
  SYNC_HINT_WS_ERROR_CODES,
  SYNC_HINT_WS_MAX_CONNECTIONS_PER_TENANT,
  type SyncHintClientMessage,
  type SyncHintServerMessage,
  syncHintWsClientMessageSchema,
} from '@marwinto/shared/sync';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import type { SignedInUser } from '../accounts/access.ts';
import type { Sessions } from '../accounts/sessions.ts';
import type { Backend, Writer } from '../backend.ts';
import { readOwnAddress } from '../http/own-address.ts';
import { Refusal } from '../http/refusal.ts';

const AUTH_LIMIT_MS = 10_000;
const POLICY_VIOLATION = 1008;
/** Far more than any message of a till. */
const MOST_BYTES = 64 * 1024;

/**
 * The token is kept so that the listener can be checked again whenever a session ends.
 */
interface Listener {
  readonly socket: WebSocket;
  readonly token: string;
  readonly user: SignedInUser;
}

/** Tells every till of a business when there is something to pull. */
export class HintSocket {
  private readonly backend: Backend;
  private readonly sessions: Sessions;
  /**
   * With `noServer`, the library doesn't listen by itself, so path and sender are checked before
   * the handshake is answered.
   */
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: MOST_BYTES });
  private readonly listeners = new Set<Listener>();

  constructor(backend: Backend, sessions: Sessions) {
    this.backend = backend;
    this.sessions = sessions;
    backend.onChange((tenantId, writer) => this.announce(tenantId, writer));
    sessions.onEnd(() => this.dismissSignedOut());
  }

  listenOn(http: Server): void {
    http.on('upgrade', (request: IncomingMessage, stream, head) => {
      // The sender may write anything as the URL, so parsing it must not throw.
      const pathname = URL.parse(request.url ?? '/', 'http://localhost')?.pathname;
      if (pathname !== API_ENDPOINTS.SYNC.EVENTS || !readOwnAddress(request.headers)) {
        // Once an upgrade handler is set, Node leaves the stream to it. A refused request would
        // stay open if it weren't destroyed here.
        stream.destroy();
        return;
      }
      this.sockets.handleUpgrade(request, stream, head, (socket) => this.greet(socket));
    });
  }

  close(): void {
    this.listeners.clear();
    // This also reaches sockets that haven't signed in yet and so aren't among the listeners. It
    // doesn't wait for a closing handshake.
    for (const socket of this.sockets.clients) socket.terminate();
  }

  private greet(socket: WebSocket): void {
    const tooLate = setTimeout(() => {
      send(socket, errorMessage('AUTH_TIMEOUT', '认证超时'));
      socket.close(SYNC_HINT_WS_CLOSE_CODES.AUTH_TIMEOUT);
    }, AUTH_LIMIT_MS);
    // Stays undefined until a token is accepted. After that, further tokens are ignored.
    let listener: Listener | undefined;
    // A broken frame also closes the connection, and the close event does the rest.
    socket.on('error', () => undefined);
    socket.on('message', (data) => {
      const message = readMessage(data);
      if (!message) {
        send(socket, errorMessage('INVALID_MESSAGE', '无法识别的消息'));
        socket.close(SYNC_HINT_WS_CLOSE_CODES.INVALID_MESSAGE);
      } else if (message.type === 'ping') {
        // A ping is answered before sign-in too, but it doesn't stop the timer.
        send(socket, { type: 'pong', ts: message.ts });
      } else if (!listener) {
        clearTimeout(tooLate);
        listener = this.admit(socket, message.token);
      }
    });
    socket.on('close', () => {
      // A socket that closes before it has sent a token would otherwise leave its timer running.
      clearTimeout(tooLate);
      if (listener) this.listeners.delete(listener);
    });
  }

  /**
   * Where it returns undefined, it has already begun to close the socket, so the caller has
   * nothing left to do.
   */
  private admit(socket: WebSocket, token: string): Listener | undefined {
    const user = this.identify(token);
    if (!user) {
      refuse(socket);
      return undefined;
    }
    const colleagues = [...this.listeners].filter((other) => other.user.tenantId === user.tenantId);
    // Counted before the new one is added, so exactly the permitted number gets in and the next is
    // closed.
    if (colleagues.length >= SYNC_HINT_WS_MAX_CONNECTIONS_PER_TENANT) {
      socket.close(SYNC_HINT_WS_CLOSE_CODES.CONNECTION_LIMIT_EXCEEDED);
      return undefined;
    }
    const listener = { socket, token, user };
    this.listeners.add(listener);
    send(socket, { type: 'auth_ok', tenantId: user.tenantId, userId: user.userId });
    return listener;
  }

  private identify(token: string): SignedInUser | undefined {
    try {
      return this.sessions.identify(token);
    } catch (error) {
      if (error instanceof Refusal) return undefined;
      // Other errors go on, so that a failed lookup isn't taken for an ended session.
      throw error;
    }
  }

  private announce(tenantId: string, writer: Writer | undefined): void {
    const hint = buildJpushSyncHintPayload({
      tenantId,
      excludeUserId: '',
      excludeDeviceId: writer?.deviceId,
      hintAt: this.backend.now(),
    });
    for (const { socket, user } of this.listeners) {
      // The writer's own till gets the hint as well, with the writer's device id in it.
      if (user.tenantId === tenantId) send(socket, hint);
    }
  }

  private dismissSignedOut(): void {
    for (const listener of this.listeners) {
      if (this.identify(listener.token)) continue;
      // Removed at once, so that no hint goes out while the socket is still closing. The close
      // event deletes it again, which does nothing.
      this.listeners.delete(listener);
      refuse(listener.socket);
    }
  }
}

function refuse(socket: WebSocket): void {
  // The reason has to go out first, since nothing can be sent after the close.
  send(socket, errorMessage('UNAUTHORIZED', '登录已失效，请重新登录'));
  socket.close(POLICY_VIOLATION);
}

function errorMessage(code: keyof typeof SYNC_HINT_WS_ERROR_CODES, message: string): SyncHintServerMessage {
  return { type: 'auth_error', code: SYNC_HINT_WS_ERROR_CODES[code], message };
}

function send(socket: WebSocket, message: SyncHintServerMessage): void {
  socket.send(JSON.stringify(message));
}

function readMessage(data: RawData): SyncHintClientMessage | undefined {
  try {
    // Broken JSON throws, while a wrong shape leaves `data` undefined. Both end as undefined for
    // the caller.
    return syncHintWsClientMessageSchema.safeParse(JSON.parse(String(data))).data;
  } catch {
    return undefined;
  }
}
