import { HIDDEN_VALUE } from '@marwinto/shared/access';
import { formatLocalDayChapterLabel } from '@marwinto/shared/calendar';
import { account } from '../../account.ts';
import { EmptyState, Money, quantityText, Sheet } from '../../controls/index.ts';
import { ProductBills, ProductRow } from '../bills/product-bills.tsx';
import type { RankingTableProps } from './ranking-table.ts';

/** Goods that are still in the shop although they came in a while ago. */
export function SlowSellers({ ranking, opensBills }: RankingTableProps) {
  const { slowSellers, permissions } = ranking;
  const { arrivalDaysMin, arrivalDaysMax } = ranking.filter;
  if (slowSellers.length === 0) return <EmptyState title="没有滞销的商品" />;
  return (
    <Sheet label="滞销">
      <thead>
        <tr>
          <th>款号</th>
          <th data-kind="text">分类</th>
          <th>滞销库存</th>
          <th>到货后销量</th>
          <th>到货天数</th>
          <th>进价</th>
          <th>最近进货</th>
        </tr>
      </thead>
      <tbody>
        {slowSellers.map((product, index) => {
          const { productBusinessId, categoryName, inventory, salesQuantity, arrivalDays } = product;
          const price = product.costPrice || product.supplierPrice || undefined;
          return (
            <ProductRow
              key={productBusinessId}
              place={index + 1}
              productCode={product.productCode}
              cells={
                <>
                  <td data-kind="text">{categoryName ?? '未分类'}</td>
                  <td>{quantityText(inventory)}</td>
                  <td>{quantityText(salesQuantity)}</td>
                  <td>{arrivalDays}</td>
                  <td>{permissions.canViewCost ? <Money sign={false} amount={price} /> : HIDDEN_VALUE}</td>
                  <td>{formatLocalDayChapterLabel(product.lastPurchaseDate)}</td>
                </>
              }
            >
              {opensBills && (
                <ProductBills
                  read={() =>
                    account.slowSellerDocuments({ productBusinessId, arrivalDaysMin, arrivalDaysMax })
                  }
                  figure={String(salesQuantity)}
                  columns={7}
                  nameColumns={3}
                >
                  {(bill) => (
                    <>
                      <td>{quantityText(bill.quantity)}</td>
                      <td colSpan={2} />
                      <td>{formatLocalDayChapterLabel(bill.billDate)}</td>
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
