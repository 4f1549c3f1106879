import { Sum, Sums } from '../controls/index.ts';

/** The total of a list, also of the rows that it doesn't show yet. */
export function ListTotal({ amount }: { readonly amount: number }) {
  return <Sums items={[{ label: '合计', value: <Sum amount={amount} />, isTotal: true }]} />;
}
