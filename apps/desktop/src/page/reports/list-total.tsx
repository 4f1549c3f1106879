import { Sum, Sums } from '../controls/index.ts';

/** What a list comes to, also the rows that it doesn't show yet. */
export function ListTotal({ amount }: { readonly amount: number }) {
  return <Sums items={[{ label: '合计', value: <Sum amount={amount} />, isTotal: true }]} />;
}
