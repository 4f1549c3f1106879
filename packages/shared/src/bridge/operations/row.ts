import type { z } from 'zod';

// biome-ignore lint/suspicious/noExplicitAny: a row is known by its own signature; this only says that it has one.
export type Signature = (...args: any[]) => unknown;

/** The schema of the arguments. */
type Input<Call extends Signature> = z.ZodType<Parameters<Call>>;

/** What else is to be known of the worker's actions. */
export interface Columns {
  /** It may be sent again when nobody knows how far it has come: its request id books it once, or it does no harm twice. */
  readonly isRepeatable?: true;
  /** It writes nothing that leaves this computer, so it waits for nobody's word on the login. */
  readonly staysHere?: true;
  /** It refuses to work without the server's word. */
  readonly needsServer?: true;
  /** The queue at the counter waits for it, so it needn't wait for a synchronisation. */
  readonly passesSync?: true;
  /** It may take long enough to keep a queue waiting: the counter goes on meanwhile. */
  readonly letsCounterPass?: true;
  /** It is a synchronisation, or may become one: it also works on an empty catalog, and the server gets its time. */
  readonly isSync?: true;
}

/** What the worker does, which owns the local database. */
export interface WorkerAction<Call extends Signature> extends Columns {
  readonly by: 'worker';
  /** Once it has begun, nobody can cancel it. */
  readonly writes: boolean;
  /** It reads so much that it runs in a second worker, which only reads: nobody at the counter waits for it. */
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
