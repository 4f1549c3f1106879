import type { PurchaseOrderListItem, PurchaseReturnListItem } from '@marwinto/shared/bridge';
import { ListSearch, type ListSearchProps } from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import type { RecordList } from './purchase-desk.ts';

export interface RecordSearchProps extends Pick<ListSearchProps, 'search'> {
  readonly list: RecordList<PurchaseOrderListItem> | RecordList<PurchaseReturnListItem>;
}

/** Finds recorded bills; down leads to the list of them. */
export function RecordSearch({ list, search }: RecordSearchProps) {
  const { query } = useStore<{ readonly query: { readonly keyword: string } }>(list.store);
  return (
    <ListSearch
      search={search}
      first='ul[tabindex="0"]'
      icon="search"
      label="单号、供应商、备注"
      maxLength={100}
      value={query.keyword}
      onChange={(keyword) => list.type({ keyword })}
      onSubmit={() => void list.apply()}
    />
  );
}
