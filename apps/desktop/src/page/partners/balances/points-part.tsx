import type { PointsFlow } from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import type { CustomerAssetFlowType } from '@marwinto/shared/finance';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import {
  Button,
  Field,
  Fields,
  FormPart,
  Notice,
  quantityText,
  Sheet,
  WHOLE_FIGURE,
} from '../../controls/index.ts';
import { type Till, UnreadNotice, useStore } from '../../state/index.ts';
import type { PointsForm } from './customer-points.ts';

export interface PointsPartProps {
  readonly form: PointsForm;
  readonly canAdjust: boolean;
  readonly till: Till;
  /** Changes when there is news. */
  readonly revision: number;
  readonly onFailed: (error: string) => void;
}

/** Shows a customer's points, and corrects them. */
export function PointsPart({ form, canAdjust, till, revision, onFailed }: PointsPartProps) {
  const { points, amount, remark } = useStore(form.store);
  const { isBusy, status, error } = useStore(form.desk.store);
  /** Drawn anew once it is on its way, the form leaves the keys to the search. */
  const [sent, setSent] = useState(0);
  const reasonField = useRef<HTMLInputElement>(null);
  const confirmed = useStore(till, ({ recoveredRetail }) => recoveredRetail?.confirmed);

  // biome-ignore lint/correctness/useExhaustiveDependencies: news are read again.
  useEffect(() => {
    void form.load();
  }, [form, revision]);
  useLayoutEffect(() => {
    if (confirmed) form.noteConfirmed(confirmed);
  }, [form, confirmed]);

  if (!points) return null;

  async function submit(): Promise<void> {
    const adjusting = form.submit();
    if (!form.unsaved) setSent(sent + 1);
    else if (form.lacksReason) reasonField.current?.focus();
    await adjusting;
    onFailed(form.desk.store.get().error);
  }

  return (
    <FormPart
      key={sent}
      title="积分"
      notes={<p>{`现有 ${quantityText(points.balance)} 分`}</p>}
      onSubmit={() => void submit()}
      action={
        canAdjust && (
          <Button size="sm" type="submit" disabled={isBusy}>
            调整积分
          </Button>
        )
      }
    >
      {canAdjust && (
        <Fields>
          <Field label="加减积分">
            <input
              {...WHOLE_FIGURE}
              autoComplete="off"
              placeholder="扣减写负数"
              value={amount}
              onChange={(event) => form.store.set({ amount: event.target.value })}
            />
          </Field>
          <Field label="原因" size="l">
            <input
              ref={reasonField}
              autoComplete="off"
              maxLength={200}
              value={remark}
              onChange={(event) => form.store.set({ remark: event.target.value })}
            />
          </Field>
        </Fields>
      )}
      <Notice>{status}</Notice>
      <UnreadNotice error={error} onRead={() => form.desk.setError('')} />
      <Sheet label="积分流水">
        <tbody>
          {points.flows.map((flow) => (
            <FlowRow key={flow.id} flow={flow} />
          ))}
        </tbody>
      </Sheet>
    </FormPart>
  );
}

const FLOW_NAMES: Readonly<Record<string, string>> = {
  grant: '消费得积分',
  redeem: '积分抵扣',
  refund: '返还抵扣',
  clawback: '扣回赠送',
  adjust: '人工调整',
} satisfies Record<CustomerAssetFlowType, string>;

function FlowRow({ flow }: { readonly flow: PointsFlow }) {
  const { flowType, referenceNo, remark, occurredAt, points } = flow;
  return (
    <tr>
      <th scope="row">{FLOW_NAMES[flowType] ?? flowType}</th>
      <td data-kind="text">{flowType === 'adjust' ? remark : referenceNo}</td>
      <td>{formatMoment(occurredAt)}</td>
      <td>{quantityText(points, { signed: true })}</td>
    </tr>
  );
}
