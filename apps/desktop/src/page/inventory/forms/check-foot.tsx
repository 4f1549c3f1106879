import { subtractQuantities } from '@marwinto/shared/money';
import { summarizeCheckLines } from '../../bills/index.ts';
import { GaugeReading, quantityText, Settle, Total } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { CheckForm } from './check-form.ts';
import { actionOf, type StockFootProps, StockRemark } from './stock-foot.tsx';

/** The total of the count, and the key that books it. */
export function CheckFoot({ form, onSearch }: StockFootProps<CheckForm>) {
  const { isSubmitting } = useStore(form.store);
  const { lines } = useStore(form.bill.store);
  const { totalActual, netDiff, gain, loss } = summarizeCheckLines(lines);
  const isEmpty = lines.length === 0;
  const isMixed = netDiff !== null && gain > 0 && loss > 0;
  const book = netDiff === null ? null : subtractQuantities(totalActual, netDiff);
  return (
    <Settle
      label="提交"
      rows={1}
      total={
        <Total
          size="s"
          label={!isEmpty && (isMixed ? `盈 ${quantityText(gain)} 亏 ${quantityText(loss)}` : '差异')}
          figure={!isEmpty && <data value={netDiff ?? ''}>{quantityText(netDiff, { signed: true })}</data>}
          isWaiting={isEmpty}
          onClick={isEmpty ? onSearch : () => void form.submitCheck()}
          action={actionOf(isEmpty, isSubmitting, '保存盘点单')}
          {...(isEmpty && { keys: 'Ctrl K' })}
        />
      }
    >
      <GaugeReading label="实盘">{quantityText(totalActual)}</GaugeReading>
      <GaugeReading label="账面">{quantityText(book)}</GaugeReading>
      <StockRemark form={form} span="wide" />
    </Settle>
  );
}
