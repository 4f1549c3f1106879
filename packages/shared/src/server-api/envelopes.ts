/*
 * Defines how client and server describe an endpoint and how its answers are wrapped. Four
 * builders, one for each kind of endpoint, turn a short definition into a full contract by laying
 * fixed values and the definition over common defaults. The schemas at the end describe the two
 * envelopes, a success with data and meta or an error with code and category.
 */
import { z } from 'zod';
import { V2_ERROR_CATEGORIES } from './errors.ts';

export { canonicalizeJsonValue, canonicalJsonStringify } from './canonical-json.ts';

/**
 * In milliseconds. A contract names one of these keys, not a number.
 */
export const V2_TIMEOUT_MS = { default: 20_000, long: 90_000, stream: 90_000 } as const;

export type V2ContractKind = 'bootstrap' | 'query' | 'command' | 'stream';
export type V2RateLimit = 'default' | 'sms' | 'auth' | 'ai';
export type V2Idempotency = 'none' | 'optional' | 'required';

/** Everything that client and server agree on about one endpoint. */
export interface V2Contract<
  Name extends string = string,
  Input extends z.ZodType = z.ZodType,
  Output extends z.ZodType = z.ZodType,
  Kind extends V2ContractKind = V2ContractKind,
> {
  readonly kind: Kind;
  readonly name: Name;
  readonly method: 'GET' | 'POST';
  /** Below "/api/v2". */
  readonly path: string;
  readonly auth: 'public' | 'user' | 'session';
  readonly shopScoped: boolean;
  readonly permission: string | null;
  readonly rateLimit: V2RateLimit;
  /**
   * "required" goes together with `transactional`; `defineV2Command` refuses a command that breaks
   * this.
   */
  readonly idempotency: V2Idempotency;
  readonly transactional: boolean;
  readonly timeout: keyof typeof V2_TIMEOUT_MS;
  readonly versionGateExempt: boolean;
  readonly input: Input;
  readonly output: Output;
}

/**
 * What a caller has to state, and what it may override. Kind, method, path, idempotency and
 * transaction are left out, so that each builder sets them or asks for them itself.
 */
type Definition<Name extends string, Input extends z.ZodType, Output extends z.ZodType> = Pick<
  V2Contract<Name, Input, Output>,
  'name' | 'auth' | 'shopScoped' | 'permission' | 'input' | 'output'
> &
  Partial<Pick<V2Contract, 'rateLimit' | 'timeout' | 'versionGateExempt'>>;

/**
 * Spread first in each builder, so later values win. A key given as undefined would win too and
 * wipe out the default.
 */
const DEFAULTS = {
  rateLimit: 'default',
  idempotency: 'none',
  transactional: false,
  timeout: 'default',
  versionGateExempt: false,
} as const;

export function defineV2Bootstrap<Input extends z.ZodType, Output extends z.ZodType>(definition: {
  readonly input: Input;
  readonly output: Output;
  readonly rateLimit?: V2RateLimit;
}): V2Contract<'bootstrap', Input, Output, 'bootstrap'> {
  return {
    ...DEFAULTS,
    kind: 'bootstrap',
    name: 'bootstrap',
    method: 'GET',
    path: '/bootstrap',
    auth: 'session',
    shopScoped: false,
    permission: null,
    ...definition,
  };
}

/**
 * `const Name` keeps the name as a literal type. `transport` is taken out before the rest is
 * spread, so it sets the method but doesn't end up in the contract.
 */
export function defineV2Query<const Name extends string, Input extends z.ZodType, Output extends z.ZodType>({
  transport,
  ...definition
}: Definition<Name, Input, Output> & { readonly transport?: 'get' | 'post' }): V2Contract<
  Name,
  Input,
  Output,
  'query'
> {
  return {
    ...DEFAULTS,
    kind: 'query',
    method: transport === 'post' ? 'POST' : 'GET',
    path: `/queries/${definition.name}`,
    ...definition,
  };
}

/**
 * Idempotency and transaction have no default here: each command has to state both.
 */
export function defineV2Command<const Name extends string, Input extends z.ZodType, Output extends z.ZodType>(
  definition: Definition<Name, Input, Output> & Pick<V2Contract, 'idempotency' | 'transactional'>,
): V2Contract<Name, Input, Output, 'command'> {
  // Fails as soon as the command is defined, not when the first request arrives.
  if (definition.idempotency === 'required' && !definition.transactional) {
    throw new Error(`v2 command "${definition.name}" with required idempotency must be transactional`);
  }
  return {
    ...DEFAULTS,
    kind: 'command',
    method: 'POST',
    path: `/commands/${definition.name}`,
    ...definition,
  };
}

/**
 * The caller gives the path itself, as it isn't derived from the name, and can't choose a timeout.
 */
export function defineV2Stream<const Name extends string, Input extends z.ZodType, Output extends z.ZodType>(
  definition: Omit<Definition<Name, Input, Output>, 'timeout'> & { readonly path: string },
): V2Contract<Name, Input, Output, 'stream'> {
  // The rate limit stands before the definition, so a stream may replace "ai" with another; the
  // timeout key "stream" means 90 seconds.
  return { ...DEFAULTS, kind: 'stream', method: 'POST', rateLimit: 'ai', timeout: 'stream', ...definition };
}

/**
 * A closed list: one unknown target makes the whole success envelope fail.
 */
export const v2InvalidateTargetSchema = z.enum(['bootstrap', 'preorders']);

export const v2EffectsSchema = z.object({
  syncWatermark: z.int().min(0).optional(),
  invalidate: z.array(v2InvalidateTargetSchema).optional(),
});

/**
 * The request id and the server time are required; `replayed` and `effects` may be missing.
 */
export const v2MetaSchema = z.object({
  requestId: z.string().min(1),
  replayed: z.boolean().optional(),
  serverTime: z.int().min(0),
  effects: v2EffectsSchema.optional(),
});
export type V2Meta = z.infer<typeof v2MetaSchema>;

/**
 * Data and meta are checked together, so valid data without meta is refused.
 */
export function createV2SuccessSchema<Data extends z.ZodType>(dataSchema: Data) {
  return z.object({ success: z.literal(true), data: dataSchema, meta: v2MetaSchema });
}

/**
 * The request id stands at the top level here, not inside `meta` as in a success. `success` is a
 * literal in both envelopes and tells them apart.
 */
export const v2ErrorEnvelopeSchema = z.object({
  success: z.literal(false),
  code: z.string().min(1),
  category: z.enum(V2_ERROR_CATEGORIES),
  message: z.string().min(1),
  details: z.unknown().optional(),
  requestId: z.string().min(1),
});
export type V2ErrorEnvelope = z.infer<typeof v2ErrorEnvelopeSchema>;
