import type { FigureDocument, FigureDocumentPage, ReportFigure, ReportRange } from '@marwinto/shared/bridge';
import { useEffect } from 'react';
import { account } from '../../account.ts';
import { Toolbar } from '../../controls/index.ts';
import { ListFailure, LoadMore, PagedList, useOnce, useStore } from '../../state/index.ts';
import { Opened } from '../opened.tsx';
import { useOtherFigures } from '../use-other-figures.ts';
import { BillSheet } from './bill-sheet.tsx';

/** A bill may count for more than one figure, each time with its part. */
const HEADINGS: Readonly<
  Record<ReportFigure, { readonly title: string; readonly partner?: string; readonly amount?: string }>
> = {
  sold: { title: '开单明细', amount: '优惠前金额' },
  discounts: { title: '优惠明细', amount: '优惠' },
  returned: { title: '退货明细', amount: '退货金额' },
  purchased: { title: '进货明细', partner: '供应商' },
  sentBack: { title: '采购退货明细', partner: '供应商' },
};

export interface FigureBillsProps {
  readonly figure: ReportFigure;
  readonly range: ReportRange;
  /** Changes whenever the bills behind the figure may have changed. */
  readonly figures: unknown;
}

/** The bills that a figure is made of. */
export function FigureBills({ figure, range, figures }: FigureBillsProps) {
  const { title, ...headings } = HEADINGS[figure];
  const list = useOnce(
    () =>
      new PagedList<FigureDocument, object, FigureDocumentPage>({
        query: {},
        keyOf: ({ id }) => id,
        failure: '单据加载失败，请重试',
        read: (_, { offset, limit }) =>
          account.figureDocuments({ ...range, figure, offset, ...(limit && { limit }) }),
      }),
  );
  useEffect(() => {
    void list.apply();
    return () => list.close();
  }, [list]);
  useOtherFigures(figures, async () => {
    if (list.store.get().isRead) await list.retry();
  });
  const { items, page } = useStore(list.store);
  return (
    <Opened title={title}>
      {page && <BillSheet {...headings} label={title} bills={items} total={{ amount: page.total }} />}
      <Toolbar>
        <LoadMore list={list} />
      </Toolbar>
      <ListFailure list={list} />
    </Opened>
  );
}
