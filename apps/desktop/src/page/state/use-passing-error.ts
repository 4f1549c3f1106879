import { useEffect } from 'react';
import type { Desk } from './desk.ts';
import { useStore } from './store.ts';

const READ_MS = 8000;

/** Clears an error that has been readable for a while when the user goes on, unless it still needs an answer. */
export function usePassingError({ store, setError }: Desk, isKept: boolean): void {
  const error = useStore(store, (state) => state.error);
  useEffect(() => {
    if (!error || isKept) return;
    const shownAt = performance.now();
    const goOn = (): void => {
      if (performance.now() - shownAt > READ_MS) setError('');
    };
    window.addEventListener('keydown', goOn, { capture: true });
    window.addEventListener('pointerdown', goOn, { capture: true });
    return () => {
      window.removeEventListener('keydown', goOn, { capture: true });
      window.removeEventListener('pointerdown', goOn, { capture: true });
    };
  }, [error, isKept, setError]);
}
