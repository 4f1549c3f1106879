import { HIDDEN_VALUE } from '@marwinto/shared/access';
import { Money, type MoneyProps } from './money.tsx';

/** A sum that the user may not see is null. */
export function Sum({ amount, ...look }: Omit<MoneyProps, 'children'>) {
  return (
    <Money {...look} amount={amount}>
      {amount === null ? HIDDEN_VALUE : undefined}
    </Money>
  );
}
