/*
 * Checks what the contract builders add to a definition and what the answer envelopes let through.
 * The first part gives one shared definition to the query and command builders. The second parses
 * a success and an error, then breaks them one field at a time.
 */
import { describe, expect, it } from 'vitest';
import { z } from 'zod';
import { createV2SuccessSchema, defineV2Command, defineV2Query, v2ErrorEnvelopeSchema } from './envelopes.ts';

describe('contracts', () => {
  // `as const` keeps "session" a literal; widened to a string it would not fit the type of `auth`.
  const definition = {
    auth: 'session',
    shopScoped: true,
    permission: null,
    input: z.object({}),
    output: z.object({}),
  } as const;

  it('fill in what their kind fixes', () => {
    // The name alone gives the path, and `transport` shows up as the method. Idempotency and
    // timeout come from the defaults.
    expect(defineV2Query({ name: 'stock.list', transport: 'post', ...definition })).toMatchObject({
      kind: 'query',
      method: 'POST',
      path: '/queries/stock.list',
      idempotency: 'none',
      timeout: 'default',
    });
    expect(defineV2Query({ name: 'stock.list', ...definition }).method).toBe('GET');
  });

  it('never let a command demand a key without a transaction behind it', () => {
    const command = { name: 'sale.create', ...definition, transactional: false } as const;
    // The builder throws while the contract is being defined, so the call has to be wrapped in a
    // function.
    expect(() => defineV2Command({ ...command, idempotency: 'required' })).toThrow(
      'v2 command "sale.create" with required idempotency must be transactional',
    );
    // An optional key is accepted without a transaction.
    expect(defineV2Command({ ...command, idempotency: 'optional' }).path).toBe('/commands/sale.create');
  });
});

describe('envelopes', () => {
  const meta = { requestId: 'r1', serverTime: 5 };
  const successSchema = createV2SuccessSchema(z.object({ id: z.string() }));

  // An unknown field in the data is tolerated. The other cases each break one thing: `success` as
  // text, no meta, an empty request id, and an invalidate target that isn't in the list.
  it.each([
    [{ success: true, data: { id: 'a', extra: 1 }, meta }, true],
    [{ success: 'true', data: { id: 'a' }, meta }, false],
    [{ success: true, data: { id: 'a' } }, false],
    [{ success: true, data: { id: 'a' }, meta: { ...meta, requestId: '' } }, false],
    [{ success: true, data: { id: 'a' }, meta: { ...meta, effects: { invalidate: ['orders'] } } }, false],
  ])('success %j', (answer, accepted) => {
    expect(successSchema.safeParse(answer).success).toBe(accepted);
  });

  // The code may be any text that isn't empty, so a client can read an error whose code it doesn't
  // know. The category comes from a fixed list.
  it('refuses an error without its category, message or request', () => {
    const error = {
      success: false,
      code: 'NEW_CODE',
      category: 'DOMAIN',
      message: '库存不足',
      requestId: 'r1',
    };
    expect(v2ErrorEnvelopeSchema.parse(error)).toEqual(error);
    // Spreading undefined over `requestId` has the same effect as leaving it out.
    for (const wrong of [{ category: 'OTHER' }, { message: '' }, { requestId: undefined }]) {
      expect(v2ErrorEnvelopeSchema.safeParse({ ...error, ...wrong }).success).toBe(false);
    }
  });
});
