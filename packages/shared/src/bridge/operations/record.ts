import { z } from 'zod';
import { hasChineseCharacter, limitReached } from '../../text/index.ts';

export const INVALID_OPERATION = '无效操作';

/**
 * Parses a value from the bridge. A refused value fails with the sentence of its schema, if there is one; a limit is
 * always named.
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
 * Restores arguments to their original form, because an omitted one becomes null between two processes. Null inside a
 * record stays: there it clears a value.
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
