import { hasChineseCharacter } from '@marwinto/shared/text';
import { z } from 'zod';

/** One operation of the bridge: what it takes, and who serves it. */
export interface Operation<Args extends readonly unknown[], Answer> {
  readonly input: z.ZodType<Args>;
  readonly serve: (...args: Args) => Promise<Answer>;
}

/** The operations of a family, each with the arguments and the answer that the page knows it by. */
export type Served<Family> = {
  readonly [Name in keyof Family]: Family[Name] extends (...args: infer Args) => Promise<infer Answer>
    ? Operation<Args, Answer>
    : never;
};

export const INVALID_OPERATION = '无效操作';

/** What came over the bridge, as the schema knows it. What it refuses fails with its own sentence, if it has one. */
export function parseInput<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const { data, error } = schema.safeParse(value);
  if (!error) return data;
  const message = error.issues[0]?.message ?? '';
  throw new Error(hasChineseCharacter(message) ? message : INVALID_OPERATION);
}

type ShapeOf<Value> = {
  readonly [Key in keyof Value]-?: undefined extends Value[Key]
    ? z.ZodOptional<z.ZodType<Exclude<Value[Key], undefined>>>
    : z.ZodType<Value[Key]>;
};

/** The schema of a record, complete: a field that it forgot would be dropped without a word. */
export function recordOf<Value extends object>(shape: ShapeOf<Value>): z.ZodType<Value> {
  return z.object(shape) as unknown as z.ZodType<Value>;
}
