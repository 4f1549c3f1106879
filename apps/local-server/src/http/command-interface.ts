/*
 * Answers requests under /api/v2: it finds the contract for the path, runs the handler registered
 * under its name and wraps the result as JSON or as a stream of events. The steps run in a fixed
 * order: contract, client version, user and shop, input, attempt, handler. Bootstrap leaves this
 * order after the version check and builds its own answer. Commands run inside a write of the
 * backend, by way of the command log when they carry a key. A Refusal thrown on the way becomes an
 * error answer here, while other errors go on to the caller.
 */
import { hasAnyPermission, permissionDeniedMessage } from '@marwinto/shared/access';
import {
  type AppVersionConfig,
  buildAppVersionPolicy,
  classifyV2ErrorCategory,
  findV2EndpointContract,
  parseAppPlatform,
  type V2Contract,
} from '@marwinto/shared/server-api';
import { permissionsIn } from '../accounts/access.ts';
import { entityTagOf, readBootstrap } from '../accounts/bootstrap.ts';
import type { Sessions } from '../accounts/sessions.ts';
import type { Backend } from '../backend.ts';
import { Attempts } from './attempts.ts';
import { Call, type Handlers } from './call.ts';
import { CommandLog, type Outcome } from './command-log.ts';
import { type Answer, type HttpRequest, json } from './exchange.ts';
import { findShop, requireShop, requireVersion } from './identification.ts';
import { Refusal } from './refusal.ts';

/**
 * The first group is the path as a contract states it, the second the name:
 * /api/v2/commands/auth.setPassword gives /commands/auth.setPassword and auth.setPassword. For
 * /bootstrap the second group is undefined, and `answer` fills in the name.
 */
const PATH = /^\/api\/v2(\/bootstrap|\/(?:queries|commands|streams)\/([\w.]+))$/;

/** The largest request that is read without a login. */
const MOST_PUBLIC_BYTES = 64 * 1024;

type AnyHandler = (input: unknown, call: Call) => unknown;

/** The named queries and commands, each under its contract. */
export class CommandInterface {
  private readonly backend: Backend;
  private readonly sessions: Sessions;
  private readonly handlers: Handlers;
  private readonly versions: AppVersionConfig;
  private readonly log: CommandLog;
  private readonly attempts: Attempts;

  constructor(
    backend: Backend,
    sessions: Sessions,
    { handlers, versions }: { readonly handlers: Handlers; readonly versions: AppVersionConfig },
  ) {
    this.backend = backend;
    this.sessions = sessions;
    this.handlers = {
      ...handlers,
      'system.appVersionPolicy': ({ platform }) => buildAppVersionPolicy(versions, platform),
    };
    this.versions = versions;
    this.log = new CommandLog(backend);
    this.attempts = new Attempts(backend);
  }

  /** `beforeActing` lets a trial keep a command waiting. */
  async answer(request: HttpRequest, beforeActing?: () => Promise<void>): Promise<Answer> {
    const requestId = request.header('x-request-id') ?? this.backend.random.id();
    try {
      // A path that doesn't match leaves `path` undefined and the name at its default, so the
      // comparison of paths below ends in the 404.
      const [, path, name = 'bootstrap'] = PATH.exec(request.url.pathname) ?? [];
      const contract = findV2EndpointContract(name);
      if (!contract || contract.path !== path || contract.method !== request.method) {
        throw new Refusal(404, 'NOT_FOUND', '接口不存在');
      }
      if (!contract.versionGateExempt) requireVersion(request, this.versions);
      if (contract.kind === 'bootstrap') return this.answerBootstrap(request, requestId);
      const call = this.identify(contract, request, requestId);
      const input = await readInput(contract, request);
      // The attempt begins before the handler runs and is forgiven only after it has succeeded, so
      // a refusal from `perform` leaves it standing.
      const forgive = this.beginAttempt(contract, input, call);
      const { data, replayed } = await this.perform(contract, { input, call, request, beforeActing });
      forgive();
      if (contract.kind !== 'stream') return this.success(requestId, data, replayed);
      // The events are produced only while the body is being sent. An error among them comes after
      // this method has returned, so it no longer becomes a refusal here.
      const body = asServerSentEvents(data as Parameters<typeof asServerSentEvents>[0]);
      return { status: 200, headers: { 'content-type': 'text/event-stream' }, body };
    } catch (error) {
      return refuse(error, requestId);
    }
  }

  private answerBootstrap(request: HttpRequest, requestId: string): Answer {
    const user = this.sessions.identify(request.token);
    const data = readBootstrap(this.backend, user, {
      shopId: findShop(this.backend, user, request)?.id,
      platform: parseAppPlatform(request.url.searchParams.get('platform')),
      versions: this.versions,
    });
    // The tag is made from the data alone. The server time that `success` adds changes between
    // requests and would keep the tag from matching.
    const etag = entityTagOf(data);
    if (request.header('if-none-match') === etag) return { status: 304, headers: { etag } };
    return this.success(requestId, data, false, { etag });
  }

  private identify(contract: V2Contract, request: HttpRequest, requestId: string): Call {
    const user = contract.auth === 'public' ? undefined : this.sessions.identify(request.token);
    const shop = user && (contract.shopScoped ? requireShop : findShop)(this.backend, user, request);
    const { permission } = contract;
    if (permission !== null) {
      // Permissions are held in a shop. Without one the list is empty, so a contract that asks for
      // a permission ends in 403 even if it isn't bound to a shop.
      const granted = user && shop ? permissionsIn(user, shop) : [];
      if (!hasAnyPermission(granted, [permission])) {
        throw new Refusal(403, 'PERMISSION_DENIED', permissionDeniedMessage(permission));
      }
    }
    return new Call({ requestId, deviceId: request.header('x-device-id'), user, shop });
  }

  private beginAttempt({ name, rateLimit }: V2Contract, input: unknown, call: Call): () => void {
    // Counted like a login, because the answer tells anybody at a signed-in till whether a password is the right one.
    return name === 'auth.setPassword'
      ? this.attempts.begin('auth', call.user.phone)
      : this.attempts.begin(rateLimit, numberIn(input));
  }

  private async perform(
    contract: V2Contract,
    {
      input,
      call,
      request,
      beforeActing,
    }: {
      readonly input: unknown;
      readonly call: Call;
      readonly request: HttpRequest;
      readonly beforeActing: (() => Promise<void>) | undefined;
    },
  ): Promise<Outcome> {
    const handler = this.handlers[contract.name as keyof Handlers] as AnyHandler | undefined;
    if (!handler) {
      throw new Refusal(503, 'SERVICE_UNAVAILABLE', '本机服务不提供该功能，请连接正式的业务服务器');
    }
    // Only defined here: a command calls it inside the write, where a result that breaks the
    // contract's output throws before the log records an answer. Nothing awaits a command's
    // handler, so its writes must be done when it returns.
    const act = () => contract.output.parse(handler(input, call));
    if (contract.kind !== 'command') return { data: act(), replayed: false };

    // There are three cases: `none` ignores the header, `required` refuses a request without it,
    // and any other value uses a key if there is one. A blank header counts as missing, because
    // `header` trims it away.
    const key = contract.idempotency === 'none' ? undefined : request.header('idempotency-key');
    if (contract.idempotency === 'required' && !key) {
      throw new Refusal(400, 'IDEMPOTENCY_KEY_REQUIRED', '缺少操作编号');
    }
    const { writer } = call;
    if (key) {
      const { tenantId } = call.user;
      // A later request with the same key, name and input gets the stored answer, marked as
      // replayed. The same key with another name or input is refused with 409, and so is a repeat
      // while the first still runs.
      return await this.log.carryOut(
        { name: contract.name, tenantId, key, input },
        { writer, act, beforeActing },
      );
    }
    await beforeActing?.();
    return { data: this.backend.write(writer, act), replayed: false };
  }

  private success(
    requestId: string,
    data: unknown,
    replayed: boolean,
    headers?: Readonly<Record<string, string>>,
  ): Answer {
    const meta = { requestId, ...(replayed && { replayed }), serverTime: this.backend.now() };
    return json(200, { success: true, data, meta }, headers);
  }
}

async function* asServerSentEvents(events: AsyncIterable<unknown> | Iterable<unknown>) {
  for await (const event of events) yield `data: ${JSON.stringify(event)}\n\n`;
}

async function readInput(contract: V2Contract, request: HttpRequest): Promise<unknown> {
  // Query parameters arrive as strings, and of a repeated one the last counts: ?a=1&a=2 gives { a:
  // '2' }. An empty body gives {}. Without a limit given here, the larger default of `bytes`
  // holds.
  const sent =
    contract.method === 'GET'
      ? Object.fromEntries(request.url.searchParams)
      : await request.json(contract.auth === 'public' ? MOST_PUBLIC_BYTES : undefined);
  const { data, error } = contract.input.safeParse(sent);
  if (error) throw new Refusal(400, 'VALIDATION_FAILED', error.issues[0]?.message ?? '', error.issues);
  return data;
}

/** The phone number with which somebody wants to sign in. */
function numberIn(input: unknown): string {
  const { phone, username = '' }: { readonly phone?: string; readonly username?: string } = Object(input);
  return phone ?? username;
}

function refuse(error: unknown, requestId: string): Answer {
  if (!(error instanceof Refusal)) throw error;
  const { status, code, message, details } = error;
  return json(status, {
    success: false,
    code,
    category: classifyV2ErrorCategory(status, code),
    message,
    ...(details !== undefined && { details }),
    requestId,
  });
}
