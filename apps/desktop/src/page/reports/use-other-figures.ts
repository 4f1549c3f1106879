import { useEffect, useEffectEvent } from 'react';

/** Reads the details again whenever the figures above them have changed. */
export function useOtherFigures(figures: unknown, readAgain: () => Promise<void>): void {
  const readNow = useEffectEvent(readAgain);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other figures are the sign.
  useEffect(() => {
    void readNow();
  }, [figures]);
}
