import type { PurchaseOrderListItem, PurchaseReturnListItem } from '@marwinto/shared/bridge';
import type { KeyboardEvent, RefObject } from 'react';
import { Command, isComposing } from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import type { RecordList } from './purchase-desk.ts';

export interface RecordSearchProps {
  readonly list: RecordList<PurchaseOrderListItem> | RecordList<PurchaseReturnListItem>;
  readonly search: RefObject<HTMLInputElement | null>;
}

/** Finds recorded bills; down leads to the list of them. */
export function RecordSearch({ list, search }: RecordSearchProps) {
  const { query } = useStore<{ readonly query: { readonly keyword: string } }>(list.store);
  return (
    <Command
      ref={search}
      icon="search"
      label="单号、供应商、备注"
      placeholder="单号、供应商、备注"
      maxLength={100}
      value={query.keyword}
      onChange={(keyword) => list.type({ keyword })}
      onSubmit={() => void list.apply()}
      onFocus={(event) => event.target.select()}
      onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => {
        const rows = event.currentTarget.closest('main')?.querySelector<HTMLElement>('ul[tabindex="0"]');
        if (event.key !== 'ArrowDown' || isComposing(event) || !rows) return;
        event.preventDefault();
        rows.focus();
      }}
    />
  );
}
