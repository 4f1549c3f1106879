import type { ProductDocument, SellerSort, TopSeller } from '@marwinto/shared/bridge';
import { formatLocalDayChapterLabel } from '@marwinto/shared/calendar';
import { formatQuantityTotal } from '@marwinto/shared/units';
import type { ReactNode } from 'react';
import { account } from '../../account.ts';
import { Bar, EmptyState, quantityText, Sheet, Sum } from '../../controls/index.ts';
import { ProductBills, ProductRow } from '../bills/product-bills.tsx';
import type { RankingTableProps } from './ranking-table.ts';

/** The figures of a product in the ranking, and of each of its bills. */
type Sales = Pick<TopSeller & ProductDocument, 'quantity' | 'salesAmount' | 'profit'>;

interface Measure {
  readonly heading: string;
  readonly read: (sales: Sales) => number | null;
  readonly show: (sales: Sales, unit: string | undefined) => ReactNode;
}

const MEASURES: Readonly<Record<SellerSort, Measure>> = {
  amount: {
    heading: '销售额',
    read: ({ salesAmount }) => salesAmount,
    show: ({ salesAmount }) => <Sum amount={salesAmount} />,
  },
  quantity: {
    heading: '件数',
    read: ({ quantity }) => quantity,
    show: ({ quantity }, unit) => countText(quantity, unit),
  },
  profit: {
    heading: '毛利',
    read: ({ profit }) => profit,
    show: ({ profit }) => <Sum sign={false} amount={profit} />,
  },
};
const SORTS = Object.keys(MEASURES) as SellerSort[];

/** The best sellers, with what is left of them in stock. The figure that sorts the list stands beside its bar. */
export function TopSellers({ ranking, opensBills }: RankingTableProps) {
  const { topSellers, filter, permissions } = ranking;
  const { sortBy, startDay, endDay } = filter;
  const measures = [sortBy, ...SORTS.filter((each) => each !== sortBy)]
    .filter((each) => each !== 'profit' || permissions.canViewProfit)
    .map((each) => MEASURES[each]);
  const { read } = MEASURES[sortBy];
  const largest = Math.max(...topSellers.map((product) => read(product) ?? 0), 1);
  const showsStock = permissions.canViewInventory;
  const showsSuppliers = topSellers.some(({ supplierName }) => supplierName !== null);
  const nameColumns = showsSuppliers ? 4 : 3;
  const figuresOf = (sales: Sales, unit: string | undefined): ReactNode =>
    measures.map(({ heading, show }) => <td key={heading}>{show(sales, unit)}</td>);
  if (topSellers.length === 0) return <EmptyState title="期间暂无销售" />;
  return (
    <Sheet label="畅销" hasBars>
      <thead>
        <tr>
          <th>款号</th>
          <th data-kind="text">分类</th>
          {showsSuppliers && <th data-kind="text">供应商</th>}
          <th />
          {measures.map(({ heading }) => (
            <th key={heading}>{heading}</th>
          ))}
          {showsStock && <th>库存</th>}
        </tr>
      </thead>
      <tbody>
        {topSellers.map((product, index) => {
          const { productBusinessId, categoryName, supplierName, inventory, measureUnit } = product;
          return (
            <ProductRow
              key={productBusinessId}
              place={index + 1}
              productCode={product.productCode}
              cells={
                <>
                  <td data-kind="text">{categoryName}</td>
                  {showsSuppliers && <td data-kind="text">{supplierName}</td>}
                  <td data-kind="bar">
                    <Bar share={(read(product) ?? 0) / largest} />
                  </td>
                  {figuresOf(product, measureUnit)}
                  {showsStock && (
                    <td data-low={(inventory ?? 0) <= 0 || undefined}>
                      {countText(inventory ?? 0, measureUnit)}
                    </td>
                  )}
                </>
              }
            >
              {opensBills && (
                <ProductBills
                  read={() => account.productDocuments({ startDay, endDay, productBusinessId })}
                  figure={`${product.quantity} ${product.salesAmount}`}
                  columns={nameColumns + measures.length + (showsStock ? 1 : 0)}
                  nameColumns={nameColumns}
                  note={(bill) => formatLocalDayChapterLabel(bill.billDate)}
                >
                  {(bill) => (
                    <>
                      {figuresOf(bill, measureUnit)}
                      {showsStock && <td />}
                    </>
                  )}
                </ProductBills>
              )}
            </ProductRow>
          );
        })}
      </tbody>
    </Sheet>
  );
}

/** Pieces need no unit. */
function countText(quantity: number, unit: string | undefined): string {
  return quantityText(formatQuantityTotal({ quantity, unit }, { pieceSuffix: '' }));
}
