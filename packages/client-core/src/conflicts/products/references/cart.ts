/** Ids that were replaced in a merge: whoever holds a bill in the making should follow them. */
export interface RewireCartMap {
  readonly skuBusinessIdMap?: ReadonlyMap<string, string>;
  readonly productBusinessIdMap?: ReadonlyMap<string, string>;
  readonly partnerIdMap?: ReadonlyMap<string, string>;
}

type RewireCartHandler = (cartMaps: readonly RewireCartMap[]) => void;

let handler: RewireCartHandler | undefined;

/** One at a time. */
export function setRewireCartHandler(next: RewireCartHandler | undefined): void {
  handler = next;
}

export function applyRewireCartMaps(cartMaps: readonly RewireCartMap[]): void {
  if (cartMaps.length > 0) handler?.(cartMaps);
}
