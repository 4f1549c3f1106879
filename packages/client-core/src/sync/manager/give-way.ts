import { setImmediate } from 'node:timers/promises';
import type { SyncCall } from './engine.ts';

/** Lets everybody pass who waits now. */
export async function letPass({ giveWay }: Pick<SyncCall, 'giveWay'>): Promise<void> {
  await giveWay?.(setImmediate());
}
