import { type ReactNode, useLayoutEffect, useRef } from 'react';
import styles from './app-shell.module.css';

/** Whoever has just moved or pressed the mouse is about to click what he has seen. */
const RESTING_MS = 500;

/**
 * The line over the workspace, for several messages. It grows and shrinks only while the mouse rests: the workspace moves
 * along, and a click would meet another button, or the next customer.
 */
export function BannerLine({ children }: { readonly children: ReactNode }) {
  const line = useRef<HTMLDivElement>(null);
  const messages = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    let resting: ReturnType<typeof setTimeout> | undefined;
    const fit = (): void => {
      if (resting !== undefined || !line.current || !messages.current) return;
      line.current.style.height = `${messages.current.offsetHeight}px`;
    };
    const wait = (): void => {
      clearTimeout(resting);
      resting = setTimeout(() => {
        resting = undefined;
        fit();
      }, RESTING_MS);
    };
    fit();
    // Called before the change is drawn.
    const observer = new ResizeObserver(fit);
    if (messages.current) observer.observe(messages.current);
    const kinds = ['pointermove', 'pointerdown'] as const;
    for (const kind of kinds) window.addEventListener(kind, wait, { capture: true });
    return () => {
      observer.disconnect();
      clearTimeout(resting);
      for (const kind of kinds) window.removeEventListener(kind, wait, { capture: true });
    };
  }, []);

  return (
    <div ref={line} className={styles.bannerLine}>
      <div ref={messages} className={styles.banners}>
        {children}
      </div>
    </div>
  );
}
