import { useEffect, useEffectEvent } from 'react';

const READ_MS = 8000;

/** Forgets an error that has been readable for a while when the user goes on. */
export function usePassingError(error: string, forget: () => void): void {
  const pass = useEffectEvent(forget);
  useEffect(() => {
    if (!error) return;
    const shownAt = performance.now();
    const goOn = (): void => {
      if (performance.now() - shownAt > READ_MS) pass();
    };
    window.addEventListener('keydown', goOn, { capture: true });
    window.addEventListener('pointerdown', goOn, { capture: true });
    return () => {
      window.removeEventListener('keydown', goOn, { capture: true });
      window.removeEventListener('pointerdown', goOn, { capture: true });
    };
  }, [error]);
}
