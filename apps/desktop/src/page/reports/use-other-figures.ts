import { useEffect, useEffectEvent } from 'react';

/** Once the figures above are others, so is what they are made of. */
export function useOtherFigures(figures: unknown, readAgain: () => Promise<void>): void {
  const readNow = useEffectEvent(readAgain);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other figures are the sign.
  useEffect(() => {
    void readNow();
  }, [figures]);
}
