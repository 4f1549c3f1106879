import type { z } from 'zod';
import { BusinessValidationError } from '../errors/business-validation.ts';

/** Field names and list positions, from the checked value to the part at fault. */
export type IssuePath = readonly string[];

export interface ValidationIssue {
  readonly path: IssuePath;
  readonly code: string;
  /** The sentence shown to the user. */
  readonly message: string;
  readonly severity: 'error';
}

export type PersistenceValidationResult<Value> =
  | { readonly ok: true; readonly value: Value }
  /** In the order in which they were found: callers show the first. */
  | { readonly ok: false; readonly issues: readonly ValidationIssue[] };

export class PersistenceValidationError extends Error {
  override readonly name = 'PersistenceValidationError';
  readonly issues: readonly ValidationIssue[];

  constructor(issues: readonly ValidationIssue[], message = issues[0]?.message ?? '持久化校验失败') {
    super(message);
    this.issues = issues;
  }
}

export function buildValidationIssue(message: string, path: IssuePath, code = 'custom'): ValidationIssue {
  return { path, code, message, severity: 'error' };
}

export function issuesFromSchemaError({ issues }: Pick<z.ZodError, 'issues'>): ValidationIssue[] {
  return issues.map(({ message, path, code }) => buildValidationIssue(message, path.map(String), code));
}

export function resultFromSafeParse<Value>(
  outcome: z.ZodSafeParseResult<Value>,
): PersistenceValidationResult<Value> {
  return outcome.success
    ? { ok: true, value: outcome.data }
    : { ok: false, issues: issuesFromSchemaError(outcome.error) };
}

/** A schema fills defaults and trims texts for the check alone: what is written is the caller's input. */
export function mapSchemaToInputResult<Input>(
  result: PersistenceValidationResult<unknown>,
  input: Input,
): PersistenceValidationResult<Input> {
  return result.ok ? { ok: true, value: input } : result;
}

export function mapArraySchemaToInputResult<Input>(
  result: PersistenceValidationResult<readonly unknown[]>,
  inputs: readonly Input[],
): PersistenceValidationResult<readonly Input[]> {
  return mapSchemaToInputResult(result, inputs);
}

export function assertValidationResult<Value>(result: PersistenceValidationResult<Value>): Value {
  if (!result.ok) throw new PersistenceValidationError(result.issues);
  return result.value;
}

/** For validators that collect the issues of several checks. */
export function acceptUnless<Input>(
  issues: readonly ValidationIssue[],
  input: Input,
): PersistenceValidationResult<Input> {
  return issues.length === 0 ? { ok: true, value: input } : { ok: false, issues };
}

/** Words in Chinese also what the schema's rules have no message for. */
export function validateFields<Value>(
  schema: z.ZodType<Value>,
  value: unknown,
): PersistenceValidationResult<Value> {
  return resultFromSafeParse(schema.safeParse(value, { error: describeFailure }));
}

export function findSchemaIssues(schema: z.ZodType, value: unknown): ValidationIssue[] {
  const result = validateFields(schema, value);
  return result.ok ? [] : [...result.issues];
}

/** A validator that accepts its input unchanged. */
export type PersistenceValidator<Source> = <Input extends Source>(
  input: Input,
) => PersistenceValidationResult<Input>;

/** Judges the record that `toCandidate` makes of the input. */
export function createPersistenceValidator<Source>(
  schema: z.ZodType,
  toCandidate: (input: Source) => unknown = (input) => input,
): PersistenceValidator<Source> {
  return (input) => mapSchemaToInputResult(validateFields(schema, toCandidate(input)), input);
}

/** The validator's twin that throws what it finds. */
export function createPersistenceAssertion<Source>(
  validate: PersistenceValidator<Source>,
): <Input extends Source>(input: Input) => Input {
  return (input) => assertValidationResult(validate(input));
}

function describeFailure({ code, input }: { readonly code?: string; readonly input?: unknown }): string {
  if (input === undefined) return '缺少必填内容';
  switch (code) {
    case 'invalid_type':
      return '内容类型不正确';
    case 'invalid_value':
      return '不在可选范围内';
    case 'too_small':
      return '数值或数量过小';
    case 'too_big':
      return '数值或长度过大';
    default:
      return '内容格式不正确';
  }
}

export function pushBusinessValidationIssue(
  issues: ValidationIssue[],
  error: unknown,
  path: IssuePath,
): void {
  if (!(error instanceof BusinessValidationError)) throw error;
  issues.push(buildValidationIssue(error.message, path));
}

/** Runs checks that end at their first failure, and notes it. */
export function collectBusinessIssue(issues: ValidationIssue[], path: IssuePath, check: () => void): void {
  try {
    check();
  } catch (error) {
    pushBusinessValidationIssue(issues, error, path);
  }
}
