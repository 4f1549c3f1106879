import * as fc from 'fast-check';
import { expect } from 'vitest';
import type { z } from 'zod';

/** Names under which a careless reader finds a member that every object inherits. */
export const PROTOTYPE_NAMES = [
  '__proto__',
  'constructor',
  'prototype',
  'toString',
  'valueOf',
  'hasOwnProperty',
  'toJSON',
];

/** An object with one own member of such a name, as a hostile peer's text makes it. */
export const prototypeMember = fc
  .constantFrom(...PROTOTYPE_NAMES)
  .map((name): unknown => JSON.parse(`{"${name}":{"${name}":1}}`));

/** No field of any record holds one of these. */
export const wrongValue = fc.oneof(prototypeMember, fc.constantFrom([[[]]], Number.NaN));

/** Values of every kind; their members often have one of the names. */
export function anythingNamed(names: readonly string[]): fc.Arbitrary<unknown> {
  return fc.anything({
    key: fc.oneof(fc.constantFrom(...PROTOTYPE_NAMES, ...names), fc.string()),
    withNullPrototype: true,
    withBigInt: true,
    withDate: true,
    withSparseArray: true,
    maxDepth: 4,
  });
}

/** Checks the value and returns its issues. The schema must neither throw nor change the value. */
function issuesOf(schema: z.ZodType, value: unknown): readonly z.core.$ZodIssue[] {
  const before = structuredClone(value);
  const { error } = schema.safeParse(value);
  expect(structuredClone(value)).toEqual(before);
  return error?.issues ?? [];
}

export function expectRefusal(schema: z.ZodType, value: unknown): readonly z.core.$ZodIssue[] {
  const issues = issuesOf(schema, value);
  expect(issues).not.toHaveLength(0);
  return issues;
}

/** The schemas must accept or refuse every value without an exception and without changing any object. */
export async function expectHarmlessParsing(
  schemas: readonly z.ZodType[],
  values: fc.Arbitrary<unknown>,
): Promise<void> {
  const inherited = Reflect.ownKeys(Object.prototype);
  await fc.assert(
    fc.property(fc.constantFrom(...schemas), values, (schema, value) => {
      issuesOf(schema, value);
    }),
    // No smaller example is looked for: with a value that a schema has changed, the search might never end.
    { numRuns: 5000, endOnFailure: true },
  );
  expect(Reflect.ownKeys(Object.prototype)).toEqual(inherited);
}
