import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { PurchaseOrderListItem, PurchaseReturnListItem } from '@marwinto/shared/bridge';
import { formatAmountCompact } from '@marwinto/shared/money';
import { formatDocumentQuantityTotal, formatQuantityTotal } from '@marwinto/shared/units';
import { memo, type Ref, useState } from 'react';
import {
  Button,
  Choice,
  Days,
  LongList,
  type LongListHandle,
  Messages,
  PanelFilters,
  PanelHeader,
  Place,
  quantityText,
  Sum,
  Tag,
} from '../controls/index.ts';
import { EmptyList, emptyTitleOf, HideVoided, ListFailure, LoadMore, useStore } from '../state/index.ts';
import type { PurchaseDesk, PurchaseKind, PurchaseRecordList } from './purchase-desk.ts';

export interface PurchaseRecordsProps {
  readonly ref: Ref<LongListHandle>;
  readonly desk: PurchaseDesk;
  readonly kind: PurchaseKind;
  readonly onKindChange: (kind: PurchaseKind) => void;
}

type Row = PurchaseOrderListItem | PurchaseReturnListItem;

const KINDS: readonly { readonly value: PurchaseKind; readonly label: string }[] = [
  { value: 'order', label: '进货单' },
  { value: 'return', label: '退货单' },
];

/** The recorded purchases and returns. */
export function PurchaseRecords(props: PurchaseRecordsProps) {
  const { orders, returns } = props.desk;
  return props.kind === 'order' ? (
    <Records {...props} list={orders} />
  ) : (
    <Records {...props} list={returns} />
  );
}

interface RecordsProps<Item extends Row> extends PurchaseRecordsProps {
  readonly list: PurchaseRecordList<Item>;
}

function Records<Item extends Row>({ ref, kind, onKindChange, list }: RecordsProps<Item>) {
  const { query, items, hasMore, chosen, selection } = useStore(list.store);
  const { startDay, endDay } = query;
  const [showsDays, setShowsDays] = useState(startDay !== '' || endDay !== '');
  const noun = kind === 'order' ? '进货单' : '采购退货单';
  return (
    <Place label="进货记录">
      <PanelHeader
        actions={
          <Button variant="ghost" size="sm" aria-pressed={showsDays} onClick={() => setShowsDays(!showsDays)}>
            日期
          </Button>
        }
      >
        <Choice look="filter" label="进货记录" options={KINDS} value={kind} onChange={onKindChange} />
        <HideVoided list={list} />
      </PanelHeader>
      {showsDays && (
        <PanelFilters>
          <Days
            start={startDay}
            end={endDay}
            onChange={(start, end) => list.narrow({ startDay: start, endDay: end })}
          />
        </PanelFilters>
      )}
      {items.length > 0 ? (
        <LongList
          key={`${kind} ${selection}`}
          ref={ref}
          look="records"
          label={`${noun}列表`}
          rows={items}
          keyOf={({ billNo }) => billNo}
          toneOf={({ cancelled, synced }) => (cancelled ? 'void' : synced ? undefined : 'pending')}
          chosen={chosen?.billNo}
          onChoose={(row) => list.choose(row)}
          end={hasMore && <LoadMore list={list} noun={noun} />}
        >
          {(row) => <RecordCells row={row} />}
        </LongList>
      ) : (
        <EmptyList list={list} title={emptyTitleOf(noun, query)} reading={`正在读取${noun}…`} />
      )}
      <Messages>
        <ListFailure list={list} />
      </Messages>
    </Place>
  );
}

/** Drawn once: neither scrolling nor another choice changes what a row says. */
const RecordCells = memo(({ row }: { readonly row: Row }) => {
  const { supplierName, billNo, lines, totalQuantity, cancelled, synced } = row;
  const isOrder = 'finalAmount' in row;
  const quantity =
    formatDocumentQuantityTotal(lines, totalQuantity) ??
    formatQuantityTotal({ quantity: totalQuantity, unit: undefined }, { spaced: true });
  return (
    <>
      <b>{supplierName}</b>
      <Sum amount={isOrder ? row.finalAmount : row.totalAmount} />
      <small>{billNo}</small>
      {isOrder ? <Unpaid order={row} /> : <small />}
      <small>{quantityText(quantity)}</small>
      <small>
        {cancelled ? (
          <Tag>已作废</Tag>
        ) : (
          <Tag tone={synced ? 'success' : 'warning'}>{synced ? '已同步' : '待同步'}</Tag>
        )}
      </small>
    </>
  );
});

function Unpaid({ order: { unpaidAmount, cancelled } }: { readonly order: PurchaseOrderListItem }) {
  if (cancelled) return <small />;
  const isOpen = unpaidAmount !== null && unpaidAmount > 0;
  const sum = unpaidAmount === null ? HIDDEN_VALUE : formatAmountCompact(unpaidAmount, { grouping: true });
  return <small {...(isOpen && { 'data-tone': 'warning' })}>{`欠款 ${sum}`}</small>;
}
