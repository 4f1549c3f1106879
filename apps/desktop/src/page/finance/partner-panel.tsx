import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { formatAmountFixed } from '@marwinto/shared/money';
import { type KeyboardEvent, memo, useRef } from 'react';
import {
  Button,
  Command,
  EmptyState,
  LongList,
  type LongListHandle,
  Messages,
  Money,
  Notice,
  PanelBody,
  PanelFilters,
  Place,
  Toolbar,
} from '../controls/index.ts';
import { useDelayed, useStore } from '../state/index.ts';
import type { PartnerList } from './partner-list.ts';

export interface PartnerPanelProps {
  /** 客户 or 供应商. */
  readonly noun: string;
  readonly list: PartnerList;
  /** What the workspace lists before anything is searched for. */
  readonly partners: readonly AdminPartnerItem[];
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
  const { noun, list, partners, chosen, isRetail, onChoose, onTaken, onCreate } = props;
  const { keyword, found, isBusy, error } = useStore(list.store);
  const rowsInView = useRef<LongListHandle>(null);
  const isSlow = useDelayed(isBusy);
  const rows = found?.partners ?? partners;

  /** Enter takes whom the keys have chosen, else the first one that the whole text finds. */
  async function take(): Promise<void> {
    const isListed = list.isSettled && rows.some(({ id }) => id === chosen?.id);
    const first = isListed || !list.query ? chosen : (await list.search())[0];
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
        onChange={(text) => list.type(text)}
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
      {rows.length > 0 ? (
        <LongList
          key={found?.query ?? ''}
          ref={rowsInView}
          look="records"
          label={`${noun}列表`}
          rows={rows}
          keyOf={({ id }) => id}
          chosen={chosen?.id}
          onChoose={onChoose}
          onOpen={onTaken}
          end={
            list.hasMore(rows.length) && (
              <Toolbar>
                <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => list.loadMore()}>
                  加载更多
                </Button>
              </Toolbar>
            )
          }
        >
          {(partner) => <PartnerCells partner={partner} isRetail={isRetail} />}
        </LongList>
      ) : (
        <PanelBody>
          {isSlow ? (
            <EmptyState title={`正在查找${noun}…`} />
          ) : (
            !isBusy && !error && <EmptyState title={`没有找到${noun}`} />
          )}
        </PanelBody>
      )}
      <Messages>
        <Notice tone="error">{error}</Notice>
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
