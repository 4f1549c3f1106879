import type { CartLines } from '../../bills/index.ts';

/** A count as anybody at this computer can go on with it. */
export interface InventoryCheckDraft {
  readonly lines: CartLines;
  readonly remark: string;
  /** The request under which the count will be booked, whoever does it. */
  readonly requestId: string;
  /** Epoch milliseconds. */
  readonly updatedAt: number;
}

/** A count that somebody at this computer has booked. */
export interface BookedCheck {
  readonly requestId: string;
  readonly billNo: string;
  readonly productIds: readonly string[];
}

export type DraftStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

const PREFIX = 'marwinto.desktop.inventoryCheckDraft.v1:';
/** Booked counts are remembered up to this number. No count lies unfinished while more are booked. */
const MOST_BOOKED = 50;

/** One draft for all users of a shop at this computer. */
export function inventoryCheckDraftKey(tenantId: string, shopId: string): string {
  return PREFIX + (tenantId ? `${tenantId}:${shopId}` : 'default');
}

export function resolveStorage(storage?: DraftStorage): DraftStorage | undefined {
  return storage ?? globalThis.localStorage;
}

/** The stored draft, or null when there is none that can be read. */
export function loadInventoryCheckDraft(key: string, storage?: DraftStorage): InventoryCheckDraft | null {
  const draft = read(key, storage);
  if (typeof draft !== 'object' || draft === null || !('lines' in draft) || !Array.isArray(draft.lines)) {
    return null;
  }
  const { lines, remark, requestId, updatedAt } = {
    remark: '',
    requestId: '',
    updatedAt: Date.now(),
    ...draft,
  };
  return {
    lines: lines as CartLines,
    remark: typeof remark === 'string' ? remark : '',
    requestId: typeof requestId === 'string' ? requestId : '',
    updatedAt: typeof updatedAt === 'number' ? updatedAt : Date.now(),
  };
}

function read(key: string, storage?: DraftStorage): unknown {
  try {
    return JSON.parse(resolveStorage(storage)?.getItem(key) || 'null');
  } catch {
    return null;
  }
}

/** Stores the draft. When the browser's storage is full the count goes on without it. */
export function saveInventoryCheckDraft(
  key: string,
  { lines, remark, requestId }: Omit<InventoryCheckDraft, 'updatedAt'>,
  storage?: DraftStorage,
): void {
  if (lines.length === 0 && !remark.trim()) {
    clearInventoryCheckDraft(key, storage);
    return;
  }
  const draft: InventoryCheckDraft = { lines, remark, requestId, updatedAt: Date.now() };
  write(key, draft, storage);
}

export function clearInventoryCheckDraft(key: string, storage?: DraftStorage): void {
  try {
    resolveStorage(storage)?.removeItem(key);
  } catch {
    // A draft that can't be removed is overwritten by the next count.
  }
}

/** The booked counts of the draft's shop, the last one first. */
export function loadBookedChecks(key: string, storage?: DraftStorage): readonly BookedCheck[] {
  const booked = read(bookedKeyOf(key), storage);
  return Array.isArray(booked) ? booked : [];
}

/** Remembers a booked count, so that a colleague with the same count on the form doesn't book it again. */
export function noteBookedCheck(key: string, check: BookedCheck, storage?: DraftStorage): void {
  write(bookedKeyOf(key), [check, ...loadBookedChecks(key, storage)].slice(0, MOST_BOOKED), storage);
}

function bookedKeyOf(key: string): string {
  return `${key}:booked`;
}

function write(key: string, value: object, storage?: DraftStorage): void {
  try {
    resolveStorage(storage)?.setItem(key, JSON.stringify(value));
  } catch {
    // If the draft can't be stored, the next change tries again.
  }
}
