import type { PreorderDetail } from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { buildPickupOrderList, type PickupOrderListItem } from '@marwinto/shared/documents';
import { readReopenedBillNo } from '@marwinto/shared/finance';
import { yuanText } from '@marwinto/shared/money';
import { useLayoutEffect, useRef } from 'react';
import {
  Button,
  Dialog,
  EmptyState,
  Messages,
  Money,
  Notice,
  PanelBody,
  PanelHeader,
  Place,
  printPackingList,
  quantityText,
  RecordList,
  RecordRow,
  Tag,
} from '../../controls/index.ts';
import { ListFailure, LoadMore, useStore } from '../../state/index.ts';
import type { SalesDesk } from '../desk/desk.ts';
import type { Preorders } from './preorders.ts';

export interface PickupDialogProps {
  readonly desk: SalesDesk;
  readonly preorders: Preorders;
}

/** The preorders that wait for their pickup, and what the chosen one holds. */
export function PickupDialog({ desk, preorders }: PickupDialogProps) {
  const { isBusy: isWorking, error, status } = useStore(desk.store);
  const { inspected } = useStore(preorders.store);
  const { list } = preorders;
  const { query, items, isRead, isBusy: isReading } = useStore(list.store);
  const { includeCompleted } = query;
  const orders = buildPickupOrderList(items);
  const isBusy = isWorking || isReading;
  const waiting = useRef<HTMLElement>(null);

  // The focus goes to the first preorder, unless the user has moved it already.
  useLayoutEffect(() => {
    if (isRead && !document.activeElement?.closest('dialog section')) {
      waiting.current?.querySelector<HTMLElement>('li > button')?.focus({ focusVisible: true });
    }
  }, [isRead]);

  return (
    <Dialog
      title="取单"
      size="l"
      tools={
        <>
          <Button
            variant="ghost"
            size="sm"
            aria-pressed={includeCompleted}
            disabled={isBusy}
            onClick={() => list.narrow({ includeCompleted: !includeCompleted })}
          >
            {includeCompleted ? '仅看待处理' : '包含已完成'}
          </Button>
          <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void list.apply()}>
            刷新列表
          </Button>
        </>
      }
      leave="返回开单"
      onClose={() => preorders.close()}
      isBusy={isWorking}
      actions={inspected && <InspectedActions {...{ desk, preorders, inspected, isBusy }} />}
    >
      <Place ref={waiting} label="待取单">
        <PanelBody>
          {isRead ? (
            <RecordList label="待取单列表" empty="暂无预订单">
              {orders.map((order) => (
                <OrderRow
                  key={order.key}
                  order={order}
                  isCurrent={order.id === inspected?.requestId}
                  {...{ preorders, isBusy }}
                />
              ))}
            </RecordList>
          ) : (
            isReading && <Notice>正在读取预订单…</Notice>
          )}
          <LoadMore list={list} />
        </PanelBody>
      </Place>
      <Place label="预订单商品明细" surface="workspace">
        {inspected ? (
          <>
            <PanelHeader title={inspected.detail.customerName} level={3} />
            <PanelBody>
              <Items items={inspected.detail.items} />
            </PanelBody>
          </>
        ) : (
          <PanelBody>
            <EmptyState description="选择左侧预订单查看商品明细或取单开单" />
          </PanelBody>
        )}
        <Messages>
          <Notice tone="error">{error}</Notice>
          <ListFailure list={list} />
          <Notice tone="info">{status}</Notice>
        </Messages>
      </Place>
    </Dialog>
  );
}

interface OrderRowProps {
  readonly order: PickupOrderListItem;
  readonly isCurrent: boolean;
  readonly isBusy: boolean;
  readonly preorders: Preorders;
}

function OrderRow({ order, isCurrent, isBusy, preorders }: OrderRowProps) {
  const { id, customerName, source, status, itemCount, totalAmount, remark } = order;
  const isWaiting = status === 'submitted';
  const reopened = source === 'manual' && readReopenedBillNo(remark);
  return (
    <RecordRow
      isCurrent={isCurrent}
      onClick={() => void preorders.handleInspectPreorder(id)}
      actions={
        <>
          <Button
            variant="ghost"
            size="xs"
            disabled={isBusy}
            onClick={() => preorders.handleInspectPreorder(id)}
          >
            详情
          </Button>
          {isWaiting && (
            <>
              <Button
                variant="ghost"
                size="xs"
                disabled={isBusy}
                onClick={() => preorders.handlePickPreorder(id)}
              >
                取单
              </Button>
              <Button
                variant="danger"
                size="xs"
                disabled={isBusy}
                confirmation={{
                  title: `取消${customerName}的预订单？`,
                  description: `取消后不能恢复，需要时请重新下单。${reopened ? `原单 ${reopened} 已作废，收过的钱请退给顾客。` : ''}`,
                  confirmLabel: '确认取消',
                }}
                onClick={() => preorders.handleCancelPreorder(id)}
              >
                取消
              </Button>
            </>
          )}
        </>
      }
    >
      <b>{customerName}</b>
      <Money amount={totalAmount} />
      <small>{[`${itemCount} 款`, remark].filter(Boolean).join(' · ')}</small>
      <small>
        <Tag>{source === 'miniprogram' ? '客户下单' : '手工预订'}</Tag>{' '}
        <Tag>{isWaiting ? '待取单' : '已完成'}</Tag>
      </small>
    </RecordRow>
  );
}

function Items({ items }: Pick<PreorderDetail['detail'], 'items'>) {
  return (
    <RecordList label="预订单商品明细" empty="无商品明细">
      {items.map((item) => (
        <RecordRow key={`${item.skuBusinessId} ${item.colorName} ${item.sizeName}`}>
          <b>{item.productCode}</b>
          <Money amount={item.amount} />
          <small>
            {[
              item.specLabel || `${item.colorName} ${item.sizeName}`.trim(),
              // Quantity and price must speak of the same unit, which is a pack where packs are counted.
              `${quantityText(item.quantityText ?? item.quantity)} × ${item.unitPriceText ?? yuanText(item.unitPrice)}`,
            ]
              .filter(Boolean)
              .join(' · ')}
          </small>
        </RecordRow>
      ))}
    </RecordList>
  );
}

interface InspectedActionsProps extends PickupDialogProps {
  readonly inspected: PreorderDetail;
  readonly isBusy: boolean;
}

function InspectedActions({ desk, preorders, inspected, isBusy }: InspectedActionsProps) {
  const { isSharing } = useStore(desk.store);
  const { requestId, submittedAt, detail, settlement } = inspected;
  const pick = useRef<HTMLButtonElement>(null);

  // The next Enter takes up a preorder that was looked into, but never one that is on the bill already.
  const shown = useRef('');
  useLayoutEffect(() => {
    if (isBusy || shown.current === requestId) return;
    shown.current = requestId;
    if (!preorders.isInHand(requestId)) pick.current?.focus({ focusVisible: true });
  }, [isBusy, requestId, preorders]);

  const facts = [
    `提交时间：${formatMoment(submittedAt)}`,
    // The amount is only expected: a preorder is paid at the pickup.
    typeof settlement?.paidAmount === 'number' && `预计实收：${yuanText(settlement.paidAmount)}`,
    detail.remark && `备注：${detail.remark}`,
  ];
  return (
    <>
      <span>{facts.filter(Boolean).join(' · ')}</span>
      <Button disabled={isSharing} onClick={() => printPackingList(requestId, desk.reporters)}>
        打印配货单
      </Button>
      {detail.status !== 'finish' && (
        <Button
          ref={pick}
          variant="primary"
          disabled={isBusy}
          onClick={() => preorders.handlePickPreorder(requestId)}
        >
          取单
        </Button>
      )}
    </>
  );
}
