import type { DiagnosticFields } from './session-diagnostics.ts';

const FAILURE = /(failed|error|warn|_not_\w+)$/;
/** Texts of the program itself, such as codes and calls. A text that a user has entered may look otherwise. */
const OWN_WORD = /^[a-z][a-z._]*(\/\w+)*( \S*@[\w.-]+:\d+:\d+)*$/i;
const CALL = /^ {4}at (?:(?<caller>.+) \()?(?:.*[\\/])?(?<place>[\w.-]+:\d+:\d+)\)?$/;
const MOST_CALLS = 8;

/** Whether an event tells of something that went wrong. Nearly all are routine. */
export function isFailure(event: string): boolean {
  return FAILURE.test(event);
}

/**
 * The fields of an event that may be kept in a file: nothing of customers, documents or secrets. An error keeps its
 * kind, its codes and the way to it, but not its message.
 */
export function withoutData(fields: DiagnosticFields): DiagnosticFields {
  return Object.fromEntries(
    Object.entries(fields)
      .flatMap(([name, value]) => (value instanceof Error ? describe(name, value) : [[name, value] as const]))
      .filter(([, value]) =>
        typeof value === 'string' ? OWN_WORD.test(value) : ['number', 'boolean'].includes(typeof value),
      ),
  );
}

function describe(name: string, error: Error): (readonly [string, string])[] {
  const { code, status, errcode }: DiagnosticFields = Object(error);
  const kind = [error.name, code, status, errcode].filter((part) => part !== undefined).join('/');
  const calls = (error.stack ?? '').split('\n').flatMap((line) => {
    const { caller = '', place } = CALL.exec(line)?.groups ?? {};
    return place ? [`${caller.replaceAll(' ', '.')}@${place}`] : [];
  });
  const cause = error.cause instanceof Error ? describe(`${name}_cause`, error.cause) : [];
  return [[name, [kind, ...calls.slice(0, MOST_CALLS)].join(' ')], ...cause];
}
