import type { ScannerPreferences } from '@marwinto/shared/bridge';
import { type RefObject, useEffect, useEffectEvent } from 'react';
import { isTextField, rememberValue } from './field-value.ts';
import { ScanDetector } from './scan-detector.ts';

/**
 * Goods that are scanned into a form change nothing: the field gets back what it held, and the key
 * that ends the code submits no form and presses no button. A field that wants what is scanned has `data-scan`, and a
 * search, which looks for it at once, `data-scan="search"`; a form that knows where it belongs takes it with `onScan`.
 * `place` is one of the workspace, whose dialogs are guarded as well.
 */
export function useScanGuard(
  place: RefObject<HTMLElement | null>,
  readScanner: () => ScannerPreferences | undefined,
  onScan?: (code: string) => void,
): void {
  const take = useEffectEvent((code: string) => onScan?.(code));
  const suffixKey = useEffectEvent(() => readScanner()?.suffixKey ?? 'Enter');
  useEffect(() => {
    const detector = new ScanDetector();
    let field: EventTarget | null = null;
    let takeBack: (() => void) | undefined;

    function listen(event: KeyboardEvent): void {
      const { target, key, timeStamp } = event;
      if (!place.current || !isWithin(place.current, target as Element) || event.isComposing) return;
      if (event.ctrlKey || event.metaKey || event.altKey) return;
      const heard = detector.read(key, timeStamp, suffixKey());
      if (heard === 'begins') {
        field = target;
        takeBack = rememberValue(target as Element);
      }
      if (typeof heard !== 'object') return;
      const wanted = isTextField(target) ? target.dataset.scan : undefined;
      if (field === target && wanted === 'search') return;
      event.preventDefault();
      event.stopPropagation();
      if (field !== target || wanted) return;
      takeBack?.();
      take(heard.code);
    }

    window.addEventListener('keydown', listen, { capture: true });
    return () => window.removeEventListener('keydown', listen, { capture: true });
  }, [place]);
}

function isWithin(place: Element, target: Element): boolean {
  if (place.parentElement?.contains(target)) return true;
  return target.closest('dialog') !== null && place.checkVisibility();
}
