import type { SellerRankingReport } from '@marwinto/shared/bridge';

export interface RankingTableProps {
  readonly ranking: SellerRankingReport;
  /** The user may see on which bills a product was sold. */
  readonly opensBills: boolean;
}
