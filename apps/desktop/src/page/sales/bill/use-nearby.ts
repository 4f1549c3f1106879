import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

const MARGIN = 800;

/**
 * Whether the line around an element is in sight or will be soon. A bill of hundreds of open lines then holds no
 * more fields than a short one. The line that has the keyboard always counts.
 */
export function useNearby(): { readonly marker: RefObject<HTMLElement | null>; readonly isNearby: boolean } {
  const marker = useRef<HTMLElement>(null);
  const [isNearby, setIsNearby] = useState(false);

  useLayoutEffect(() => {
    const line = marker.current?.closest('li');
    const list = line?.parentElement;
    if (!line || !list) return;
    const { top, bottom } = line.getBoundingClientRect();
    const frame = list.getBoundingClientRect();
    setIsNearby(bottom > frame.top - MARGIN && top < frame.bottom + MARGIN);
    const observer = new IntersectionObserver(
      (entries) => setIsNearby(entries.at(-1)?.isIntersecting || line.contains(document.activeElement)),
      { root: list, rootMargin: `${MARGIN}px 0px` },
    );
    observer.observe(line);
    return () => observer.disconnect();
  }, []);

  return { marker, isNearby };
}
