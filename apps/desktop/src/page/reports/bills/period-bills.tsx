import type { ReportRange, TimelineDocumentRow } from '@marwinto/shared/bridge';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { useEffect } from 'react';
import { account } from '../../account.ts';
import { Toolbar } from '../../controls/index.ts';
import { ListFailure, LoadMore, PagedList, useOnce, useStore } from '../../state/index.ts';
import { Opened } from '../opened.tsx';
import { useOtherFigures } from '../use-other-figures.ts';
import { BillSheet } from './bill-sheet.tsx';

/** How each kind of bills is headed. An exchange has the difference between what came back and what went out. */
const HEADINGS = {
  sales: { title: '销售单' },
  salesReturn: { title: '销售退换货单', amount: '差额' },
  purchase: { title: '进货单', partner: '供应商' },
  purchaseReturn: { title: '采购退货单', partner: '供应商' },
} as const satisfies Partial<Record<DocumentCenterType, object>>;
export type BillKind = keyof typeof HEADINGS;

export interface PeriodBillsProps {
  readonly kind: BillKind;
  readonly range: ReportRange;
  /** What the bills add up to: once they are others, so are the bills. */
  readonly figures: unknown;
}

/** All bills of one kind, without what was voided. */
export function PeriodBills({ kind, range, figures }: PeriodBillsProps) {
  const { title, ...headings } = HEADINGS[kind];
  const { startDay, endDay } = range;
  const list = useOnce(
    () =>
      new PagedList<TimelineDocumentRow, object>({
        query: {},
        keyOf: ({ id }) => id,
        failure: '单据加载失败，请重试',
        async read(_, { offset, limit }) {
          const { rows, ...page } = await account.listDocumentTimeline({
            ...{ documentType: kind, startDay, endDay, hideVoided: true, keyword: '', offset },
            ...(limit && { limit }),
          });
          return { ...page, items: rows.filter((row) => row.kind === 'document') };
        },
      }),
  );
  useEffect(() => {
    void list.apply();
    return () => list.close();
  }, [list]);
  useOtherFigures(figures, async () => {
    if (list.store.get().isRead) await list.retry();
  });
  const { items, isRead } = useStore(list.store);
  return (
    <Opened title={title}>
      {isRead && (
        <BillSheet
          {...headings}
          label={title}
          bills={items.map(({ businessDateIso, ...bill }) => ({
            ...bill,
            category: kind,
            billDate: businessDateIso,
          }))}
        />
      )}
      <Toolbar>
        <LoadMore list={list} />
      </Toolbar>
      <ListFailure list={list} />
    </Opened>
  );
}
