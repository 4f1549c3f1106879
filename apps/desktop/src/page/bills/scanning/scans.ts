import type { ScannerPreferences } from '@marwinto/shared/bridge';
import { type RefObject, useEffect, useRef } from 'react';

/** Keys of a scanner follow each other faster than any typist's. */
const SCANNED_KEY_MS = 60;
/** After a longer pause something new begins, unless a scanner has stumbled in the middle of a code. */
const LONGEST_PAUSE_MS = 150;
const LONGEST_STUMBLE_MS = 500;
const SHORTEST_RUN = 3;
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
  private stumbles = 0;
  private lastAt = 0;

  /** Answers "begins" for the first key of what may become a code, and the code once it is complete. */
  read(key: string, at: number, suffixKey: string): 'begins' | { readonly code: string } | undefined {
    if (key === 'Shift') return undefined;
    const goesOn = this.goesOn(at - this.lastAt);
    const { code, stumbles } = this;
    this.lastAt = at;
    if (key.length === 1) {
      this.code = goesOn ? code + key : key;
      if (!goesOn) this.stumbles = 0;
      return goesOn ? undefined : 'begins';
    }
    this.code = '';
    const isScanned = goesOn && code.length >= SHORTEST_CODE && stumbles <= code.length / 3;
    return key === suffixKey && isScanned ? { code } : undefined;
  }

  private goesOn(pause: number): boolean {
    if (this.code === '') return false;
    if (pause <= SCANNED_KEY_MS) return true;
    this.stumbles += 1;
    const isInRun = this.code.length >= SHORTEST_RUN && this.stumbles < SHORTEST_RUN;
    return pause <= (isInRun ? LONGEST_STUMBLE_MS : LONGEST_PAUSE_MS);
  }
}

/**
 * A scan goes to the search wherever the keyboard is: what its keys have written into another field is taken back.
 * Whoever types while no field has the keyboard types into the search as well.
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
        if (key !== ' ' && !isWritable(document.activeElement)) field.focus();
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

function isWritable(element: Element | null): boolean {
  return element?.matches('input, textarea, select') ?? false;
}

/** An input method that is on but not composing hides the figures of a code behind its own key. */
function keyOf({ key, code }: KeyboardEvent): string {
  if (key !== 'Process') return key;
  return /^(?:Digit|Numpad)(\d)$/.exec(code)?.[1] ?? key;
}
