import { useEffect } from 'react';
import type { Desk } from './desk.ts';
import { useStore } from './store.ts';

const READ_MS = 8000;

/** An error that was there long enough to be read goes with whatever is done next. One that still has to be seen to is kept. */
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
