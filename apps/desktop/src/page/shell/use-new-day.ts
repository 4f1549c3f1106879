import { formatDate } from '@marwinto/shared/calendar';
import { useEffect, useEffectEvent } from 'react';

const CLOCK_MS = 30_000;

/** Tells when a new day has begun. A window may stay open over night, and no news come while it is offline. */
export function useNewDay(onNewDay: () => void): void {
  const tell = useEffectEvent(onNewDay);
  useEffect(() => {
    let day = formatDate(Date.now());
    const clock = setInterval(() => {
      const today = formatDate(Date.now());
      if (today === day) return;
      day = today;
      tell();
    }, CLOCK_MS);
    return () => clearInterval(clock);
  }, []);
}
