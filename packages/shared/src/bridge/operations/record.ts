import { z } from 'zod';
import { hasChineseCharacter, limitReached } from '../../text/index.ts';

export const INVALID_OPERATION = '无效操作';

/**
 * What came over the bridge, as the schema knows it. What it refuses fails with its own sentence, if it has one, and a
 * limit always says which it is.
 */
export function parseInput<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const { data, error } = schema.safeParse(value);
  if (!error) return data;
  const [issue] = error.issues;
  if (hasChineseCharacter(issue?.message ?? '')) throw new Error(issue?.message);
  throw new Error((issue && nameLimit(issue)) ?? INVALID_OPERATION);
}

const FIELDS: ReadonlyMap<unknown, string> = new Map([
  ['remark', '备注'],
  ['keyword', '搜索内容'],
]);

function nameLimit(issue: z.core.$ZodIssue): string | undefined {
  if (issue.code !== 'too_big') return undefined;
  const most = Number(issue.maximum);
  if (issue.origin === 'array') return limitReached('一次', most, '行');
  if (issue.origin !== 'string') return undefined;
  return limitReached(FIELDS.get(issue.path.at(-1)) ?? '内容', most, '个字', '请缩短');
}

/**
 * As they were given: on the way between two processes an argument that is left out becomes null. Within a record null
 * stays: there it clears a value.
 */
export function presentArguments(args: readonly unknown[]): readonly unknown[] {
  const present = args.map((argument) => argument ?? undefined);
  const last = present.findLastIndex((argument) => argument !== undefined);
  return present.slice(0, last + 1);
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
