import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { type RefObject, useRef } from 'react';
import { PartnerCells } from '../bills/index.ts';
import {
  Button,
  Command,
  focusSoon,
  LongList,
  type LongListHandle,
  leadToList,
  Messages,
  PanelFilters,
  Place,
  Toolbar,
} from '../controls/index.ts';
import { EmptyList, emptyTitleOf, ListFailure, LoadMore, useStore } from '../state/index.ts';
import type { PartnerList } from './partner-list.ts';

export interface PartnerPanelProps {
  /** 客户 or 供应商. */
  readonly noun: string;
  readonly list: PartnerList;
  readonly search: RefObject<HTMLInputElement | null>;
  readonly chosen: AdminPartnerItem | undefined;
  readonly isRetail: boolean;
  readonly onChoose: (partner: AdminPartnerItem) => void;
  /** Leads on to the amount, after Enter. */
  readonly onTaken: () => void;
  /** Opens the form for a new partner with the text that was searched for. */
  readonly onCreate: ((searched: string) => void) | undefined;
}

/** The search for the customer or supplier who pays or is paid. */
export function PartnerPanel(props: PartnerPanelProps) {
  const { noun, list, search, chosen, isRetail, onChoose, onTaken, onCreate } = props;
  const { query, items, hasMore, selection } = useStore(list.store);
  const { keyword } = query;
  const rowsInView = useRef<LongListHandle>(null);
  /** Whether the partner was chosen from the present search. */
  const isChosen = useRef(false);

  function choose(partner: AdminPartnerItem): void {
    isChosen.current = true;
    onChoose(partner);
  }

  /** Takes the partner chosen by the keys, or the only one found. Among several the user chooses in the list. */
  async function take(): Promise<void> {
    const isListed = isChosen.current && list.isSettled && items.some(({ id }) => id === chosen?.id);
    if (isListed || !keyword.trim()) {
      if (chosen) onTaken();
      return;
    }
    const isFound = await list.settle();
    const { query: now, items: found } = list.store.get();
    const [first, another] = found;
    // The user has typed on meanwhile, and that may be half of the amount.
    if (!isFound || !first || now !== query) return;
    choose(first);
    if (another) focusSoon(rowsInView);
    else onTaken();
  }

  return (
    <Place label={noun}>
      <Command
        ref={search}
        data-scan="search"
        icon="search"
        label={`${noun}、拼音、电话`}
        placeholder={`${noun}、拼音、电话`}
        maxLength={60}
        value={keyword}
        onChange={(text) => {
          isChosen.current = false;
          list.type({ keyword: text });
        }}
        onSubmit={() => void take()}
        // The name of the last one stands there still.
        onFocus={(event) => event.target.select()}
        onKeyDown={leadToList(rowsInView, list.whenShown)}
      />
      <PanelFilters>
        <Toolbar ends>
          <b>{noun}</b>
          <Toolbar>
            {onCreate && (
              <Button variant="ghost" size="sm" onClick={() => onCreate(keyword.trim())}>
                新增{noun}
              </Button>
            )}
          </Toolbar>
        </Toolbar>
      </PanelFilters>
      {items.length > 0 ? (
        <LongList
          key={selection}
          ref={rowsInView}
          look="records"
          label={`${noun}列表`}
          rows={items}
          keyOf={({ id }) => id}
          chosen={chosen?.id}
          onChoose={choose}
          onOpen={onTaken}
          end={hasMore && <LoadMore list={list} />}
        >
          {(partner) => <PartnerCells partner={partner} isRetail={isRetail} />}
        </LongList>
      ) : (
        <EmptyList list={list} title={emptyTitleOf(noun, query)} reading={`正在查找${noun}…`} />
      )}
      <Messages>
        <ListFailure list={list} />
      </Messages>
    </Place>
  );
}
