/*
 * Reads the purchases of a period in one answer and draws them as two lists, suppliers and orders.
 * The Breakdown made here holds the answer, and the component shows nothing but the desk's
 * messages until it is there. Both lists draw a portion of their rows through usePortion, while
 * their totals are summed over the full arrays.
 */
import type {
  PurchaseOrderReportRow,
  PurchaseBreakdown as Purchases,
  ReportRange,
  SupplierPurchases,
} from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { yuanText } from '@marwinto/shared/money';
import { sumAmounts } from '@marwinto/shared/reports';
import { formatQuantityTotal } from '@marwinto/shared/units';
import { account } from '../../account.ts';
import { DocumentLink } from '../../bills/index.ts';
import { Money, quantityText, RecordList, RecordRow } from '../../controls/index.ts';
import { DeskMessages, useStore } from '../../state/index.ts';
import { usePortion } from '../bills/use-portion.tsx';
import { ListTotal } from '../list-total.tsx';
import { Opened } from '../opened.tsx';
import { Breakdown } from './breakdown.tsx';

export const SUPPLIER_RANKING = '供应商进货排行';

/**
 * The reader ignores the shown answer that a refresh hands over, since there are no pages to catch
 * up with.
 */
export function createPurchaseBreakdown(range: ReportRange): Breakdown<Purchases> {
  return new Breakdown('读取进货报表失败', () => account.purchaseBreakdown(range));
}

/** The purchases of a period by supplier, and each order. */
export function PurchaseBreakdown({ breakdown }: { readonly breakdown: Breakdown<Purchases> }) {
  const { answer } = useStore(breakdown.store);
  return (
    <>
      {answer && (
        <section>
          <Suppliers suppliers={answer.suppliers} />
          <Orders orders={answer.orders} />
        </section>
      )}
      <DeskMessages desk={breakdown.desk} />
    </>
  );
}

/**
 * The rank is the position in the answer, so the suppliers must arrive in their order; nothing is
 * sorted here. A portion starts at the first row, so the numbers stay right as it grows: of 250
 * suppliers, 100, 200 and then 250 are shown.
 */
function Suppliers({ suppliers }: Pick<Purchases, 'suppliers'>) {
  const { shown, more } = usePortion(suppliers);
  return (
    <Opened title={SUPPLIER_RANKING}>
      <RecordList label={SUPPLIER_RANKING} empty="期间暂无供应商进货">
        {shown.map((supplier, index) => (
          <RecordRow key={supplier.supplierId}>
            <b>{`${index + 1}. ${supplier.supplierName}`}</b>
            <Money amount={supplier.purchaseAmount} />
            <small>{`${quantityOf(supplier)} · ${supplier.orderCount} 单`}</small>
          </RecordRow>
        ))}
      </RecordList>
      {more}
      <ListTotal amount={sumAmounts(suppliers, ({ purchaseAmount }) => purchaseAmount)} />
    </Opened>
  );
}

/**
 * A weighed quantity comes as finished text and takes precedence; the plain number is formatted
 * when that text is null or undefined.
 */
function quantityOf({ purchaseQuantity: quantity, weighedQuantityText }: SupplierPurchases): string {
  return quantityText(weighedQuantityText ?? formatQuantityTotal({ quantity }, { spaced: true }));
}

/**
 * This list has a portion of its own, apart from that of the suppliers. A refresh keeps its
 * length, because the component stays mounted, while closing the details brings it back to 100.
 */
function Orders({ orders }: { readonly orders: readonly PurchaseOrderReportRow[] }) {
  const { shown, more } = usePortion(orders);
  return (
    <>
      <h3>采购订单明细</h3>
      <RecordList label="采购订单明细" empty="期间暂无采购订单">
        {shown.map(({ id, billNo, supplierName, billDate, finalAmount, paidAmount }) => (
          <RecordRow key={id}>
            <b>{supplierName}</b>
            <Money amount={finalAmount} />
            <small>
              <DocumentLink category="purchase" billNo={billNo} />
              {` · ${formatMoment(billDate)}`}
            </small>
            {/* Returned goods have settled a part of it too. */}
            <small>{`已结 ${yuanText(paidAmount)}`}</small>
          </RecordRow>
        ))}
      </RecordList>
      {more}
      <ListTotal amount={sumAmounts(orders, ({ finalAmount }) => finalAmount)} />
    </>
  );
}
