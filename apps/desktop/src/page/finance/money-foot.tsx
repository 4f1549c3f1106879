import { amountText } from '@marwinto/shared/money';
import { formatPaymentMethodLabel } from '@marwinto/shared/vocabulary';
import type { KeyboardEvent, ReactNode } from 'react';
import { Choice, Gauge, Money, NumberInput, Settle, Total } from '../controls/index.ts';

export interface MoneyFootProps {
  /** The bill in hand. Its corner goes with it, so that the keys go on where the next bill begins. */
  readonly bill: string;
  readonly label: string;
  readonly action: string;
  readonly amountLabel: string;
  readonly amountNote?: string;
  readonly amountId: string;
  readonly amount: number | null;
  readonly onAmount: (amount: number | null) => void;
  readonly methods: readonly string[];
  readonly method: string;
  readonly onMethod: (method: string) => void;
  readonly disabled?: boolean;
  /** True while something is missing, to which the corner leads then. */
  readonly isWaiting: boolean;
  readonly onSubmit: () => void;
  readonly before: ReactNode;
  readonly after: ReactNode;
}

/** The fields of a bill of money, and the corner that books it. */
export function MoneyFoot(props: MoneyFootProps) {
  const { bill, label, action, amountLabel, amountNote, amountId, amount, onAmount } = props;
  const { methods, method, onMethod, disabled = false, isWaiting, onSubmit, before, after } = props;
  return (
    <Settle
      label={label}
      total={
        <Total
          key={bill}
          label={label}
          figure={<Money amount={amount ?? 0} />}
          action={action}
          disabled={disabled}
          isWaiting={isWaiting}
          onKeyDown={(event) => {
            if (isWaiting && isFigure(event)) document.getElementById(amountId)?.focus();
          }}
          onClick={onSubmit}
          {...(!isWaiting && !disabled && { keys: 'Ctrl Enter' })}
        />
      }
    >
      {before}
      <Gauge label={amountLabel} note={amountNote}>
        <NumberInput
          id={amountId}
          placeholder="0.00"
          value={amount}
          format={amountText}
          onChange={onAmount}
          onClear={() => onAmount(null)}
        />
      </Gauge>
      {after}
      <Choice
        look="keys"
        label="支付方式"
        full
        options={methods.map((value) => ({ value, label: formatPaymentMethodLabel(value) }))}
        value={method}
        onChange={onMethod}
      />
    </Settle>
  );
}

/** Figures that are typed where there is nothing to count begin the amount. */
export function isFigure({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return /^\d$/.test(key) && !ctrlKey && !metaKey && !altKey;
}
