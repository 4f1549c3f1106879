import type { ScannerPreferences } from '@marwinto/shared/bridge';
import { type RefObject, useEffect, useRef } from 'react';

/** Keys of a scanner follow each other faster than any typist's. */
const KEY_GAP_MS = 50;
const SHORTEST_CODE = 6;

export interface ScanTarget {
  readonly scanner: ScannerPreferences;
  /** Remembers what all fields hold, and answers how to get back to it. */
  readonly remember: () => () => void;
  readonly onScan: (code: string) => void;
  /** Any key that writes something. */
  readonly onTyping: () => void;
}

/** Tells a scanner from a typist by the speed of the keys. */
export class ScanDetector {
  private code = '';
  private lastAt = 0;

  /** Answers "begins" for the first of what may become a code, and the code once it is complete. */
  read(
    key: string,
    at: number,
    suffixKey: string,
  ): 'begins' | 'goes on' | { readonly code: string } | undefined {
    const isFast = at - this.lastAt <= KEY_GAP_MS;
    if (key.length === 1) {
      this.code = isFast ? this.code + key : key;
      this.lastAt = at;
      return isFast && this.code.length > 1 ? 'goes on' : 'begins';
    }
    if (key === 'Shift') return undefined;
    const { code } = this;
    this.code = '';
    const isCode = key === suffixKey && isFast && code.length >= SHORTEST_CODE;
    return isCode ? { code } : undefined;
  }
}

/**
 * A scan goes to the search wherever the keyboard is: what its keys have written into another field is taken back.
 * Whoever types while nothing has the keyboard types into the search as well.
 */
export function useScans(search: RefObject<HTMLInputElement | null>, target: ScanTarget): void {
  const latest = useRef(target);
  useEffect(() => {
    latest.current = target;
  });

  useEffect(() => {
    const detector = new ScanDetector();
    let takeBack: (() => void) | undefined;

    function listen(event: KeyboardEvent): void {
      const field = search.current;
      // Another workspace, or a dialog that has its own fields.
      if (!field?.checkVisibility() || document.querySelector('dialog[open]')) return;
      if (event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return;
      const { scanner, remember, onScan, onTyping } = latest.current;
      const key = keyOf(event);
      if (key.length === 1) {
        onTyping();
        if (document.activeElement === document.body) field.focus();
      }
      if (scanner.mode !== 'keyboard_wedge') return;
      const heard = detector.read(key, event.timeStamp, scanner.suffixKey);
      if (heard === 'begins') takeBack = remember();
      if (typeof heard !== 'object') return;
      event.preventDefault();
      event.stopPropagation();
      takeBack?.();
      field.focus();
      onScan(heard.code);
      // Once the field shows the code: what is typed next replaces it.
      queueMicrotask(() => field.select());
    }

    // Before any field or button hears of the key that ends the code.
    window.addEventListener('keydown', listen, { capture: true });
    return () => window.removeEventListener('keydown', listen, { capture: true });
  }, [search]);
}

/** An input method that is on but not composing hides the figures of a code behind its own key. */
function keyOf({ key, code }: KeyboardEvent): string {
  if (key !== 'Process') return key;
  return /^(?:Digit|Numpad)(\d)$/.exec(code)?.[1] ?? key;
}
