import type { openShop } from '@marwinto/client-core/conflicts/testing';
import { expect, vi } from 'vitest';

export type Shop = Awaited<ReturnType<typeof openShop>>;

/** When the first till pushes: before the second one begins, or between the pull and the push of that one. */
export const MOMENTS = ['before', 'during'] as const;

/** Lets both tills push what they have done without knowing of each other. */
export async function pushInTurn({ one, other }: Shop, moment: (typeof MOMENTS)[number]): Promise<void> {
  if (moment === 'before') await one.sync();
  else other.beforePush = () => one.sync();
  await other.sync();
}

/** The server stores what a till pushes, and the till never hears of it. */
export async function loseAnswer({ till, manager }: Shop['one']): Promise<void> {
  const push = till.sync.push.bind(till.sync);
  const lost = vi.spyOn(till.sync, 'push').mockImplementationOnce(async (...request) => {
    await push(...request);
    throw new Error('fetch failed');
  });
  await expect(manager.sync()).rejects.toThrow('fetch failed');
  lost.mockRestore();
}
