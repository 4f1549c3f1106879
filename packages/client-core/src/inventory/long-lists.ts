import { setImmediate } from 'node:timers/promises';

const SLICE_MS = 10;

/** Goes through the lines of a document, however many, without keeping a sale at the same till waiting. */
export async function mapInSlices<Item, Result>(
  items: readonly Item[],
  map: (item: Item, index: number) => Result | Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  let sliceEnd = performance.now() + SLICE_MS;
  for (const [index, item] of items.entries()) {
    if (performance.now() > sliceEnd) {
      await setImmediate();
      sliceEnd = performance.now() + SLICE_MS;
    }
    results.push(await map(item, index));
  }
  return results;
}
