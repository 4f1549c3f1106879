import { TextGauge } from '../../bills/index.ts';
import { useStore } from '../../state/index.ts';
import type { StockForm } from './stock-form.ts';

export interface StockFootProps<Form extends StockForm> {
  readonly form: Form;
  /** Leads to the search, while nothing is on the bill. */
  readonly onSearch: () => void;
}

export function actionOf(isEmpty: boolean, isSubmitting: boolean, action: string): string {
  if (isSubmitting) return '正在保存…';
  return isEmpty ? '扫码或搜索' : action;
}

export function StockRemark({ form, span }: { readonly form: StockForm; readonly span?: 'wide' }) {
  const { remark } = useStore(form.store);
  return (
    <TextGauge label="备注" span={span} value={remark} onChange={(text) => form.change({ remark: text })} />
  );
}
