import type { z } from 'zod';

// biome-ignore lint/suspicious/noExplicitAny: a row is known by its own signature; this only says that it has one.
export type Signature = (...args: any[]) => unknown;

/** The schema of the arguments. */
type Input<Call extends Signature> = z.ZodType<Parameters<Call>>;

/** The properties that the dispatcher has to know of an action. */
export interface Columns {
  /** Safe to send again when the outcome is unknown: a request id books it once, or a second run does no harm. */
  readonly isRepeatable?: true;
  /** The action writes nothing that leaves this computer, so it needn't wait until the login is confirmed. */
  readonly staysHere?: true;
  /** The action fails unless the server can confirm the login first. */
  readonly needsServer?: true;
  /** Customers wait for the action at the counter, so it doesn't wait for a synchronisation. */
  readonly passesSync?: true;
  /** The action may take long, so the counter's actions can run meanwhile. */
  readonly letsCounterPass?: true;
  /** The action is or may become a synchronisation: it also works on an empty catalog, and gets enough time. */
  readonly isSync?: true;
  /** The action may have to fetch the server's rows first. A trade that fetches them itself lets it wait. */
  readonly maySync?: true;
}

/** An action of the worker, which owns the local database. */
export interface WorkerAction<Call extends Signature> extends Columns {
  readonly by: 'worker';
  /** Once a writing action has begun, it can't be cancelled. */
  readonly writes: boolean;
  /** The action reads so much that it runs in a second, read-only worker, where it doesn't delay the counter. */
  readonly runsBeside?: true;
  /** Holds the signature for the compiler; there is no value. */
  readonly call?: Call;
}

export interface WorkerOperation<Call extends Signature> extends WorkerAction<Call> {
  readonly input: Input<Call>;
}

/** An operation of the shell, which owns the window, the session, the network and the printers. */
export interface ShellOperation<Call extends Signature> {
  readonly by: 'shell';
  readonly input: Input<Call>;
  readonly call?: Call;
}

export function read<Call extends Signature>(
  input: Input<Call>,
  columns: Columns = {},
): WorkerOperation<Call> {
  return { by: 'worker', writes: false, input, ...columns };
}

export function longRead<Call extends Signature>(
  input: Input<Call>,
): WorkerOperation<Call> & { readonly runsBeside: true } {
  return { ...read<Call>(input), runsBeside: true };
}

export function write<Call extends Signature>(
  input: Input<Call>,
  columns: Columns = {},
): WorkerOperation<Call> {
  return { by: 'worker', writes: true, input, ...columns };
}

export function byShell<Call extends Signature>(input: Input<Call>): ShellOperation<Call> {
  return { by: 'shell', input };
}

export type SignatureOf<Row> = Row extends { readonly call?: infer Call extends Signature } ? Call : never;
export type ArgumentsOf<Row> = Parameters<SignatureOf<Row>>;
export type AnswerOf<Row> = ReturnType<SignatureOf<Row>>;
