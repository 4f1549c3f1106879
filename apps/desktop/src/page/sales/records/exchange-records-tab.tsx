import type { SalesExchangeListItem } from '@marwinto/shared/bridge';
import { describeVoidedMoney } from '@marwinto/shared/finance';
import { addQuantities, amountText, signOf } from '@marwinto/shared/money';
import { VOID_EFFECTS } from '@marwinto/shared/vocabulary';
import { useEffect } from 'react';
import { DocumentSettlementForm } from '../../bills/index.ts';
import {
  Button,
  confirmVoid,
  Icon,
  Messages,
  Money,
  PanelBody,
  PanelHeader,
  Place,
  printDesktopDocument,
  quantityText,
  RecordList,
  RecordRow,
  SearchHeader,
} from '../../controls/index.ts';
import { keepKeysUntil } from '../../keys/index.ts';
import {
  emptyTitleOf,
  HideVoided,
  ListFailure,
  LoadMore,
  RecordSearchField,
  useStore,
} from '../../state/index.ts';
import type { SalesDesk } from '../desk/desk.ts';
import type { ExchangeRecords } from './exchange-records.ts';

export interface ExchangeRecordsTabProps {
  readonly desk: SalesDesk;
  readonly records: ExchangeRecords;
}

/** The exchange bills of late, beside the form for a new one. */
export function ExchangeRecordsTab({ desk, records }: ExchangeRecordsTabProps) {
  const { list } = records;
  const { query, items, isRead } = useStore(list.store);
  const { isBusy } = useStore(desk.store);
  const nothing = isRead ? emptyTitleOf('销售退换货单', query) : '';
  // Exchanges aren't listed before the trading mode is known.
  const isUnconfirmed = useStore(desk.till, (till) => till.confirmedRetailMode === undefined);

  useEffect(() => {
    void list.retry();
  }, [list]);

  return (
    <Place label="最近退换货单记录">
      <PanelHeader title="最近退换货单记录">
        <HideVoided list={list} />
      </PanelHeader>
      <SearchHeader
        onSubmit={() => keepKeysUntil(list.find())}
        actions={
          <Button type="submit" aria-label="查询退换货单" disabled={isBusy}>
            <Icon name="search" size={17} />
          </Button>
        }
      >
        <RecordSearchField
          label="检索退换货单"
          placeholder="搜单号 / 客户姓名或拼音 / 商品款号 / 备注"
          records={list}
          store={list.store}
        />
      </SearchHeader>
      <PanelBody>
        <RecordList
          label="销售退换货列表"
          empty={isUnconfirmed ? '经营模式待确认，请联网同步后再试' : nothing}
        >
          {items.map((row) => (
            <ExchangeRow key={row.billNo} row={row} desk={desk} records={records} />
          ))}
        </RecordList>
        <LoadMore list={list} noun="退换货单" />
      </PanelBody>
      <Messages>
        <ListFailure list={list} />
      </Messages>
    </Place>
  );
}

function ExchangeRow({
  row,
  desk,
  records,
}: ExchangeRecordsTabProps & { readonly row: SalesExchangeListItem }) {
  const { isBusy, isSharing } = useStore(desk.store);
  const { confirmedRetailMode } = useStore(desk.till);
  const { list } = records;
  const { chosen } = useStore(list.store);
  const { collecting } = useStore(records.store);
  const { billNo, cancelled, netAmount, unpaidAmount, settlementTarget } = row;
  const isInHand = chosen?.billNo === billNo;
  const isCollecting = isInHand && collecting === billNo;
  return (
    <RecordRow
      tone={cancelled ? 'void' : row.synced ? undefined : 'pending'}
      isCurrent={isInHand}
      isOpen={isInHand}
      onClick={() => list.choose(isInHand ? undefined : row)}
      actions={
        <>
          <Button
            variant="ghost"
            size="xs"
            disabled={isSharing}
            onClick={() => printDesktopDocument({ ...desk.reporters, docKind: 'salesExchange', billNo })}
          >
            打印
          </Button>
          {settlementTarget && (
            <Button
              variant="ghost"
              size="xs"
              data-back={isCollecting || undefined}
              disabled={isBusy}
              onClick={() => {
                list.choose(row);
                records.store.set({ collecting: isCollecting ? '' : billNo });
              }}
            >
              {isCollecting ? '取消收款' : `收款 ${billNo}`}
            </Button>
          )}
          {row.canVoid && !cancelled && (
            <Button
              variant="danger"
              size="xs"
              disabled={isBusy}
              confirmation={confirmVoid(
                `退换货单 ${billNo}`,
                VOID_EFFECTS.salesReturn + describeVoidedMoney(row.voidedMoney),
              )}
              onClick={() => records.void(row)}
            >
              作废
            </Button>
          )}
        </>
      }
      details={
        isCollecting &&
        settlementTarget && (
          <DocumentSettlementForm
            key={billNo}
            direction="receipt"
            partner={{ id: row.customerId, name: row.customerName }}
            unpaid={settlementTarget.expectedUnpaid}
            retail={confirmedRetailMode}
            disabled={isBusy}
            onSubmit={(payment, requestId) => void records.collect(row, payment, requestId)}
          />
        )
      }
    >
      <b>{row.customerName}</b>
      <Money label="净额" amount={netAmount} />
      <small>{billNo}</small>
      <small {...(!cancelled && unpaidAmount > 0 && { 'data-tone': 'warning' })}>
        {settlementLabel(row)}
      </small>
      <small>{`退 ${quantityOf(row.returnLines)} / 换 ${quantityOf(row.exchangeLines)}`}</small>
      <small>{!cancelled && netAmount > 0 && `应收余款 ${amountText(unpaidAmount)} 元`}</small>
    </RecordRow>
  );
}

function settlementLabel({ cancelled, netAmount, unpaidAmount }: SalesExchangeListItem): string {
  if (cancelled) return '已作废';
  const labels = { positive: unpaidAmount > 0 ? '需补差' : '已收齐', negative: '应退款', zero: '平账' };
  return labels[signOf(netAmount)];
}

function quantityOf(lines: SalesExchangeListItem['returnLines']): string {
  return quantityText(addQuantities(...lines.map(({ quantity }) => quantity)));
}
