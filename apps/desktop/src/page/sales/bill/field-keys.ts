import type { KeyboardEvent } from 'react';
import { isComposing } from '../../controls/index.ts';
import type { BillModel } from '../desk/bill-model.ts';
import { summarizeCartLine } from '../totals/index.ts';

/**
 * The keys of the fields on a bill: up and down lead to the same field of the next line, Enter and Escape back to
 * the search, where the next product starts.
 */
export function moveOnBill(
  event: KeyboardEvent<HTMLElement>,
  bills: readonly BillModel[],
  leave: () => void,
): void {
  const field = event.target;
  if (!(field instanceof HTMLInputElement) || event.defaultPrevented || isComposing(event)) return;
  // React also passes on the keys of a dialog that was opened from here.
  if (!event.currentTarget.contains(field)) return;
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  if (event.key === 'Enter' || event.key === 'Escape') {
    event.preventDefault();
    leave();
    if (event.key === 'Enter') closeLineOf(field, bills);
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

/** A line whose sizes are filled in shows them in short, so that the bill stays in sight. */
function closeLineOf(field: Element, bills: readonly BillModel[]): void {
  const { scene, product = '' } =
    field.closest('li')?.querySelector<HTMLElement>('[data-product]')?.dataset ?? {};
  const bill = bills.find((each) => each.scene === scene);
  bill?.editLine(product, (line) =>
    line.expanded && summarizeCartLine(line).totalQty > 0 ? { ...line, expanded: false } : line,
  );
}

/** Enter in a field of the foot leads to the corner, where it ends the work. */
export function leadToCorner(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Enter' || event.ctrlKey || event.metaKey || isComposing(event)) return;
  event.preventDefault();
  event.currentTarget.closest('main')?.querySelector<HTMLElement>('[data-corner]')?.focus();
}

export function focusFirstField(bill: Element | null | undefined): boolean {
  const first = bill?.querySelector<HTMLInputElement>('li input:enabled');
  first?.focus();
  return Boolean(first);
}

/** Goes to the button that tells whom the bill is for. */
export function focusParty(bill: Element | null | undefined): void {
  bill?.querySelector<HTMLElement>('header [aria-haspopup="dialog"]')?.focus();
}

function fieldsOf(line: Element): readonly HTMLInputElement[] {
  return [...line.querySelectorAll<HTMLInputElement>('input:enabled')];
}
