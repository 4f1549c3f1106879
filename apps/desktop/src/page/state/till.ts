import type { TillState } from '@marwinto/shared/bridge';
import type { Store } from './store.ts';

/** How the till stands, for every screen alike. The application tells it after each write and synchronisation. */
export type Till = Store<TillState>;

/** Makes one value for each till: what several workspaces show alike, such as a form that two of them have a tab for. */
export function oncePerTill<Value, Options>(
  create: (till: Till, options: Options) => Value,
): (till: Till, options: Options) => Value {
  const made = new WeakMap<Till, { readonly value: Value }>();
  return (till, options) => {
    const kept = made.get(till) ?? { value: create(till, options) };
    made.set(till, kept);
    return kept.value;
  };
}

/** What of this device the server doesn't have yet, in a shopkeeper's words. Empty: it has everything. */
export function namePending(till: TillState): string {
  const { pendingSales, pendingMasterData, pendingPurchases, pendingInventory, pendingFinance } = till;
  if (till.pendingDocuments > 0) return `待同步 ${till.pendingDocuments} 笔`;
  const rows = pendingSales + pendingMasterData + pendingPurchases + pendingInventory + pendingFinance;
  return rows > 0 ? '有改动待同步' : '';
}

let defaultUnit: string | undefined;

/** What goods are counted in that have no unit of their own: the same on every screen, so that no record carries it. */
export function readDefaultUnit(): string | undefined {
  return defaultUnit;
}

export function setDefaultUnit(unit: string | undefined): void {
  defaultUnit = unit;
}
