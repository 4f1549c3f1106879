import { validateSingleDocumentSettlementInput } from '@marwinto/shared/finance';
import { formatAmountFixed } from '@marwinto/shared/money';
import { useState } from 'react';
import { Button, Field, Notice, NumberInput, RecordActions } from '../../controls/index.ts';
import { FormRequestId } from '../desk/request-id.ts';
import { useOnce } from '../desk/store.ts';

export interface DocumentSettlementFormProps {
  readonly direction: 'receipt' | 'payment';
  readonly unpaid: number;
  readonly retail: boolean | undefined;
  readonly disabled: boolean;
  /** A retry keeps the request: the money is booked once. */
  readonly onSubmit: (amount: number, clientRequestId: string) => void;
}

/** Collects or pays what is open on one bill. It starts afresh with each bill and each open amount, by its key. */
export function DocumentSettlementForm(props: DocumentSettlementFormProps) {
  const { direction, unpaid, retail, disabled, onSubmit } = props;
  const [amount, setAmount] = useState<number | null>(null);
  const [problem, setProblem] = useState('');
  const request = useOnce(() => new FormRequestId());
  const isReceipt = direction === 'receipt';
  const label = isReceipt ? '本次收款金额' : '本次付款金额';

  function submit(): void {
    if (disabled) return;
    const verdict = validateSingleDocumentSettlementInput({
      direction,
      amount: amount ?? unpaid,
      maxUnpaidAmount: unpaid,
      retailMode: retail,
    });
    setProblem(verdict.ok ? '' : verdict.message);
    if (verdict.ok) onSubmit(amount ?? unpaid, request.current);
  }

  const whole = isReceipt ? '现金收齐余款' : '现金付清余款';
  const part = isReceipt ? '确认现金收款' : '确认现金付款';
  return (
    <>
      <Notice tone="error">{problem}</Notice>
      <RecordActions onSubmit={submit}>
        <Field label={label}>
          <NumberInput
            aria-label={label}
            placeholder={formatAmountFixed(unpaid)}
            value={amount}
            disabled={disabled}
            onChange={(next) => {
              setAmount(next);
              setProblem('');
            }}
            onClear={() => setAmount(null)}
          />
        </Field>
        <Button type="submit" disabled={disabled}>
          {amount === null ? `${whole} ${formatAmountFixed(unpaid)} 元` : part}
        </Button>
      </RecordActions>
    </>
  );
}
