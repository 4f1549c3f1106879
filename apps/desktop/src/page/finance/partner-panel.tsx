import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { formatAmountFixed } from '@marwinto/shared/money';
import { type KeyboardEvent, memo, useRef } from 'react';
import {
  Button,
  Command,
  LongList,
  type LongListHandle,
  Messages,
  Money,
  PanelFilters,
  Place,
  Toolbar,
} from '../controls/index.ts';
import { EmptyList, ListFailure, LoadMore, useStore } from '../state/index.ts';
import type { PartnerList } from './partner-list.ts';

export interface PartnerPanelProps {
  /** 客户 or 供应商. */
  readonly noun: string;
  readonly list: PartnerList;
  readonly chosen: AdminPartnerItem | undefined;
  readonly isRetail: boolean;
  readonly onChoose: (partner: AdminPartnerItem) => void;
  /** Enter leads on to the amount. */
  readonly onTaken: () => void;
  readonly onCreate: (() => void) | undefined;
}

const LIST_KEYS = ['ArrowDown', 'ArrowUp', 'PageDown', 'PageUp'];

/** Whom the money is from or for. */
export function PartnerPanel(props: PartnerPanelProps) {
  const { noun, list, chosen, isRetail, onChoose, onTaken, onCreate } = props;
  const { query, items, hasMore, selection } = useStore(list.store);
  const { keyword } = query;
  const rowsInView = useRef<LongListHandle>(null);

  /** Enter takes whom the keys have chosen, else the first one that the whole text finds. */
  async function take(): Promise<void> {
    const isListed = list.isSettled && items.some(({ id }) => id === chosen?.id);
    const isFound = isListed || !keyword.trim() || (await list.apply());
    const first = isListed || !keyword.trim() ? chosen : isFound && list.store.get().items[0];
    if (!first) return;
    if (!isListed) onChoose(first);
    onTaken();
  }

  return (
    <Place label={noun}>
      <Command
        icon="search"
        label={`${noun}、拼音、电话`}
        placeholder={`${noun}、拼音、电话`}
        maxLength={60}
        value={keyword}
        onChange={(text) => list.type({ keyword: text })}
        onSubmit={() => void take()}
        onKeyDown={(event: KeyboardEvent) => {
          if (LIST_KEYS.includes(event.key)) rowsInView.current?.handleKey(event);
        }}
      />
      <PanelFilters>
        <Toolbar ends>
          <b>{noun}</b>
          <Toolbar>
            {onCreate && (
              <Button variant="ghost" size="sm" onClick={onCreate}>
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
          onChoose={onChoose}
          onOpen={onTaken}
          end={hasMore && <LoadMore list={list} />}
        >
          {(partner) => <PartnerCells partner={partner} isRetail={isRetail} />}
        </LongList>
      ) : (
        <EmptyList list={list} title={`没有找到${noun}`} reading={`正在查找${noun}…`} />
      )}
      <Messages>
        <ListFailure list={list} />
      </Messages>
    </Place>
  );
}

type PartnerCellsProps = Pick<PartnerPanelProps, 'isRetail'> & { readonly partner: AdminPartnerItem };

/** Drawn once: neither scrolling nor another choice changes what a row says. */
const PartnerCells = memo(({ partner, isRetail }: PartnerCellsProps) => {
  const { name, phone, balance, balanceLabel } = partner;
  return (
    <>
      <i aria-hidden="true">{name[0]}</i>
      <b>{name}</b>
      <Money amount={Math.abs(balance)}>{balanceLabel}</Money>
      <small>{phone ?? '未填联系电话'}</small>
      <small>
        {balanceLabel
          ? ''
          : [balanceNameOf(partner), storedValueOf(partner, isRetail)].filter(Boolean).join(' · ')}
      </small>
    </>
  );
});

export function balanceNameOf({ partnerType, balance }: AdminPartnerItem): string {
  if (partnerType === 'customer') return '待收';
  return balance < 0 ? '预付款' : '待付';
}

function storedValueOf(partner: AdminPartnerItem, isRetail: boolean): string {
  const { storedValueBalance, isDefaultWalkIn } = partner;
  if (!isRetail || isDefaultWalkIn || storedValueBalance === undefined) return '';
  return `本店储值 ¥${formatAmountFixed(storedValueBalance, { grouping: true })}`;
}
