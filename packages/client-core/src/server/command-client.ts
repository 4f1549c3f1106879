/*
 * Sends typed queries and commands to the server and checks both directions against the shared
 * contracts. A call looks up its contract, checks its input, goes through send and
 * executeTransport, and has its answer unwrapped by parseSuccessEnvelope before the meta goes to
 * the effects dispatcher. The bootstrap takes the same path but also keeps its last answer with
 * its tag, for one scope at a time. Failures from the transport become a V2ClientError, and those
 * that concern the session are reported to the owner before the call rejects.
 */
import {
  type AllTenantSettings,
  type AppPlatform,
  bootstrapContract,
  defaultGenerateRequestId,
  findV2EndpointContract,
  type SessionSideEffect,
  type SettingsPatch,
  type SettingsSection,
  type SettingsValue,
  V2_ERROR_CODES,
  V2_TIMEOUT_MS,
  type V2BootstrapData,
  type V2Contract,
  type V2EndpointInput,
  type V2EndpointNameOf,
  type V2EndpointOutput,
  type V2Meta,
  v2MetaSchema,
} from '@marwinto/shared/server-api';
import type { z } from 'zod';
import { buildV2ClientError, normalizeTransportThrownError, type V2ClientError } from './command-errors.ts';
import { createV2EffectsDispatcher, type V2EffectsHandlers } from './effects.ts';

export interface V2TransportRequest {
  /** Path below the server's address. */
  readonly url: string;
  readonly method: 'GET' | 'POST';
  readonly headers: Readonly<Record<string, string>>;
  readonly params?: Readonly<Record<string, string>> | undefined;
  readonly data?: unknown;
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
}

/**
 * The body may be missing, as with a 304. Its shape is checked later, by parseSuccessEnvelope or
 * when an error is built.
 */
export interface V2TransportResponse {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  readonly body?: unknown;
}

/** Answers with every status, and throws when no answer arrived. Adds token, device and base address itself. */
export interface V2Transport {
  request(request: V2TransportRequest): Promise<V2TransportResponse>;
}

export interface V2ClientOptions {
  readonly transport: V2Transport;
  readonly generateRequestId?: () => string;
  /**
   * Awaited before the failed call rejects, so the owner has dealt with the session by the time
   * the caller sees the error.
   */
  readonly onSessionSideEffect?: (effect: SessionSideEffect) => unknown;
  readonly effects?: V2EffectsHandlers;
}

export interface V2CallOptions {
  /**
   * Sent as the x-shop-id header. An empty string is treated like a missing one.
   */
  readonly shopId?: string | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly skipSessionSideEffects?: boolean | undefined;
}

export interface V2CommandOptions extends V2CallOptions {
  readonly idempotencyKey?: string | undefined;
}

export interface V2BootstrapOptions extends V2CallOptions {
  readonly platform?: AppPlatform | undefined;
  /**
   * Separates the cached answers of different sessions. Calls that leave it out share one default
   * scope.
   */
  readonly cacheScopeKey?: string | undefined;
  /**
   * Leaves out the tag, so that the server has no reason to answer 304.
   */
  readonly forceRefresh?: boolean | undefined;
}

export interface V2BootstrapResult {
  readonly data: V2BootstrapData;
  /**
   * True when the data came out of the cache after a 304, false when it came with this answer.
   */
  readonly notModified: boolean;
  readonly etag?: string | undefined;
}

export interface V2Answer<Data> {
  readonly data: Data;
  readonly meta: V2Meta;
}

export type V2QueryName = V2EndpointNameOf<'query'>;
export type V2CommandName = V2EndpointNameOf<'command'>;

interface CachedBootstrap {
  readonly scopeKey: string;
  /**
   * Undefined when the answer had no tag. Such an entry is kept but can't be revalidated, so the
   * next call asks for the full answer.
   */
  readonly etag: string | undefined;
  readonly data: V2BootstrapData;
}

interface Call {
  readonly contract: V2Contract;
  readonly input: unknown;
  readonly options: V2CallOptions;
  /**
   * Headers for this call alone. They are spread last in send and win over the common ones.
   */
  readonly headers?: Readonly<Record<string, string>> | undefined;
}

interface Exchange {
  readonly response: V2TransportResponse;
  readonly requestId: string;
}

const DEFAULT_SCOPE = 'default';
const NOT_MODIFIED = 304;

/** The client of the server's command interface. Its owner provides the token and repeats failed calls. */
export class V2Client {
  private readonly transport: V2Transport;
  private readonly generateRequestId: () => string;
  private readonly onSessionSideEffect: V2ClientOptions['onSessionSideEffect'];
  private readonly effects;
  /**
   * The scope of the latest bootstrap call, undefined after clearing. An answer is stored only if
   * its own scope still equals this one when it arrives.
   */
  private activeScopeKey: string | undefined;
  private cachedBootstrap: CachedBootstrap | undefined;

  constructor(options: V2ClientOptions) {
    this.transport = options.transport;
    this.generateRequestId = options.generateRequestId ?? defaultGenerateRequestId;
    this.onSessionSideEffect = options.onSessionSideEffect;
    this.effects = createV2EffectsDispatcher(options.effects);
  }

  /** All that the server knows about the session. An unchanged answer comes out of the cache. */
  async bootstrap(options: V2BootstrapOptions = {}): Promise<V2BootstrapResult> {
    const scopeKey = options.cacheScopeKey ?? DEFAULT_SCOPE;
    // A change of scope drops the entry at once, before the request, so the tag of one scope isn't
    // sent for another.
    if (scopeKey !== this.activeScopeKey) this.cachedBootstrap = undefined;
    this.activeScopeKey = scopeKey;
    const input = checkInput(bootstrapContract, options.platform ? { platform: options.platform } : {});
    const etag = options.forceRefresh ? undefined : this.cachedBootstrap?.etag;
    const { response, requestId } = await this.send({
      contract: bootstrapContract,
      input,
      options,
      headers: etag ? { 'If-None-Match': etag } : undefined,
    });

    if (response.status === NOT_MODIFIED) {
      // Read again after the wait, because clearBootstrapCache or a call for another scope may
      // have removed the entry whose tag was sent.
      const cached = this.cachedBootstrap;
      if (cached?.scopeKey === scopeKey) return { data: cached.data, notModified: true, etag: cached.etag };
      // The server confirmed an entry that is gone, so ask once more without a tag. The forced
      // flag also ends the recursion: a second 304 falls through to acceptBootstrap, where its
      // missing body is a contract violation.
      if (!options.forceRefresh) return await this.bootstrap({ ...options, forceRefresh: true });
    }
    return await this.acceptBootstrap(scopeKey, response, requestId);
  }

  async query<Name extends V2QueryName>(
    name: Name,
    input: V2EndpointInput<Name>,
    options?: V2CallOptions,
  ): Promise<V2EndpointOutput<Name>> {
    return (await this.queryWithMeta(name, input, options)).data;
  }

  async queryWithMeta<Name extends V2QueryName>(
    name: Name,
    input: V2EndpointInput<Name>,
    options: V2CallOptions = {},
  ): Promise<V2Answer<V2EndpointOutput<Name>>> {
    const contract = findV2EndpointContract(name);
    // The types already limit the name, but a cast or untyped caller gets past them. The kind is
    // compared too, so a command's name can't be sent as a query.
    if (contract?.kind !== 'query') throw neverSent(new Error(`Unknown v2 query: ${name}`));
    return await this.call({ contract, input: checkInput(contract, input), options });
  }

  async command<Name extends V2CommandName>(
    name: Name,
    input: V2EndpointInput<Name>,
    options?: V2CommandOptions,
  ): Promise<V2EndpointOutput<Name>> {
    return (await this.commandWithMeta(name, input, options)).data;
  }

  async commandWithMeta<Name extends V2CommandName>(
    name: Name,
    input: V2EndpointInput<Name>,
    options: V2CommandOptions = {},
  ): Promise<V2Answer<V2EndpointOutput<Name>>> {
    const contract = findV2EndpointContract(name);
    if (contract?.kind !== 'command') throw neverSent(new Error(`Unknown v2 command: ${name}`));
    const key = options.idempotencyKey?.trim();
    // Only contracts that require a key refuse a call without one. For the others a key is
    // optional but is still sent when given.
    if (contract.idempotency === 'required' && !key) {
      throw neverSent(new Error(`v2 command "${name}" requires an idempotencyKey`));
    }
    return await this.call({
      contract,
      input: checkInput(contract, input),
      options,
      headers: key ? { 'Idempotency-Key': key } : undefined,
    });
  }

  async getAllSettings(options?: V2CallOptions): Promise<AllTenantSettings> {
    const answer = await this.query('settings.get', {}, options);
    // The same query answers with either all settings or a single section, and the field present
    // tells which.
    if (!('settings' in answer)) throw new Error('Expected full settings payload');
    return answer.settings;
  }

  async getSettingsSection<Section extends SettingsSection>(
    section: Section,
    options?: V2CallOptions,
  ): Promise<SettingsValue<Section>> {
    const answer = await this.query('settings.get', { section }, options);
    // The section must be the one asked for. This comparison is what the cast below rests on,
    // since the compiler can't link the value's type to the section.
    if (!('section' in answer) || answer.section !== section) {
      throw new Error(`Unexpected settings section payload for ${section}`);
    }
    return answer.value as SettingsValue<Section>;
  }

  async patchSettings<Section extends SettingsSection>(
    change: { readonly section: Section; readonly patch: SettingsPatch<Section> },
    options?: V2CommandOptions,
  ): Promise<SettingsValue<Section>> {
    const input = change as V2EndpointInput<'settings.patch'>;
    const answer = await this.command('settings.patch', input, options);
    // By now the server has answered the patch with success. This error says that the answer is
    // about another section, not that nothing was changed.
    if (answer.section !== change.section) {
      throw new Error(`Unexpected settings patch response section: ${answer.section}`);
    }
    return answer.value as SettingsValue<Section>;
  }

  /**
   * Forgetting the scope as well keeps a bootstrap still under way from storing its answer
   * afterwards.
   */
  clearBootstrapCache(): void {
    this.cachedBootstrap = undefined;
    this.activeScopeKey = undefined;
  }

  /**
   * Makes the dispatcher forget the highest watermark, so that a lower one is passed on again.
   */
  resetEffects(): void {
    this.effects.reset();
  }

  private async acceptBootstrap(
    scopeKey: string,
    response: V2TransportResponse,
    requestId: string,
  ): Promise<V2BootstrapResult> {
    const { data, meta } = parseSuccessEnvelope(response.body, bootstrapContract.output, requestId);
    await this.effects.dispatch(meta);
    const etag = readHeaderCaseInsensitive(response.headers, 'etag');
    // Compared after the waits for the answer and the effects, during which the scope may have
    // changed or been cleared. The caller gets the data either way.
    if (scopeKey === this.activeScopeKey) this.cachedBootstrap = { scopeKey, etag, data };
    return { data, notModified: false, etag };
  }

  private async call<Data>(call: Call): Promise<V2Answer<Data>> {
    const { response, requestId } = await this.send(call);
    const answer = parseSuccessEnvelope(response.body, call.contract.output, requestId);
    await this.effects.dispatch(answer.meta);
    return answer as V2Answer<Data>;
  }

  private async send({ contract, input, options, headers }: Call): Promise<Exchange> {
    // Made anew for each sending, so the repeated bootstrap has its own id. It also goes into
    // errors for which the server gives no id.
    const requestId = this.generateRequestId();
    // The input travels as text parameters for a GET and as the body otherwise. Spreading an
    // undefined or empty shopId adds nothing, so the header is left out rather than sent empty.
    const response = await this.executeTransport(
      {
        url: `/api/v2${contract.path}`,
        method: contract.method,
        headers: {
          'X-Request-Id': requestId,
          ...(options.shopId && { 'x-shop-id': options.shopId }),
          ...headers,
        },
        ...(contract.method === 'GET' ? { params: serializeQueryParams(input) } : { data: input }),
        timeoutMs: V2_TIMEOUT_MS[contract.timeout],
        ...(options.signal && { signal: options.signal }),
      },
      requestId,
      options.skipSessionSideEffects,
    );
    return { response, requestId };
  }

  private async executeTransport(
    request: V2TransportRequest,
    requestId: string,
    skipSessionSideEffects = false,
  ): Promise<V2TransportResponse> {
    let failure: V2ClientError;
    try {
      const response = await this.transport.request(request);
      // Statuses up to 399 pass so that a 304 reaches bootstrap. In other calls an answer without
      // a proper envelope fails later, in parseSuccessEnvelope.
      if (response.status >= 200 && response.status < 400) return response;
      failure = buildV2ClientError({ status: response.status, body: response.body, requestId });
    } catch (error) {
      failure = normalizeTransportThrownError(error, requestId);
    }
    // A call may opt out of the report, but its error still carries the side effect for the caller
    // to read.
    if (!skipSessionSideEffects && failure.sessionSideEffect.kind !== 'none') {
      await this.onSessionSideEffect?.(failure.sessionSideEffect);
    }
    throw failure;
  }
}

/** The fields as texts of a query string. Those without a value are left out. */
export function serializeQueryParams(input: unknown): Record<string, string> | undefined {
  if (typeof input !== 'object' || input === null || Array.isArray(input)) return undefined;
  // Compares with the three empty values instead of testing for truth, since 0 and false must be
  // sent: { d: 0, a: '' } becomes { d: '0' }.
  const params = Object.entries(input)
    .filter(([, value]) => value !== undefined && value !== null && value !== '')
    .map(([name, value]) => [name, String(value)]);
  return params.length > 0 ? Object.fromEntries(params) : undefined;
}

export function readHeaderCaseInsensitive(
  headers: Readonly<Record<string, string>> | undefined,
  name: string,
): string | undefined {
  const wanted = name.toLowerCase();
  const [, value] = Object.entries(headers ?? {}).find(([key]) => key.toLowerCase() === wanted) ?? [];
  // An empty or blank value becomes undefined, so an empty tag isn't stored and sent back.
  return value?.trim() || undefined;
}

function parseSuccessEnvelope<Output extends z.ZodType>(
  body: unknown,
  output: Output,
  requestId: string,
): V2Answer<z.output<Output>> {
  // The status on the wire was a successful one, so 500 stands in for it. The code applies only if
  // the body isn't an error envelope: a refusal sent with status 200 keeps its own code, such as
  // CONFLICT.
  const failure = { status: 500, requestId, overrideCode: V2_ERROR_CODES.CONTRACT_VIOLATION };
  if (typeof body !== 'object' || body === null || Array.isArray(body)) {
    throw buildV2ClientError({ ...failure, fallbackMessage: '服务器响应格式无效' });
  }
  const { success, data, meta } = body as Readonly<Record<string, unknown>>;
  if (success !== true) throw buildV2ClientError({ ...failure, body, fallbackMessage: '服务器响应异常' });
  // A mismatch here throws a bare ZodError without a status. The server has already accepted the
  // call, so a command must not look refused.
  return { meta: v2MetaSchema.parse(meta), data: output.parse(data) };
}

function checkInput(contract: V2Contract, input: unknown): unknown {
  // Returns the parsed data, not the input as given, so the defaults that a schema fills in are
  // sent too.
  const { data, error } = contract.input.safeParse(input);
  if (error) throw neverSent(error);
  return data;
}

/** Marks a refusal as final, so that nobody waits for the outcome of a command that the server never saw. */
function neverSent(error: Error): Error {
  return Object.assign(error, { status: 400, code: V2_ERROR_CODES.VALIDATION_FAILED });
}
