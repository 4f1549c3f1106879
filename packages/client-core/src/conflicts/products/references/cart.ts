/** Ids that a merge has replaced, and that an unfinished bill must replace too. */
export interface RewireCartMap {
  readonly skuBusinessIdMap?: ReadonlyMap<string, string>;
  readonly productBusinessIdMap?: ReadonlyMap<string, string>;
  readonly partnerIdMap?: ReadonlyMap<string, string>;
}

type RewireCartHandler = (cartMaps: readonly RewireCartMap[]) => void;

let handler: RewireCartHandler | undefined;

/** Sets the handler, of which there is only one at a time. */
export function setRewireCartHandler(next: RewireCartHandler | undefined): void {
  handler = next;
}

export function applyRewireCartMaps(cartMaps: readonly RewireCartMap[]): void {
  if (cartMaps.length > 0) handler?.(cartMaps);
}
