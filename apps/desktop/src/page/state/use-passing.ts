import { useEffect, useEffectEvent } from 'react';

const SHOWN_MS = 8000;

/** Forgets a message after some seconds, because it covers a place that is in use. An empty text starts no clock. */
export function usePassing(text: string, forget: () => void): void {
  const pass = useEffectEvent(forget);
  useEffect(() => {
    if (!text) return;
    const timer = setTimeout(() => pass(), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [text]);
}
