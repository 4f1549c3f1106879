import type { CartLines } from '../../bills/index.ts';

/** A count as anybody at this computer can go on with it. */
export interface InventoryCheckDraft {
  readonly lines: CartLines;
  readonly remark: string;
  /** Epoch milliseconds. */
  readonly updatedAt: number;
}

export type DraftStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

const PREFIX = 'marwinto.desktop.inventoryCheckDraft.v1:';

/** One draft for all users of a shop at this computer. */
export function inventoryCheckDraftKey(tenantId: string, shopId: string): string {
  return PREFIX + (tenantId ? `${tenantId}:${shopId}` : 'default');
}

export function resolveStorage(storage?: DraftStorage): DraftStorage | undefined {
  return storage ?? globalThis.localStorage;
}

/** Without a draft that can be read, none. */
export function loadInventoryCheckDraft(key: string, storage?: DraftStorage): InventoryCheckDraft | null {
  try {
    const draft: unknown = JSON.parse(resolveStorage(storage)?.getItem(key) || 'null');
    if (typeof draft !== 'object' || draft === null || !('lines' in draft) || !Array.isArray(draft.lines)) {
      return null;
    }
    const { lines, remark, updatedAt } = { remark: '', updatedAt: Date.now(), ...draft };
    return {
      lines: lines as CartLines,
      remark: typeof remark === 'string' ? remark : '',
      updatedAt: typeof updatedAt === 'number' ? updatedAt : Date.now(),
    };
  } catch {
    return null;
  }
}

/** The count goes on without it when the browser's storage is full. */
export function saveInventoryCheckDraft(
  key: string,
  { lines, remark }: Pick<InventoryCheckDraft, 'lines' | 'remark'>,
  storage?: DraftStorage,
): void {
  if (lines.length === 0 && !remark.trim()) {
    clearInventoryCheckDraft(key, storage);
    return;
  }
  const draft: InventoryCheckDraft = { lines, remark, updatedAt: Date.now() };
  try {
    resolveStorage(storage)?.setItem(key, JSON.stringify(draft));
  } catch {
    // The next change tries again.
  }
}

export function clearInventoryCheckDraft(key: string, storage?: DraftStorage): void {
  try {
    resolveStorage(storage)?.removeItem(key);
  } catch {
    // What can't be removed is overwritten by the next count.
  }
}
