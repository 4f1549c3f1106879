import type { CashierDaySummary, SalesBrowseRow } from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { yuanText } from '@marwinto/shared/money';
import { formatSalesSettlementMethod } from '@marwinto/shared/retail';
import { formatPaymentMethodLabel } from '@marwinto/shared/vocabulary';
import {
  Button,
  Check,
  DayInput,
  Figures,
  Money,
  PanelBody,
  PanelHeader,
  Place,
  quantityText,
  RecordList,
  RecordRow,
} from '../../controls/index.ts';
import { keepKeysUntil } from '../../keys/index.ts';
import { LoadMore, useStore } from '../../state/index.ts';
import styles from './sales-history.module.css';
import type { SalesHistory } from './sales-history.ts';

export interface SalesHistoryListProps {
  readonly history: SalesHistory;
}

/** The name of the list. */
export const SALES = '销售单';

/** The sales of a day, or the user's own ones with their sums. */
export function SalesHistoryList({ history }: SalesHistoryListProps) {
  const { list } = history;
  const { query, items, page, isRead } = useStore(list.store);
  const { original } = useStore(history.store);
  const { day, keyword, hideVoided, isDayClose } = query;
  const summary = page?.summary;
  const nothing = hideVoided || isDayClose ? '这一天没有符合条件的销售单' : '这一天还没有销售单';
  return (
    <Place label="当天销售">
      <PanelHeader
        actions={
          <>
            <Button
              variant="ghost"
              size="sm"
              aria-pressed={isDayClose}
              onClick={() => void history.showDayClose(!isDayClose)}
            >
              日结
            </Button>
            <DayInput
              className={styles.day}
              aria-label="日期"
              placeholder="今天"
              value={day}
              onChange={(next) => void history.narrow({ day: next })}
            />
          </>
        }
      >
        <Check
          checked={hideVoided || isDayClose}
          disabled={isDayClose}
          onChange={(isHidden) => void history.narrow({ hideVoided: isHidden })}
        >
          隐藏作废
        </Check>
      </PanelHeader>
      <PanelBody>
        {summary && <DayClose summary={summary} />}
        {isRead && (
          <RecordList label={SALES} empty={keyword ? `这一天没有找到「${keyword}」` : nothing}>
            {items.map((row) => (
              <SaleRow
                key={row.billNo}
                row={row}
                isCurrent={row.billNo === original?.billNo}
                onClick={() => keepKeysUntil(history.lookup(row.billNo))}
              />
            ))}
          </RecordList>
        )}
        <LoadMore list={list} />
      </PanelBody>
    </Place>
  );
}

function DayClose({ summary }: { readonly summary: CashierDaySummary }) {
  const { count, quantity, amount, cash, otherMethods, unpaid, stock } = summary;
  return (
    <>
      <p className={styles.scope}>只算您自己开的单、收的钱和退的钱；作废单退的钱，算在退的那天</p>
      <Figures
        look="grid"
        items={[
          { label: '销售额', value: <Money amount={amount} /> },
          { label: '单数', value: `${count} 单` },
          { label: '未收', value: <Money amount={unpaid} /> },
          { label: '件数', value: quantityText(quantity) },
          { label: '现金收款', value: <Money amount={cash} /> },
          { label: '库存变动', value: quantityText(stock) },
          ...otherMethods.map(({ paymentMethod, amount: received }) => ({
            label: `${formatPaymentMethodLabel(paymentMethod)}收款`,
            value: <Money amount={received} />,
          })),
        ]}
      />
    </>
  );
}

interface SaleRowProps {
  readonly row: SalesBrowseRow;
  readonly isCurrent: boolean;
  readonly onClick: () => void;
}

function SaleRow({ row, isCurrent, onClick }: SaleRowProps) {
  const { billDate, customer, amount, unpaid, cancelled, paymentMethod } = row;
  const isOpen = !cancelled && unpaid > 0;
  const state = cancelled ? '已作废' : formatSalesSettlementMethod(paymentMethod);
  return (
    <RecordRow tone={cancelled ? 'void' : undefined} isCurrent={isCurrent} onClick={onClick}>
      <b>{customer}</b>
      <Money amount={amount} />
      <small>{formatMoment(billDate)}</small>
      <small {...(isOpen && { 'data-tone': 'warning' })}>{isOpen ? `未收 ${yuanText(unpaid)}` : state}</small>
    </RecordRow>
  );
}
