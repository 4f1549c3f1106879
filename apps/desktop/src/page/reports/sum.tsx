import { Money, type MoneyProps } from '../controls/index.ts';

/** Stands for what the user may not see. */
export const HIDDEN = '****';

/** A sum that the user may not see is null. */
export function Sum({ amount, ...look }: Omit<MoneyProps, 'children'>) {
  return (
    <Money {...look} amount={amount}>
      {amount === null ? HIDDEN : undefined}
    </Money>
  );
}
