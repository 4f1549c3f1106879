export type CommandEvent = {
  /** 1 for the first command of an instance. */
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

/** Called when the command starts, with its work. */
export type RunCommand = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** Tells how long each command waited and ran, and nothing of what it was about. */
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
