import { setImmediate } from 'node:timers/promises';
import type { SyncCall } from './engine.ts';

/** Lets all work run that waits for the database now. */
export async function letPass({ giveWay }: Pick<SyncCall, 'giveWay'>): Promise<void> {
  await giveWay?.(setImmediate());
}
