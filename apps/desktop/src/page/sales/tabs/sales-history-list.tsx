import type { SalesBrowseRow } from '@marwinto/shared/bridge';
import { formatAmountFixed } from '@marwinto/shared/money';
import { formatSalesSettlementMethod } from '@marwinto/shared/retail';
import {
  Button,
  Choice,
  DayInput,
  Figures,
  Money,
  PanelBody,
  PanelHeader,
  Place,
  RecordList,
  RecordRow,
} from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { Desk } from '../desk/desk.ts';
import styles from './sales-history.module.css';
import type { SalesHistory } from './sales-history.ts';

const VIEWS = [
  { value: 'all', label: '全部' },
  { value: 'valid', label: '隐藏作废' },
  { value: 'close', label: '日结' },
] as const;

export interface SalesHistoryListProps {
  readonly desk: Desk;
  readonly history: SalesHistory;
}

/** The sales of a day, or the user's own ones with their sums. */
export function SalesHistoryList({ desk, history }: SalesHistoryListProps) {
  const { view, isBusy } = useStore(desk.store);
  const { day, hideVoided, isDayClose, page } = useStore(history.store);
  const shown = isDayClose ? 'close' : hideVoided ? 'valid' : 'all';
  const summary = page?.summary;
  return (
    <Place label="当天销售">
      <PanelHeader
        actions={
          <DayInput
            className={styles.day}
            aria-label="日期"
            placeholder="今天"
            value={day}
            onChange={(next) => {
              history.store.set({ day: next });
              void history.runBrowse(0, isDayClose);
            }}
          />
        }
      >
        <Choice
          look="filter"
          label="销售记录"
          options={VIEWS}
          value={shown}
          disabled={isBusy}
          onChange={(next) => void history.runBrowse(0, next === 'close', next === 'valid')}
        />
      </PanelHeader>
      <PanelBody>
        {summary && (
          <Figures
            look="grid"
            items={[
              { label: '销售额', value: <Money amount={summary.amount} /> },
              { label: '单数', value: `${summary.count} 单` },
              { label: '现金收款', value: <Money amount={summary.cash} /> },
              { label: '件数', value: summary.quantity },
              { label: '未收', value: <Money amount={summary.unpaid} /> },
              { label: '库存变动', value: String(summary.stock).replace('-', '−') },
            ]}
          />
        )}
        {page && (
          <RecordList label="销售单" empty="这一天还没有销售单">
            {page.rows.map((row) => (
              <SaleRow
                key={row.billNo}
                row={row}
                isCurrent={row.billNo === view.original?.billNo}
                onClick={() => void history.lookup(row.billNo)}
              />
            ))}
          </RecordList>
        )}
        {page?.hasMore && (
          <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => history.loadMore()}>
            加载更多
          </Button>
        )}
      </PanelBody>
    </Place>
  );
}

interface SaleRowProps {
  readonly row: SalesBrowseRow;
  readonly isCurrent: boolean;
  readonly onClick: () => void;
}

function SaleRow({ row, isCurrent, onClick }: SaleRowProps) {
  const { billNo, customer, amount, unpaid, cancelled, paymentMethod } = row;
  const isOpen = !cancelled && unpaid > 0;
  const state = cancelled ? '已作废' : formatSalesSettlementMethod(paymentMethod);
  return (
    <RecordRow tone={cancelled ? 'void' : undefined} isCurrent={isCurrent} onClick={onClick}>
      <b>{customer}</b>
      <Money amount={amount} />
      <small>{billNo.replace(/^[A-Z]+-\d{8}-/, '')}</small>
      <small {...(isOpen && { 'data-tone': 'warning' })}>
        {isOpen ? `未收 ¥${formatAmountFixed(unpaid, { grouping: true })}` : state}
      </small>
    </RecordRow>
  );
}
