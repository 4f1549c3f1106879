import { type AccountBridge, bridgeFailureMessage } from '@marwinto/shared/bridge';
import { createCommandDiagnostics } from '../diagnostics/index.ts';
import { INVALID_OPERATION, type Operation, parseInput, type Served } from './operation.ts';

/** One request of the page: the operation's name and its arguments. */
export type Dispatch = (action: unknown, ...args: readonly unknown[]) => Promise<unknown>;

type AnyOperation = Operation<readonly unknown[], unknown>;

/** Answers the page's requests from the table of operations, and refuses every other. */
export function createDispatcher(
  operations: Served<AccountBridge>,
  queueCommand = createCommandDiagnostics(),
): Dispatch {
  const table = new Map<unknown, AnyOperation>(
    Object.entries(operations as unknown as Readonly<Record<string, AnyOperation>>),
  );
  return async (action, ...given) => {
    const operation = table.get(action);
    if (!operation) throw new Error(INVALID_OPERATION);
    const runCommand = queueCommand(String(action));
    try {
      return await runCommand(async () => {
        const args = parseInput(operation.input, presentArguments(given));
        return await operation.serve(...args);
      });
    } catch (error) {
      const message = bridgeFailureMessage(error);
      throw error instanceof Error && error.message === message
        ? error
        : new Error(message, { cause: error });
    }
  };
}

/** What the page leaves out arrives as null. Within a record null stays: there it clears a value. */
function presentArguments(given: readonly unknown[]): readonly unknown[] {
  const args = given.map((argument) => argument ?? undefined);
  const last = args.findLastIndex((argument) => argument !== undefined);
  return args.slice(0, last + 1);
}
