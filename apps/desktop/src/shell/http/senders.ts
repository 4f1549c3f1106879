import {
  AiActionStreamParser,
  type AiStreamEvent,
  type V2TransportRequest,
  type V2TransportResponse,
} from '@marwinto/client-core/server';
import { buildHttpError } from '@marwinto/shared/server-api';
import { readText } from './body.ts';
import {
  type Credentials,
  type ExchangeOptions,
  exchange,
  isRecognition,
  type OutgoingRequest,
} from './exchange.ts';

const CHAT_URL = '/api/v2/streams/ai.chat';
const LONG_TIMEOUT_MS = 90_000;

const OWN_MESSAGES: Readonly<Record<number, string>> = {
  401: '会话已失效或验证码无效',
  403: '当前账号无权操作',
  426: '请升级桌面客户端',
};

export interface AnalyticsEvent {
  readonly conversationId: unknown;
  readonly event: AiStreamEvent;
}

export interface HttpSendersOptions extends ExchangeOptions {
  /** The server refuses this version. */
  readonly onForceUpgrade: (policy: object | null) => void;
  readonly onAnalyticsEvent: (event: AnalyticsEvent) => void;
}

export type JsonRequest = Omit<OutgoingRequest, 'timeoutMs'>;
/** Gives the body of a successful answer, and throws otherwise. */
export type JsonSender = (request: JsonRequest, token?: string, shopId?: string) => Promise<unknown>;
/** Gives every answer, whatever its status, and throws when none arrives. */
export type CommandSender = (
  request: V2TransportRequest,
  token?: string,
  shopId?: string,
) => Promise<V2TransportResponse>;

export interface HttpSenders {
  readonly request: JsonSender;
  readonly v2Request: CommandSender;
}

/** The two ways to the server's HTTP interfaces. Node's own `fetch` does the work. */
export function createHttpSenders(options: HttpSendersOptions): HttpSenders {
  return {
    request: async (request, token, shopId) => {
      const credentials: Credentials = { token, shopId };
      const isChat = request.url === CHAT_URL;
      const timeoutMs = isChat || isRecognition(request.url) ? LONG_TIMEOUT_MS : undefined;
      return await exchange(options, { ...request, timeoutMs }, credentials, async (response) => {
        if (!response.ok) throw await refusal(response, options.onForceUpgrade);
        return isChat
          ? await readChat(response, request.data, options.onAnalyticsEvent)
          : JSON.parse(await readText(response));
      });
    },

    v2Request: (request, token, shopId) =>
      exchange(options, request, { token, shopId }, async (response) => ({
        status: response.status,
        headers: Object.fromEntries(response.headers),
        body: await readBody(response),
      })),
  };
}

async function refusal(response: Response, onForceUpgrade: HttpSendersOptions['onForceUpgrade']) {
  const { status } = response;
  const body = parseJson(await readText(response));
  if (status === 426) onForceUpgrade(policyOf(body));
  const overrideMessage = OWN_MESSAGES[status];
  return buildHttpError(status, body, '服务暂不可用，请稍后重试', overrideMessage ? { overrideMessage } : {});
}

function policyOf(body: unknown): object | null {
  if (!isObject(body)) return null;
  return 'data' in body && isObject(body.data) ? body.data : body;
}

async function readBody(response: Response): Promise<unknown> {
  if (response.status === 204 || response.status === 304) return undefined;
  return parseJson(await readText(response));
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** Tells each event as soon as it arrives, and all of them at the end. */
async function readChat(
  response: Response,
  data: unknown,
  onEvent: HttpSendersOptions['onAnalyticsEvent'],
): Promise<readonly AiStreamEvent[]> {
  const conversationId = isObject(data) && 'conversationId' in data ? data.conversationId : undefined;
  const parser = new AiActionStreamParser();
  const decoder = new TextDecoder();
  const events: AiStreamEvent[] = [];
  for await (const bytes of response.body ?? []) {
    for (const event of parser.pushChunk(decoder.decode(bytes, { stream: true })).events) {
      onEvent({ conversationId, event });
      events.push(event);
    }
  }
  events.push(...parser.pushChunk(decoder.decode()).events, ...parser.flush().events);
  if (!events.some(({ type }) => type === 'done' || type === 'error')) throw new Error('经营问答响应中断');
  return events;
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
