import type { RestockReason, RestockRecommendation } from '@marwinto/shared/bridge';
import { useMemo } from 'react';
import { fromAdminProduct, type Suggestions } from '../bills/index.ts';
import { quantityText, Tag } from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import type { Restock } from './restock.ts';

const URGENCY: Partial<Record<RestockReason, string>> = {
  recent_sales_out_of_stock: '断货',
  recent_sales_low_stock: '将断',
};

/** The supplier's goods that the shop is running out of, for the pane beside the bill. */
export function useRestock(restock: Restock): Suggestions {
  const { recommendations } = useStore(restock.store);
  return useMemo(
    () => ({
      title: '补货建议',
      products: recommendations.map((recommendation) => ({
        product: fromAdminProduct(recommendation.product, 'cost'),
        tags: reasonOf(recommendation),
      })),
    }),
    [recommendations],
  );
}

function reasonOf({ recentSalesQuantity, recommendationReason }: RestockRecommendation) {
  if (recentSalesQuantity <= 0) return undefined;
  const urgency = URGENCY[recommendationReason];
  const sold = `30天卖 ${quantityText(recentSalesQuantity)}`;
  return <Tag tone={urgency ? 'warning' : undefined}>{urgency ? `${sold} · ${urgency}` : sold}</Tag>;
}
