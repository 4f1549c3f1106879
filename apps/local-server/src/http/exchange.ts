import type { IncomingMessage } from 'node:http';
import { Refusal } from './refusal.ts';

const MOST_BYTES = 256 * 1024 * 1024;

export interface Answer {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  /** A body that comes in parts is sent part by part, as they come. */
  readonly body?: string | Uint8Array | AsyncIterable<string> | undefined;
}

/** A request as it arrives, over a socket or from within the process. */
export interface RequestMessage
  extends Pick<IncomingMessage, 'method' | 'url' | 'headers'>,
    AsyncIterable<Uint8Array> {}

/** A request as far as it has been read: its body comes when somebody asks for it. */
export class HttpRequest {
  readonly method: string;
  readonly url: URL;
  private readonly message: RequestMessage;
  private body: Promise<Buffer> | undefined;

  constructor(message: RequestMessage, baseUrl: string) {
    this.message = message;
    this.method = message.method ?? 'GET';
    this.url = new URL(message.url ?? '/', baseUrl);
  }

  get headers(): IncomingMessage['headers'] {
    return this.message.headers;
  }

  header(name: string): string | undefined {
    const value = this.message.headers[name];
    return (Array.isArray(value) ? value[0] : value)?.trim() || undefined;
  }

  get token(): string | undefined {
    return /^Bearer (.+)$/i.exec(this.header('authorization') ?? '')?.[1];
  }

  bytes(mostBytes = MOST_BYTES): Promise<Buffer> {
    this.body ??= readBody(this.message, mostBytes);
    return this.body;
  }

  async json(mostBytes?: number): Promise<unknown> {
    const text = (await this.bytes(mostBytes)).toString('utf8');
    if (text === '') return {};
    try {
      return JSON.parse(text);
    } catch {
      throw new Refusal(400, 'VALIDATION_FAILED', '请求不是有效的 JSON');
    }
  }
}

export function json(status: number, value: unknown, headers?: Readonly<Record<string, string>>): Answer {
  return {
    status,
    headers: { 'content-type': 'application/json; charset=utf-8', ...headers },
    body: JSON.stringify(value),
  };
}

async function readBody(message: RequestMessage, mostBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of message) {
    length += chunk.length;
    if (length > mostBytes) throw new Refusal(413, 'PAYLOAD_TOO_LARGE', '提交的内容过大');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
