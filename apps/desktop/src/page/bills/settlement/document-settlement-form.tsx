import {
  MANUAL_RECEIPT_PAYMENT_METHODS,
  validateSingleDocumentSettlementInput,
} from '@marwinto/shared/finance';
import { amountText, formatAmountCompact } from '@marwinto/shared/money';
import { formatPaymentMethodLabel, type PaymentMethod } from '@marwinto/shared/vocabulary';
import { type KeyboardEvent, use, useRef, useState } from 'react';
import {
  Button,
  Choice,
  type ChoiceProps,
  ConfirmationContext,
  Field,
  Notice,
  NumberInput,
  type NumberInputProps,
  RecordActions,
} from '../../controls/index.ts';
import { isComposing } from '../../keys/index.ts';
import { FormRequestId } from '../../state/index.ts';
import { confirmSettlement, type SettledPartner } from './confirm-settlement.ts';

export interface DocumentPayment {
  readonly amount: number;
  readonly paymentMethod: PaymentMethod;
}

export interface DocumentSettlementFormProps {
  readonly direction: 'receipt' | 'payment';
  /** Whose bill it is: what he owes at all is looked at before any money is booked. */
  readonly partner: SettledPartner;
  readonly unpaid: number;
  readonly retail: boolean | undefined;
  readonly disabled: boolean;
  /** A retry keeps the request: the money is booked once. */
  readonly onSubmit: (payment: DocumentPayment, clientRequestId: string) => void;
}

export interface DocumentSettlement {
  readonly label: string;
  /** The field for the amount. Empty, it stands for the whole open amount, until a part was paid here. */
  readonly field: NumberInputProps;
  readonly methods: Omit<ChoiceProps<PaymentMethod>, 'look'>;
  readonly action: string;
  /** Nothing can be sent now. */
  readonly disabled: boolean;
  readonly problem: string;
  readonly submit: () => void;
}

/** How one bill can be settled. */
export const SETTLEMENT_METHODS = MANUAL_RECEIPT_PAYMENT_METHODS.map((value) => ({
  value,
  label: formatPaymentMethodLabel(value),
}));

/**
 * The form that settles one bill; its key is the bill, so each bill starts afresh. What was typed stays when a
 * colleague pays a part meanwhile. Once money was sent from here, another open amount begins another payment.
 */
export function useDocumentSettlement(props: DocumentSettlementFormProps): DocumentSettlement {
  const { direction, partner, unpaid, retail, disabled, onSubmit } = props;
  const confirm = use(ConfirmationContext);
  const isAsking = useRef(false);
  const [amount, setAmount] = useState<number | null>(null);
  const [paymentMethod, setPaymentMethod] = useState<PaymentMethod>('cash');
  const [problem, setProblem] = useState('');
  const [request, setRequest] = useState(() => new FormRequestId());
  /** The open amount when money was sent, and whether the user has typed the next amount since. */
  const [sent, setSent] = useState<{ readonly unpaid: number; readonly isFollowed: boolean }>();
  /** The key that has paid a part must not pay the rest when it is pressed once more. */
  const [needsAmount, setNeedsAmount] = useState(false);
  const isReceipt = direction === 'receipt';
  const label = isReceipt ? '本次收款金额' : '本次付款金额';

  if (sent && sent.unpaid !== unpaid) {
    setSent(undefined);
    setRequest(new FormRequestId());
    if (!sent.isFollowed) setAmount(null);
    setProblem('');
    setNeedsAmount(true);
  }

  function type(next: number | null): void {
    setAmount(next);
    setProblem('');
    if (sent) setSent({ ...sent, isFollowed: true });
  }

  async function submit(): Promise<void> {
    if (disabled || isAsking.current) return;
    if (amount === null && needsAmount) {
      setProblem(`请填写${label}`);
      return;
    }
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
    setSent({ unpaid, isFollowed: false });
    onSubmit({ amount: amount ?? unpaid, paymentMethod }, request.current);
  }

  const method = formatPaymentMethodLabel(paymentMethod);
  const whole = needsAmount
    ? '先填金额'
    : `${method}${isReceipt ? '收齐' : '付清'}余款 ${formatAmountCompact(unpaid, { grouping: true })} 元`;
  return {
    label,
    field: {
      placeholder: amountText(unpaid),
      value: amount,
      // The field stays open while money is being booked, so that no digit typed meanwhile gets lost.
      disabled: disabled && !sent,
      onChange: type,
      onClear: () => type(null),
    },
    methods: {
      label: isReceipt ? '收款方式' : '付款方式',
      options: SETTLEMENT_METHODS,
      value: paymentMethod,
      onChange: setPaymentMethod,
    },
    action: amount === null ? whole : `确认${method}${isReceipt ? '收款' : '付款'}`,
    disabled,
    problem,
    submit: () => void submit(),
  };
}

/** How it is paid comes before the button that books it, as in a foot. */
function leadToButton(event: KeyboardEvent<HTMLInputElement>): void {
  if (event.key !== 'Enter' || isComposing(event)) return;
  event.preventDefault();
  event.currentTarget.form?.querySelector<HTMLElement>('[type="submit"]')?.focus({ focusVisible: true });
}

/** Collects or pays what is open on one bill, within its record. */
export function DocumentSettlementForm(props: DocumentSettlementFormProps) {
  const { label, field, methods, action, problem, submit } = useDocumentSettlement(props);
  return (
    <>
      <Notice tone="error">{problem}</Notice>
      <RecordActions onSubmit={submit}>
        <Field label={label}>
          <NumberInput autoFocus aria-label={label} {...field} onKeyDown={leadToButton} />
        </Field>
        <Choice look="filter" {...methods} />
        <Button type="submit" disabled={props.disabled}>
          {action}
        </Button>
      </RecordActions>
    </>
  );
}
