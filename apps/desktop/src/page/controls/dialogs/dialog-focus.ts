import type { KeyboardEvent } from 'react';

const FOCUSABLE = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]';

/** The elements that the Tab key leads to. */
export function tabStopsOf(place: Element): readonly HTMLElement[] {
  return [...place.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility(),
  );
}

/** Keeps Tab inside a modal dialog, whose key handler it is. */
export function trapDialogTabKey(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab') return;
  const dialog = event.currentTarget;
  const elements = tabStopsOf(dialog);
  const edge = event.shiftKey ? elements[0] : elements.at(-1);
  const isInside = dialog.contains(document.activeElement);
  if (edge && isInside && document.activeElement !== edge) return;
  event.preventDefault();
  const opposite = event.shiftKey ? elements.at(-1) : elements[0];
  opposite?.focus();
}
