import { toCents } from '@marwinto/shared/money';
import {
  Choice,
  Gauge,
  type GaugeProps,
  Money,
  NumberInput,
  Settle,
  type SettleProps,
  Total,
} from '../../controls/index.ts';
import type { DocumentSettlement } from './document-settlement-form.tsx';

export interface SettlementFootProps extends Omit<SettleProps, 'total'> {
  readonly settlement: DocumentSettlement;
  /** The open amount, and its label. */
  readonly unpaid: number;
  readonly unpaidLabel: string;
  /** The width of the field for the amount. */
  readonly span: GaugeProps['span'];
}

/** The foot of a recorded bill that isn't paid yet: its corner books what is typed. */
export function SettlementFoot(props: SettlementFootProps) {
  const { settlement, unpaid, unpaidLabel, span, children, ...settle } = props;
  const { label, field, methods, action, disabled, submit } = settlement;
  return (
    <Settle
      {...settle}
      total={
        <Total
          label={unpaidLabel}
          figure={<Money amount={unpaid} />}
          action={action}
          disabled={disabled}
          onClick={submit}
        />
      }
    >
      {children}
      <Gauge label={label} span={span}>
        <NumberInput data-figures {...field} />
      </Gauge>
      <Choice look="keys" full {...methods} />
    </Settle>
  );
}

/** How a recorded bill stands. Of some nothing is ever open, and not everybody may see what is: then that is null. */
export function describePaymentState(cancelled: boolean, unpaid: number | null): string {
  if (cancelled) return '已作废';
  if (unpaid === null) return '已记账';
  return toCents(unpaid) > 0 ? '未结清' : '已结清';
}
