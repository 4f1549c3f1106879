import type { KeyboardEvent } from 'react';
import { isComposing } from '../../controls/index.ts';

/**
 * The keys of the fields on a bill: up and down lead to the same field of the next line, Enter and Escape back to
 * the search, where the next product starts.
 */
export function moveOnBill(event: KeyboardEvent<HTMLElement>, leave: () => void): void {
  const field = event.target;
  if (!(field instanceof HTMLInputElement) || event.defaultPrevented || isComposing(event)) return;
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  if (event.key === 'Enter' || event.key === 'Escape') {
    event.preventDefault();
    leave();
    return;
  }
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const line = field.closest('li');
  if (!step || !line) return;
  event.preventDefault();
  const column = fieldsOf(line).indexOf(field);
  const lines = [...(line.parentElement?.children ?? [])].filter((each) => fieldsOf(each).length > 0);
  const next = lines[lines.indexOf(line) + step];
  if (next) fieldsOf(next)[Math.min(column, fieldsOf(next).length - 1)]?.focus();
  else if (step < 0) leave();
}

export function focusFirstField(bill: Element | null | undefined): boolean {
  const first = bill?.querySelector<HTMLInputElement>('li input:enabled');
  first?.focus();
  return Boolean(first);
}

function fieldsOf(line: Element): readonly HTMLInputElement[] {
  return [...line.querySelectorAll<HTMLInputElement>('input:enabled')];
}
