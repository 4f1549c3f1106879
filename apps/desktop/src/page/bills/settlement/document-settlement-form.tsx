import { validateSingleDocumentSettlementInput } from '@marwinto/shared/finance';
import { formatAmountCompact, formatAmountFixed } from '@marwinto/shared/money';
import { use, useRef, useState } from 'react';
import {
  Button,
  ConfirmationContext,
  Field,
  Notice,
  NumberInput,
  type NumberInputProps,
  RecordActions,
} from '../../controls/index.ts';
import { FormRequestId } from '../../state/index.ts';
import { confirmSettlement, type SettledPartner } from './confirm-settlement.ts';

export interface DocumentSettlementFormProps {
  readonly direction: 'receipt' | 'payment';
  /** Whose bill it is: what he owes at all is looked at before any money is booked. */
  readonly partner: SettledPartner;
  readonly unpaid: number;
  readonly retail: boolean | undefined;
  readonly disabled: boolean;
  /** A retry keeps the request: the money is booked once. */
  readonly onSubmit: (amount: number, clientRequestId: string) => void;
}

export interface DocumentSettlement {
  readonly label: string;
  /** Of the field for the amount; an empty one stands for all that is open. */
  readonly field: NumberInputProps;
  readonly action: string;
  readonly problem: string;
  readonly submit: () => void;
}

/**
 * What is typed to settle one bill; its component starts afresh with each bill, by its key. What was typed stays when a
 * colleague pays a part meanwhile. Once money was sent from here, another open amount begins another payment.
 */
export function useDocumentSettlement(props: DocumentSettlementFormProps): DocumentSettlement {
  const { direction, partner, unpaid, retail, disabled, onSubmit } = props;
  const confirm = use(ConfirmationContext);
  const isAsking = useRef(false);
  const [amount, setAmount] = useState<number | null>(null);
  const [problem, setProblem] = useState('');
  const [request, setRequest] = useState(() => new FormRequestId());
  const [sentFor, setSentFor] = useState<number | null>(null);
  const isReceipt = direction === 'receipt';

  if (sentFor !== null && sentFor !== unpaid) {
    setSentFor(null);
    setRequest(new FormRequestId());
    setAmount(null);
    setProblem('');
  }

  async function submit(): Promise<void> {
    if (disabled || isAsking.current) return;
    const verdict = validateSingleDocumentSettlementInput({
      direction,
      amount: amount ?? unpaid,
      maxUnpaidAmount: unpaid,
      retailMode: retail,
    });
    setProblem(verdict.ok ? '' : verdict.message);
    if (!verdict.ok) return;
    isAsking.current = true;
    const isWanted = await confirmSettlement(confirm, direction, partner, amount ?? unpaid);
    isAsking.current = false;
    if (!isWanted) return;
    setSentFor(unpaid);
    onSubmit(amount ?? unpaid, request.current);
  }

  const whole = isReceipt ? '现金收齐余款' : '现金付清余款';
  const part = isReceipt ? '确认现金收款' : '确认现金付款';
  return {
    label: isReceipt ? '本次收款金额' : '本次付款金额',
    field: {
      placeholder: formatAmountFixed(unpaid, { grouping: true }),
      value: amount,
      disabled,
      onChange: (next) => {
        setAmount(next);
        setProblem('');
      },
      onClear: () => {
        setAmount(null);
        setProblem('');
      },
    },
    action: amount === null ? `${whole} ${formatAmountCompact(unpaid)} 元` : part,
    problem,
    submit: () => void submit(),
  };
}

/** Collects or pays what is open on one bill, within its record. */
export function DocumentSettlementForm(props: DocumentSettlementFormProps) {
  const { label, field, action, problem, submit } = useDocumentSettlement(props);
  return (
    <>
      <Notice tone="error">{problem}</Notice>
      <RecordActions onSubmit={submit}>
        <Field label={label}>
          <NumberInput aria-label={label} {...field} />
        </Field>
        <Button type="submit" disabled={props.disabled}>
          {action}
        </Button>
      </RecordActions>
    </>
  );
}
