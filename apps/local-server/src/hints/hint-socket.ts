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
import type { SignedInUser } from '../accounts/access.ts';
import type { Sessions } from '../accounts/sessions.ts';
import type { Backend, Writer } from '../backend.ts';
import { Refusal } from '../http/refusal.ts';
import { SocketConnection } from './socket-connection.ts';

const AUTH_LIMIT_MS = 10_000;
const POLICY_VIOLATION = 1008;

interface Listener {
  readonly socket: SocketConnection;
  readonly token: string;
  readonly user: SignedInUser;
}

/** Tells every till of a business when there is something to pull. */
export class HintSocket {
  private readonly backend: Backend;
  private readonly sessions: Sessions;
  private readonly sockets = new Set<SocketConnection>();
  private readonly listeners = new Set<Listener>();

  constructor(backend: Backend, sessions: Sessions) {
    this.backend = backend;
    this.sessions = sessions;
    backend.onChange((tenantId, writer) => this.announce(tenantId, writer));
    sessions.onEnd(() => this.dismissSignedOut());
  }

  listenOn(http: Server): void {
    http.on('upgrade', (request: IncomingMessage, stream, head) => {
      const { pathname } = new URL(request.url ?? '/', 'http://localhost');
      if (pathname !== API_ENDPOINTS.SYNC.EVENTS) {
        stream.destroy();
        return;
      }
      const socket = SocketConnection.accept(request, stream, head);
      if (socket) this.greet(socket);
    });
  }

  close(): void {
    this.listeners.clear();
    for (const socket of this.sockets) socket.terminate();
  }

  private greet(socket: SocketConnection): void {
    const tooLate = setTimeout(() => {
      send(socket, errorMessage('AUTH_TIMEOUT', '认证超时'));
      socket.close(SYNC_HINT_WS_CLOSE_CODES.AUTH_TIMEOUT);
    }, AUTH_LIMIT_MS);
    let listener: Listener | undefined;
    this.sockets.add(socket);
    socket.onMessage = (text) => {
      const message = readMessage(text);
      if (!message) {
        send(socket, errorMessage('INVALID_MESSAGE', '无法识别的消息'));
        socket.close(SYNC_HINT_WS_CLOSE_CODES.INVALID_MESSAGE);
      } else if (message.type === 'ping') {
        send(socket, { type: 'pong', ts: message.ts });
      } else if (!listener) {
        clearTimeout(tooLate);
        listener = this.admit(socket, message.token);
      }
    };
    socket.onClose = () => {
      clearTimeout(tooLate);
      this.sockets.delete(socket);
      if (listener) this.listeners.delete(listener);
    };
  }

  private admit(socket: SocketConnection, token: string): Listener | undefined {
    const user = this.identify(token);
    if (!user) {
      refuse(socket);
      return undefined;
    }
    const colleagues = [...this.listeners].filter((other) => other.user.tenantId === user.tenantId);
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
      if (user.tenantId === tenantId) send(socket, hint);
    }
  }

  private dismissSignedOut(): void {
    for (const listener of this.listeners) {
      if (this.identify(listener.token)) continue;
      this.listeners.delete(listener);
      refuse(listener.socket);
    }
  }
}

function refuse(socket: SocketConnection): void {
  send(socket, errorMessage('UNAUTHORIZED', '登录已失效，请重新登录'));
  socket.close(POLICY_VIOLATION);
}

function errorMessage(code: keyof typeof SYNC_HINT_WS_ERROR_CODES, message: string): SyncHintServerMessage {
  return { type: 'auth_error', code: SYNC_HINT_WS_ERROR_CODES[code], message };
}

function send(socket: SocketConnection, message: SyncHintServerMessage): void {
  socket.send(JSON.stringify(message));
}

function readMessage(text: string): SyncHintClientMessage | undefined {
  try {
    return syncHintWsClientMessageSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}
