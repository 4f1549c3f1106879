import { use } from 'react';
import { sumCartLineTotals } from '../../bills/index.ts';
import {
  Choice,
  ConfirmationContext,
  Gauge,
  GaugeReading,
  quantityText,
  Settle,
  Total,
} from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { InventoryDesk } from '../inventory-desk.ts';
import { actionOf, type StockFootProps, StockRemark } from './stock-foot.tsx';
import type { TransferForm } from './transfer-form.ts';

/** More shops than these don't fit side by side. */
const MOST_KEYS = 3;

/** Where the goods go, and the key that sends them there. */
export function TransferFoot(props: StockFootProps<TransferForm> & { readonly desk: InventoryDesk }) {
  const { form, desk, onSearch } = props;
  const confirm = use(ConfirmationContext);
  const { isSubmitting } = useStore(form.store);
  const { lines } = useStore(form.bill.store);
  const { shops } = useStore(desk.atHand);
  const { target } = form;
  const isEmpty = lines.length === 0;
  const { totalQty } = sumCartLineTotals(lines);
  const options = shops?.map(({ id, name }) => ({ value: id, label: `调到${name}` })) ?? [];
  const choose = (targetShopId: string) => form.change({ targetShopId });
  return (
    <Settle
      label="提交"
      rows={1}
      total={
        <Total
          size="s"
          label={!isEmpty && target && `调到${target.name}`}
          figure={!isEmpty && <data value={totalQty}>{quantityText(totalQty)}</data>}
          isWaiting={isEmpty}
          onClick={isEmpty ? onSearch : () => void form.submitTransfer(confirm)}
          action={actionOf(isEmpty, isSubmitting, '保存调拨单')}
          {...(isEmpty && { keys: 'Ctrl K' })}
        />
      }
    >
      {shops?.length === 0 ? (
        <GaugeReading label="调入门店" span="wide" kind="text">
          先在设置里新建第二家门店
        </GaugeReading>
      ) : options.length > MOST_KEYS ? (
        <Gauge label="调入门店" span="wide">
          <select value={target?.id ?? ''} onChange={(event) => choose(event.target.value)}>
            {!target && <option value="">请选择</option>}
            {options.map(({ value, label }) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </select>
        </Gauge>
      ) : (
        <Choice look="keys" label="调入门店" options={options} value={target?.id} onChange={choose} />
      )}
      <StockRemark form={form} />
    </Settle>
  );
}
