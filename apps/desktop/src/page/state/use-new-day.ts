import { formatDate } from '@marwinto/shared/calendar';
import { useEffect, useEffectEvent } from 'react';
import { account } from '../account.ts';
import type { Till } from './till.ts';

const CLOCK_MS = 30_000;

/** Calls `read` once the till is in a new day. A window may stay open over night, and no news come while it is offline. */
export function useNewDay(till: Till, read: () => Promise<unknown>): void {
  const goOn = useEffectEvent(async () => {
    till.replace(await account.readTill());
    await read();
  });
  useEffect(() => {
    let day = formatDate(Date.now());
    const clock = setInterval(() => {
      const today = formatDate(Date.now());
      if (today === day) return;
      day = today;
      // The next refresh tells what is wrong.
      goOn().catch(() => undefined);
    }, CLOCK_MS);
    return () => clearInterval(clock);
  }, []);
}
