import { leadToCorner } from '../../bills/index.ts';
import { Gauge } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { StockForm } from './stock-form.ts';

export interface StockFootProps<Form extends StockForm> {
  readonly form: Form;
  /** What there is to do while nothing is on the bill. */
  readonly onSearch: () => void;
}

export function actionOf(isEmpty: boolean, isSubmitting: boolean, action: string): string {
  if (isSubmitting) return '正在保存…';
  return isEmpty ? '扫码或搜索' : action;
}

export function StockRemark({ form, span }: { readonly form: StockForm; readonly span?: 'wide' }) {
  const { remark } = useStore(form.store);
  return (
    <Gauge label="备注" span={span}>
      <input
        data-kind="text"
        maxLength={500}
        value={remark}
        onChange={(event) => form.change({ remark: event.target.value })}
        onKeyDown={leadToCorner}
      />
    </Gauge>
  );
}
