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
  const stop = event.target;
  if (!(stop instanceof HTMLElement) || event.defaultPrevented || isComposing(event)) return;
  // React also passes on the keys of a dialog that was opened from here.
  const line = event.currentTarget.contains(stop) ? stop.closest('li') : null;
  if (!line || event.ctrlKey || event.metaKey || event.altKey) return;
  const column = isFillField(stop) ? 0 : stopsOf(line).indexOf(stop);
  if (column < 0) return;

  const isField = stop instanceof HTMLInputElement;
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (event.key === 'Escape' || (event.key === 'Enter' && isField)) {
    event.preventDefault();
    leave();
    if (event.key === 'Enter') closeLineOf(stop, bills);
  } else if (step) {
    event.preventDefault();
    const lines = [...(line.parentElement?.children ?? [])].filter((each) => stopsOf(each).length > 0);
    const next = lines[lines.indexOf(line) + step];
    if (next) stopsOf(next)[Math.min(column, stopsOf(next).length - 1)]?.focus();
    else if (step < 0) leave();
  }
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

/** Of two bills that stand below each other, the one of the scene comes first. */
export function focusFirstField(bill: Element | null | undefined, scene?: string): void {
  const lines = [...(bill?.querySelectorAll('li') ?? [])];
  const own = lines.filter((line) => line.querySelector(`[data-scene="${scene}"]`));
  [...own, ...lines]
    .map(stopsOf)
    .find(([first]) => first)?.[0]
    ?.focus();
}

/** Goes to the button that tells whom the bill is for. */
export function focusParty(bill: Element | null | undefined): void {
  bill?.querySelector<HTMLElement>('header [aria-haspopup="dialog"]')?.focus();
}

/** The field that fills in all sizes: whoever comes from elsewhere means one of them. */
function isFillField(field: Element): boolean {
  return field.closest('[data-fills]') !== null;
}

/** Where the keys stop on a line: its fields, or while its sizes are closed the name that opens them. */
export function stopsOf(line: Element): readonly HTMLElement[] {
  const inputs = [...line.querySelectorAll<HTMLElement>('input:enabled')];
  const fields = inputs.filter((field) => !isFillField(field));
  return fields.length > 0 ? fields : [...line.querySelectorAll<HTMLElement>('[aria-expanded="false"]')];
}
