import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

const MARGIN = 800;

/**
 * Whether the line around an element is in sight or will be soon. A bill of hundreds of open lines then holds no
 * more fields than a short one. The line that has the keyboard, or gets it next, always counts.
 */
export function useNearby(isWanted: boolean): {
  readonly marker: RefObject<HTMLElement | null>;
  readonly isNearby: boolean;
} {
  const marker = useRef<HTMLElement>(null);
  const [isNearby, setIsNearby] = useState(isWanted);
  // A line that the keys go to is drawn until they are there. By then it is in sight.
  if (isWanted && !isNearby) setIsNearby(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new line is measured.
  useLayoutEffect(() => {
    const line = marker.current?.closest('li');
    const list = line?.parentElement;
    if (!line || !list) return;
    // Lines in sight are drawn together with the bill that is opened, not a frame later.
    if (!isNearby && line.dataset.open && isInSight(line.getBoundingClientRect(), list)) setIsNearby(true);
    return watcherOf(list).watch(line, setIsNearby);
  }, []);

  return { marker, isNearby };
}

const watchers = new WeakMap<Element, LineWatcher>();

function watcherOf(list: Element): LineWatcher {
  const watcher = watchers.get(list) ?? new LineWatcher(list);
  watchers.set(list, watcher);
  return watcher;
}

type Tell = (isNearby: boolean) => void;

/** Tells the lines of a list when they come near: those in sight at once, the others one in each frame. */
class LineWatcher {
  private readonly lines = new Map<Element, Tell>();
  private readonly coming = new Set<Element>();
  private readonly list: Element;
  private readonly observer: IntersectionObserver;
  private frame = 0;

  constructor(list: Element) {
    this.list = list;
    this.observer = new IntersectionObserver((entries) => this.note(entries), {
      root: list,
      rootMargin: `${MARGIN}px 0px`,
    });
  }

  watch(line: Element, tell: Tell): () => void {
    this.lines.set(line, tell);
    this.observer.observe(line);
    return () => {
      this.observer.unobserve(line);
      this.lines.delete(line);
      this.coming.delete(line);
    };
  }

  private note(entries: readonly IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting, boundingClientRect } of entries) {
      this.coming.delete(target);
      if (isIntersecting && !isInSight(boundingClientRect, this.list)) this.coming.add(target);
      else this.lines.get(target)?.(isIntersecting || target.contains(document.activeElement));
    }
    if (this.coming.size > 0 && this.frame === 0) this.tellNext();
  }

  private tellNext(): void {
    const [next] = this.coming;
    this.frame = next ? requestAnimationFrame(() => this.tellNext()) : 0;
    if (!next) return;
    this.coming.delete(next);
    this.lines.get(next)?.(true);
  }
}

function isInSight(line: DOMRectReadOnly, list: Element): boolean {
  const { top, bottom } = list.getBoundingClientRect();
  return line.bottom > top && line.top < bottom;
}
