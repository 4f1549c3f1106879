import { matchesPermission } from '@marwinto/shared/access';
import type { SellerRankingReport, SellerSort } from '@marwinto/shared/bridge';
import type { ReactNode } from 'react';
import { Choice, FromTo, Notice, Toolbar, WHOLE_FIGURE } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import { Hint } from '../hint.tsx';
import styles from '../reports.module.css';
import { buildReportDateFilter } from './report-filter.ts';
import type { RankingSection, Reports } from './reports.ts';
import { SlowSellers } from './slow-sellers.tsx';
import { TopSellers } from './top-sellers.tsx';

const SECTIONS: readonly { readonly value: RankingSection; readonly label: string }[] = [
  { value: 'best', label: '畅销' },
  { value: 'slow', label: '滞销' },
];
const SORTS: readonly { readonly value: SellerSort; readonly label: string }[] = [
  { value: 'quantity', label: '按件数' },
  { value: 'amount', label: '按金额' },
  { value: 'profit', label: '按毛利' },
];

export interface SellerRankingProps {
  readonly reports: Reports;
  readonly permissions: readonly string[];
  /** Shown while the list is awaited. */
  readonly waiting: ReactNode;
}

/** The best sellers and the slow ones. */
export function SellerRanking({ reports, permissions, waiting }: SellerRankingProps) {
  const { section, fields, view, error } = useStore(reports.store);
  const { ranking } = view;
  const canViewInventory = matchesPermission(permissions, 'sensitive.inventory.view');
  const canViewProfit = matchesPermission(permissions, 'sensitive.price.profit');
  const opensBills = matchesPermission(permissions, 'reports.sales.view');
  const isSlow = section === 'slow' && canViewInventory;
  const Table = isSlow ? SlowSellers : TopSellers;
  return (
    <>
      <Toolbar ends className={styles.sections}>
        <Choice
          look="filter"
          label="榜单"
          options={canViewInventory ? SECTIONS : SECTIONS.slice(0, 1)}
          value={isSlow ? 'slow' : 'best'}
          onChange={(next) => reports.showSection(next)}
        />
        {isSlow ? (
          <ArrivalDays reports={reports} />
        ) : (
          <Choice
            look="filter"
            label="排序"
            options={canViewProfit ? SORTS : SORTS.slice(0, 2)}
            value={fields.sortBy}
            onChange={(sortBy) => void reports.query({ sortBy })}
          />
        )}
      </Toolbar>
      <Notice tone="error">{error}</Notice>
      {ranking ? (
        <>
          {isSlow && <Hint>{describeSlowSellers(ranking)}</Hint>}
          <Table key={periodOf(ranking)} ranking={ranking} opensBills={opensBills} />
          {(isSlow ? ranking.slowSellers : ranking.topSellers).length === ranking.limit && (
            <Hint>{`只列出前 ${ranking.limit} 款`}</Hint>
          )}
        </>
      ) : (
        waiting
      )}
    </>
  );
}

function describeSlowSellers({ filter }: SellerRankingReport): string {
  const { arrivalDaysMin, arrivalDaysMax } = filter;
  return `最近一次进货在 ${arrivalDaysMin} 至 ${arrivalDaysMax} 天前、还有库存的商品。没有进货单的库存（如建档时录入的）不在其中。`;
}

/** Used as the key, so that the bills opened in one period aren't shown in another. */
function periodOf({ filter }: SellerRankingReport): string {
  const { sortBy: _, ...days } = filter;
  return Object.values(days).join();
}

function ArrivalDays({ reports }: Pick<SellerRankingProps, 'reports'>) {
  const { fields, error } = useStore(reports.store);
  const { arrivalDaysMin, arrivalDaysMax } = buildReportDateFilter(fields);
  return (
    <FromTo>
      到货天数
      <input
        {...WHOLE_FIGURE}
        aria-label="最小到货天数"
        inputMode="numeric"
        autoComplete="off"
        value={fields.arrivalDaysMin}
        onChange={(event) => reports.type({ arrivalDaysMin: event.target.value })}
      />
      至
      <input
        {...WHOLE_FIGURE}
        aria-label="最大到货天数"
        inputMode="numeric"
        autoComplete="off"
        aria-invalid={(error !== '' && arrivalDaysMax < arrivalDaysMin) || undefined}
        value={fields.arrivalDaysMax}
        onChange={(event) => reports.type({ arrivalDaysMax: event.target.value })}
      />
    </FromTo>
  );
}
