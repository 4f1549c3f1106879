import { Bar, Money, Sheet } from '../../controls/index.ts';
import { Hint } from '../hint.tsx';

export interface Share {
  readonly id: string;
  readonly name: string;
  readonly amount: number;
}

export interface SharesProps {
  readonly label: string;
  readonly shares: readonly Share[];
  /** The longest bar, which may stand in another table. */
  readonly largest: number;
  readonly open?: string | undefined;
  /** Shows what stands behind a sum. */
  readonly onOpen?: (id: string) => void;
  /** Stands in place of an empty table. */
  readonly empty: string;
}

/** The share of each seller or payment method. */
export function Shares({ label, shares, largest, open, onOpen, empty }: SharesProps) {
  if (shares.length === 0) return <Hint>{empty}</Hint>;
  return (
    <Sheet label={label} look="large" hasBars>
      <tbody>
        {shares.map(({ id, name, amount }) => (
          <tr key={id} aria-selected={onOpen && id === open}>
            <th scope="row">
              {onOpen ? (
                <button type="button" aria-expanded={id === open} onClick={() => onOpen(id)}>
                  {name}
                </button>
              ) : (
                name
              )}
            </th>
            <td data-kind="bar">
              <Bar share={amount / largest} />
            </td>
            <td>
              <Money amount={amount} />
            </td>
          </tr>
        ))}
      </tbody>
    </Sheet>
  );
}
