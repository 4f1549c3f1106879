export type CommandEvent = {
  /** Counts the commands of an instance from 1 on. */
  readonly id: number;
  readonly action: string;
} & (
  | { readonly phase: 'started'; readonly queuedMs: number }
  | { readonly phase: 'completed'; readonly elapsedMs: number }
  | {
      readonly phase: 'failed';
      readonly elapsedMs: number;
      readonly code: unknown;
      readonly status: unknown;
    }
);

/** Runs the work of a command, and notes its times. */
export type RunCommand = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** Notes how long each command waited and ran, but none of its content. */
export function createCommandDiagnostics(
  emit: (event: CommandEvent) => void = () => undefined,
): (action: string) => RunCommand {
  let lastId = 0;
  return (action) => {
    const command = { id: ++lastId, action };
    const queuedAt = performance.now();
    return async (work) => {
      const startedAt = performance.now();
      emit({ ...command, phase: 'started', queuedMs: Math.round(startedAt - queuedAt) });
      const elapsed = () => Math.round(performance.now() - startedAt);
      try {
        const result = await work();
        emit({ ...command, phase: 'completed', elapsedMs: elapsed() });
        return result;
      } catch (error) {
        const { code, status } = Object(error);
        emit({ ...command, phase: 'failed', elapsedMs: elapsed(), code, status });
        throw error;
      }
    };
  };
}
