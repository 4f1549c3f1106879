import { ListSearch, type ListSearchProps } from '../controls/index.ts';
import { type Store, useStore } from './store.ts';

export interface RecordSearchProps extends Pick<ListSearchProps, 'search' | 'label'> {
  readonly list: {
    readonly store: Store<{ readonly query: { readonly keyword: string } }>;
    type(change: { readonly keyword: string }): void;
    apply(): Promise<boolean>;
  };
}

/** Finds recorded bills; down leads to the list of them. */
export function RecordSearch({ list, search, label }: RecordSearchProps) {
  const { query } = useStore(list.store);
  return (
    <ListSearch
      search={search}
      first='ul[tabindex="0"]'
      icon="search"
      label={label}
      maxLength={100}
      value={query.keyword}
      onChange={(keyword) => list.type({ keyword })}
      onSubmit={() => void list.apply()}
    />
  );
}
