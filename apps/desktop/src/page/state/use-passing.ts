import { useEffect, useEffectEvent } from 'react';

const SHOWN_MS = 8000;

/** What lies over a place that goes on being used is forgotten by itself. An empty text tells nothing. */
export function usePassing(text: string, forget: () => void): void {
  const pass = useEffectEvent(forget);
  useEffect(() => {
    if (!text) return;
    const timer = setTimeout(() => pass(), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [text]);
}
