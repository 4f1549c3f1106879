import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { PurchaseOrderListItem, PurchaseReturnListItem } from '@marwinto/shared/bridge';
import { shouldShowVoidAndReopenAction } from '@marwinto/shared/documents';
import {
  describeReopenedMoney,
  describeVoid,
  describeVoidedMoney,
  type VoidedMoney,
} from '@marwinto/shared/finance';
import { formatAmountFixed } from '@marwinto/shared/money';
import { formatDocumentQuantityTotal, formatQuantityTotal } from '@marwinto/shared/units';
import { VOID_EFFECTS } from '@marwinto/shared/vocabulary';
import { memo, type ReactNode, type Ref, useState } from 'react';
import { account } from '../account.ts';
import { type DocumentPayment, DocumentSettlementForm } from '../bills/index.ts';
import {
  Button,
  Choice,
  confirmReopen,
  confirmVoid,
  Days,
  LongList,
  type LongListHandle,
  Messages,
  PanelFilters,
  PanelHeader,
  Place,
  printDesktopDocument,
  RecordActions,
  Sum,
  Tag,
} from '../controls/index.ts';
import { EmptyList, emptyTitleOf, ListFailure, LoadMore, useStore } from '../state/index.ts';
import type { PurchaseDesk, PurchaseKind, RecordList } from './purchase-desk.ts';
import styles from './purchases.module.css';
import type { PurchaseRights } from './rights.ts';

export interface PurchaseRecordsProps {
  readonly ref: Ref<LongListHandle>;
  readonly desk: PurchaseDesk;
  readonly kind: PurchaseKind;
  readonly onKindChange: (kind: PurchaseKind) => void;
  readonly rights: PurchaseRights;
  /** Starts a new order from this one, which is voided first if asked for. */
  readonly onCopy: (billNo: string, voidFirst: boolean) => void;
}

type Row = PurchaseOrderListItem | PurchaseReturnListItem;

const KINDS: readonly { readonly value: PurchaseKind; readonly label: string }[] = [
  { value: 'order', label: '进货单' },
  { value: 'return', label: '采购退货单' },
];

/** What was bought and sent back, and what can still be done with it. */
export function PurchaseRecords(props: PurchaseRecordsProps) {
  const { desk, kind } = props;
  return kind === 'order' ? (
    <Records {...props} list={desk.orders} detailsOf={(row) => <OrderDetails {...props} order={row} />} />
  ) : (
    <Records {...props} list={desk.returns} detailsOf={(row) => <ReturnDetails {...props} row={row} />} />
  );
}

interface RecordsProps<Item extends Row> extends PurchaseRecordsProps {
  readonly list: RecordList<Item>;
  readonly detailsOf: (row: Item) => ReactNode;
}

function Records<Item extends Row>({ ref, kind, onKindChange, list, detailsOf }: RecordsProps<Item>) {
  const { query, items, hasMore, chosen, selection } = useStore(list.store);
  const { startDay, endDay, hideVoided } = query;
  const [showsDays, setShowsDays] = useState(startDay !== '' || endDay !== '');
  const noun = kind === 'order' ? '进货单' : '采购退货单';
  return (
    <Place label="进货记录">
      <PanelHeader
        actions={
          <>
            <Button
              variant="ghost"
              size="sm"
              aria-pressed={showsDays}
              onClick={() => setShowsDays(!showsDays)}
            >
              日期
            </Button>
            <Button
              variant="ghost"
              size="sm"
              aria-pressed={hideVoided}
              onClick={() => list.narrow({ hideVoided: !hideVoided })}
            >
              隐藏作废
            </Button>
          </>
        }
      >
        <Choice look="filter" label="进货记录" options={KINDS} value={kind} onChange={onKindChange} />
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
          detailsOf={detailsOf}
          end={hasMore && <LoadMore list={list} noun={noun} />}
        >
          {(row) => <RecordCells row={row} />}
        </LongList>
      ) : (
        <EmptyList list={list} title={emptyTitleOf(noun, query.keyword)} reading={`正在读取${noun}…`} />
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
      <small>{quantity}</small>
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
  return <small {...(isOpen && { 'data-tone': 'warning' })}>{`欠款 ${unpaidAmount ?? HIDDEN_VALUE}`}</small>;
}

/** More lines than these are looked at in the document centre. */
const SHOWN_LINES = 100;

function Lines({ lines }: Pick<Row, 'lines'>) {
  const shown = lines.slice(0, SHOWN_LINES);
  return (
    <ul className={styles.lines}>
      {shown.map(({ productCode, sku, colorName, sizeName, quantity, unitPrice }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a document's lines never move, and two may be alike.
        <li key={`${index} ${sku}`}>
          {`${productCode} ${colorName}/${sizeName} × ${quantity}${unitPrice === null ? '' : ` @ ¥${unitPrice}`}`}
        </li>
      ))}
      {lines.length > shown.length && <li>{`共 ${lines.length} 行`}</li>}
    </ul>
  );
}

function OrderDetails({
  desk,
  order,
  rights: { canCreate, seesPrices, canPrint },
  onCopy,
}: PurchaseRecordsProps & { readonly order: PurchaseOrderListItem }) {
  const { isBusy } = useStore(desk.store);
  const [isPaying, setIsPaying] = useState(false);
  const {
    billNo,
    supplierId,
    supplierName,
    finalAmount,
    settlementTarget: target,
    canVoid,
    voidedMoney,
  } = order;
  const canCopy = canCreate && seesPrices;
  const action = { variant: 'ghost', size: 'xs', disabled: isBusy } as const;
  const sum = finalAmount === null ? '' : `金额 ${formatAmountFixed(finalAmount)} 元。`;

  function pay(payment: DocumentPayment, clientRequestId: string): void {
    void desk.book({
      write: () =>
        account.createPayment({
          supplierId,
          ...payment,
          clientRequestId,
          ...(target && { documentTarget: target }),
        }),
      success: '进货单付款已记账',
      onWritten: () => setIsPaying(false),
    });
  }

  return (
    <>
      <RecordActions>
        {canPrint && <PrintButton desk={desk} docKind="purchaseOrder" billNo={billNo} />}
        <Button {...action} disabled={isBusy || !canCopy} onClick={() => onCopy(billNo, false)}>
          复制进货
        </Button>
        {shouldShowVoidAndReopenAction({ isCancelled: order.cancelled, canVoid, canCreate: canCopy }) && (
          <Button
            {...action}
            confirmation={confirmReopen(
              `进货单 ${billNo}`,
              `${sum}原单将先作废，撤销对应库存和账目变动，再复制商品供重新开单。${describeReopenedMoney(voidedMoney)}`,
            )}
            onClick={() => onCopy(billNo, true)}
          >
            作废重开
          </Button>
        )}
        {canVoid && (
          <VoidButton
            desk={desk}
            subject={`进货单 ${billNo}`}
            effect={sum + VOID_EFFECTS.purchase}
            money={voidedMoney}
            onVoid={() => account.voidPurchaseOrder(billNo)}
          />
        )}
        {/* The last one: its other name is longer, and nothing may slip under the pointer. */}
        {target && (
          <Button {...action} onClick={() => setIsPaying(!isPaying)}>
            {isPaying ? '取消付款' : `付款 ${billNo}`}
          </Button>
        )}
      </RecordActions>
      {isPaying && target && (
        <DocumentSettlementForm
          key={target.billNo}
          direction="payment"
          partner={{ id: supplierId, name: supplierName }}
          unpaid={target.expectedUnpaid}
          retail={undefined}
          disabled={isBusy}
          onSubmit={pay}
        />
      )}
      <Lines lines={order.lines} />
    </>
  );
}

interface ReturnDetailsProps extends Pick<PurchaseRecordsProps, 'desk' | 'rights'> {
  readonly row: PurchaseReturnListItem;
}

function ReturnDetails({ desk, rights, row }: ReturnDetailsProps) {
  const { billNo, canVoid } = row;
  return (
    <>
      <RecordActions>
        {rights.canPrint && <PrintButton desk={desk} docKind="purchaseReturn" billNo={billNo} />}
        {canVoid && (
          <VoidButton
            desk={desk}
            subject={`采购退货单 ${billNo}`}
            effect={VOID_EFFECTS.purchaseReturn}
            money={null}
            onVoid={() => account.voidPurchaseReturn(billNo)}
          />
        )}
      </RecordActions>
      <Lines lines={row.lines} />
    </>
  );
}

interface PrintButtonProps {
  readonly desk: PurchaseDesk;
  readonly docKind: 'purchaseOrder' | 'purchaseReturn';
  readonly billNo: string;
}

function PrintButton({ desk, docKind, billNo }: PrintButtonProps) {
  const { isBusy } = useStore(desk.store);
  return (
    <Button
      variant="ghost"
      size="xs"
      disabled={isBusy}
      onClick={() => printDesktopDocument({ ...desk.reporters, docKind, billNo })}
    >
      打印
    </Button>
  );
}

interface VoidButtonProps {
  readonly desk: PurchaseDesk;
  /** Such as 进货单 PO-1. */
  readonly subject: string;
  readonly effect: string;
  readonly money: VoidedMoney | null;
  readonly onVoid: () => Promise<void>;
}

function VoidButton({ desk, subject, effect, money, onVoid }: VoidButtonProps) {
  const { isBusy } = useStore(desk.store);
  return (
    <Button
      variant="danger"
      size="xs"
      disabled={isBusy}
      confirmation={confirmVoid(subject, effect + describeVoidedMoney(money))}
      onClick={() => void desk.book({ write: onVoid, success: describeVoid(`已作废${subject}`, money) })}
    >
      作废{subject}
    </Button>
  );
}
