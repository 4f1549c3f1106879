import type { AccountBridge, AccountEvents } from '@marwinto/shared/bridge';
import { application } from './desktop.ts';

/** The application's operations. A failed one rejects with an error for `formatDesktopFriendlyError`. */
export const account: AccountBridge = new Proxy({} as AccountBridge, {
  get:
    (_, operation) =>
    (...args: readonly unknown[]) =>
      application().request('account', String(operation), ...args),
});

/** Calls the listener for each such event of the application, until the returned function is called. */
export function onAccountEvent<Name extends keyof AccountEvents>(
  name: Name,
  listener: (payload: AccountEvents[Name]) => void,
): () => void {
  return application().on(name, (payload) => listener(payload as AccountEvents[Name]));
}
