import type { TillState } from '@marwinto/shared/bridge';
import type { Store } from '../store.ts';

/** The state of the till, which all screens share. The application sends it after each write and synchronisation. */
export type Till = Store<TillState>;

/** Makes one value for each till, for what several workspaces share, such as a form that two of them have a tab for. */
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

/** Names the changes on this device that the server doesn't have yet. Empty when it has all. */
export function namePending(till: TillState): string {
  const { pendingSales, pendingMasterData, pendingPurchases, pendingInventory, pendingFinance } = till;
  if (till.pendingDocuments > 0) return `待同步 ${till.pendingDocuments} 笔`;
  const rows = pendingSales + pendingMasterData + pendingPurchases + pendingInventory + pendingFinance;
  return rows > 0 ? '有改动待同步' : '';
}

let defaultUnit: string | undefined;

/** The unit of goods that have none of their own. Every screen reads it here, so that no record carries it. */
export function readDefaultUnit(): string | undefined {
  return defaultUnit;
}

export function setDefaultUnit(unit: string | undefined): void {
  defaultUnit = unit;
}
