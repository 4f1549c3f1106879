import type {
  DocumentLineGoods,
  InventoryCheckListItem,
  InventoryTransferListItem,
} from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { formatSignedAmount } from '@marwinto/shared/money';
import { formatUnifiedQuantityTotal, resolveUnifiedQuantityTotalUnit } from '@marwinto/shared/units';
import { memo, type ReactNode, type Ref } from 'react';
import {
  Choice,
  Delta,
  LongList,
  type LongListHandle,
  Messages,
  PanelHeader,
  Place,
  quantityText,
} from '../../controls/index.ts';
import { EmptyList, emptyTitleOf, HideVoided, ListFailure, LoadMore, useStore } from '../../state/index.ts';
import type { FormKind } from '../forms/goods-side.tsx';
import type { InventoryDesk, StockRecordList } from '../inventory-desk.ts';
import type { InventoryRights } from '../rights.ts';

export interface RecordsPaneProps {
  readonly ref: Ref<LongListHandle>;
  readonly desk: InventoryDesk;
  readonly kind: FormKind;
  readonly onKindChange: (kind: FormKind) => void;
  readonly rights: InventoryRights;
  /** The id of the user's shop. */
  readonly shopId: string;
}

/** The shop's counts, or the transfers that have left or reached it. */
export function RecordsPane({ ref, desk, kind, onKindChange, rights, shopId }: RecordsPaneProps) {
  const list = kind === 'check' ? desk.checks : desk.transfers;
  return (
    <Place label={kind === 'check' ? '盘点记录' : '调拨记录'}>
      <PanelHeader>
        <Choice<FormKind>
          look="filter"
          label="记录"
          value={kind}
          onChange={onKindChange}
          options={[
            { value: 'check', label: '盘点', disabled: !rights.seesChecks },
            { value: 'transfer', label: '调拨', disabled: !rights.seesTransfers },
          ]}
        />
        <HideVoided list={list} />
      </PanelHeader>
      {kind === 'check' ? (
        <Records ref={ref} list={desk.checks} label="盘点记录" cells={(row) => <CheckCells row={row} />} />
      ) : (
        <Records
          ref={ref}
          list={desk.transfers}
          label="调拨记录"
          cells={(row) => <TransferCells row={row} shopId={shopId} />}
        />
      )}
    </Place>
  );
}

type StockRecord = InventoryCheckListItem | InventoryTransferListItem;

interface RecordsProps<Item extends StockRecord> {
  readonly ref: Ref<LongListHandle>;
  readonly list: StockRecordList<Item>;
  readonly label: string;
  readonly cells: (row: Item) => ReactNode;
}

function Records<Item extends StockRecord>({ ref, list, label, cells }: RecordsProps<Item>) {
  const { query, items, hasMore, chosen, selection } = useStore(list.store);
  return (
    <>
      {items.length > 0 ? (
        <LongList
          key={`${label} ${selection}`}
          ref={ref}
          look="records"
          label={label}
          rows={items}
          keyOf={({ billNo }) => billNo}
          toneOf={({ cancelled, synced }) => (cancelled ? 'void' : synced ? undefined : 'pending')}
          chosen={chosen?.billNo}
          onChoose={(row) => list.choose(row)}
          end={hasMore && <LoadMore list={list} />}
        >
          {cells}
        </LongList>
      ) : (
        <EmptyList list={list} title={emptyTitleOf(label, query)} reading={`正在读取${label}…`} />
      )}
      <Messages>
        <ListFailure list={list} />
      </Messages>
    </>
  );
}

/** Drawn once: neither scrolling nor another choice changes what a row says. */
const CheckCells = memo(({ row }: { readonly row: InventoryCheckListItem }) => {
  const { checkDate, diffQuantity, remark, totalQuantity, diffAmount, cancelled, lines } = row;
  return (
    <>
      <b>{formatMoment(checkDate)}</b>
      <Delta inList value={diffQuantity} />
      <small>{[remark, `实盘 ${totalOf(lines, totalQuantity)}`].filter(Boolean).join(' · ')}</small>
      <small>
        {cancelled ? '已作废' : diffAmount !== null && formatSignedAmount(diffAmount).text.replace('-', '−')}
      </small>
    </>
  );
});

interface TransferCellsProps {
  readonly row: InventoryTransferListItem;
  readonly shopId: string;
}

const TransferCells = memo(({ row, shopId }: TransferCellsProps) => {
  const { billDate, remark, totalQuantity, cancelled } = row;
  const quantity = row.sourceShopId === shopId ? -totalQuantity : totalQuantity;
  return (
    <>
      <b>{routeOf(row, shopId)}</b>
      <data value={quantity}>{quantityText(quantity, { signed: true })}</data>
      <small>{[formatMoment(billDate), remark].filter(Boolean).join(' · ')}</small>
      <small>{cancelled && '已作废'}</small>
    </>
  );
});

/** The total in the unit that all lines share, if they do. */
export function totalOf(lines: readonly DocumentLineGoods[], quantity: number, signed = false): string {
  const unit = resolveUnifiedQuantityTotalUnit(lines);
  return quantityText(formatUnifiedQuantityTotal({ quantity, unit }, { signed }));
}

/** Names the shop at the other end of the transfer. */
export function routeOf(transfer: InventoryTransferListItem, shopId: string): string {
  const { sourceShopId, sourceShopName, targetShopName } = transfer;
  return sourceShopId === shopId ? `调到${targetShopName}` : `${sourceShopName}调来`;
}
