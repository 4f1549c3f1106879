import type { PartnerOpeningBalance } from '@marwinto/shared/bridge';
import { describeOpeningBalance, OPENING_BALANCE_PENDING_MESSAGE } from '@marwinto/shared/finance';
import type { Ref } from 'react';
import { Button, Field, Fields, FormPart, WHOLE_FIGURE } from '../../controls/index.ts';
import { goOnBehind } from '../../keys/index.ts';
import { UnreadNotice, useStore } from '../../state/index.ts';
import type { OpeningBalanceForm } from './opening-balance.ts';

export interface OpeningBalancePartProps {
  readonly form: OpeningBalanceForm;
  readonly field: Ref<HTMLInputElement>;
  /** Called after the balance has changed. */
  readonly onAdjusted: () => void;
  readonly onFailed: (error: string) => void;
}

/** Shows nothing until the user begins to correct the opening balance. */
export function OpeningBalancePart({ form, field, onAdjusted, onFailed }: OpeningBalancePartProps) {
  const { opening, target } = useStore(form.store);
  const { isBusy, error } = useStore(form.desk.store);
  if (!opening && !error) return null;

  async function submit(): Promise<void> {
    const adjusting = form.submit();
    void goOnBehind(adjusting);
    if (await adjusting) onAdjusted();
    else onFailed(form.desk.store.get().error);
  }

  return (
    <FormPart
      title="期初余额"
      onSubmit={() => void submit()}
      action={
        opening && (
          <Button variant="primary" size="sm" type="submit" disabled={isBusy}>
            保存期初余额
          </Button>
        )
      }
    >
      {opening && (
        <>
          <p>{textOf(opening)}</p>
          <Fields>
            <Field label="调整为（元）" size="m">
              <input
                {...WHOLE_FIGURE}
                ref={field}
                autoComplete="off"
                aria-invalid={error !== '' || undefined}
                value={target}
                onChange={(event) => form.store.set({ target: event.target.value })}
              />
            </Field>
          </Fields>
        </>
      )}
      <UnreadNotice error={error} onRead={() => form.desk.setError('')} />
    </FormPart>
  );
}

function textOf({ snapshot, hasUnsyncedSources }: PartnerOpeningBalance): string {
  if (hasUnsyncedSources) return OPENING_BALANCE_PENDING_MESSAGE;
  const { partnerType, openingBalance } = snapshot;
  const known =
    openingBalance === 0
      ? '现在没有期初账款'
      : `现在是${describeOpeningBalance(partnerType, openingBalance)}`;
  return `${known}。改成应有的数，差额会重述历史账款。`;
}
