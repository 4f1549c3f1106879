import type { CatalogView } from '@marwinto/shared/bridge';

/** What every answer says anew of the till: that one of them is absent says something too. */
const TILL_FIELDS = [
  'pendingRetailCheckout',
  'recoveredRetail',
  'acknowledgedRetail',
  'confirmedRetailMode',
  'confirmedPointsVisible',
] as const satisfies readonly (keyof CatalogView)[];

/** A workspace's view after another answer: lists stay until an answer brings them again. */
export function mergeCatalogView(previous: CatalogView | undefined, answer: CatalogView): CatalogView {
  const kept: { -readonly [Field in keyof CatalogView]?: CatalogView[Field] } = { ...previous };
  for (const field of TILL_FIELDS) delete kept[field];
  // These two belong to the one call that answered them.
  const { receipt: _, savedProduct: __, ...lists } = answer;
  return { ...kept, ...lists };
}

/** The records of this device that the server doesn't have yet. */
export function countPending(view: CatalogView): number {
  const { pendingSales, pendingMasterData, pendingPurchases, pendingInventory, pendingFinance } = view;
  return pendingSales + pendingMasterData + pendingPurchases + pendingInventory + pendingFinance;
}
