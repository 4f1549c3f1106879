import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import {
  bridgeFailureMessage,
  INVALID_OPERATION,
  PAGE_OPERATIONS,
  parseInput,
  presentArguments,
  type ShellServices,
} from '@marwinto/shared/bridge';
import { createCommandDiagnostics } from '../diagnostics/index.ts';
import type { CatalogClient } from './catalog-client.ts';

/** One request of the page: the operation's name and its arguments. */
export type Dispatch = (name: unknown, ...args: readonly unknown[]) => Promise<unknown>;

type Serve = (...args: readonly unknown[]) => Promise<unknown>;

/** Answers the page's requests from the table of operations, and refuses every other. */
export function createDispatcher(
  services: ShellServices,
  catalog: Pick<CatalogClient, 'pass'>,
  queueCommand = createCommandDiagnostics(),
): Dispatch {
  const rows = new Map<unknown, (typeof PAGE_OPERATIONS)[keyof typeof PAGE_OPERATIONS]>(
    Object.entries(PAGE_OPERATIONS),
  );
  return async (name, ...given) => {
    const row = rows.get(name);
    if (!row) throw new Error(INVALID_OPERATION);
    const known = name as keyof typeof PAGE_OPERATIONS;
    const runCommand = queueCommand(known);
    try {
      return await runCommand(async () => {
        const args = parseInput<readonly unknown[]>(row.input, presentArguments(given));
        const serve = services[known] as Serve | undefined;
        return serve ? await serve(...args) : await catalog.pass(known, args);
      });
    } catch (error) {
      recordSessionDiagnostic('bridge.request_failed', { action: known, error });
      const message = bridgeFailureMessage(error);
      throw error instanceof Error && error.message === message
        ? error
        : new Error(message, { cause: error });
    }
  };
}
