import type { CustomerAssetPeriod } from '../finance/customer-assets.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import type { DayRange, DocumentListPage } from './lists.ts';

export interface PartnerRef {
  readonly partnerType: PartnerType;
  readonly partnerId: string;
}

/** Contact fields are null when the user may not see them. */
export interface AdminPartnerItem {
  readonly id: string;
  readonly partnerType: PartnerType;
  readonly name: string;
  readonly phone: string | null;
  /** The user may not see whether the partner has a phone. */
  readonly isPhoneHidden?: true;
  readonly address: string | null;
  readonly remark: string | null;
  /** Positive: the customer owes the shop, or the shop owes the supplier. */
  readonly balance: number;
  readonly balanceLabel?: string;
  /** Present for customers. */
  readonly storedValueBalance?: number;
  readonly isDefaultWalkIn: boolean;
  /** The partner was deleted but has an open balance again. Only money can still be booked for such a partner. */
  readonly isDeleted?: true;
}

export interface PartnerListKpi {
  readonly totalCount: number;
  readonly totalOwed: number;
  readonly balancesReady: boolean;
}

export interface AdminPartnerPage extends DocumentListPage<AdminPartnerItem> {
  readonly kpi: PartnerListKpi;
}

export interface PartnerListOptions {
  readonly offset?: number;
  readonly limit?: number;
  readonly tags?: readonly string[];
  /** Returns only the partners with these ids, even if their names have changed. */
  readonly ids?: readonly string[];
}

export interface PartnerSearchOptions extends Pick<PartnerListOptions, 'limit' | 'ids'> {
  /** Also finds deleted partners who have an open balance again, because money can still be booked for them. */
  readonly includesDeleted?: boolean;
}

/** Fields that are absent keep their stored value; null clears them. */
export interface PartnerSaveInput {
  readonly partnerType: PartnerType;
  /** Absent for a new partner, who needs a name. */
  readonly id?: string;
  readonly name?: string;
  readonly phone?: string | null;
  readonly address?: string | null;
  readonly remark?: string | null;
  /** The debt from before, for a new partner only. */
  readonly openingAmount?: number;
}

export interface StatementLineSummary {
  /** Identifies the product, whose code may have been another one on the day of the document. */
  readonly productBusinessId?: string;
  readonly productCode: string;
  readonly colorName?: string;
  readonly sizeName?: string;
  readonly quantity: number;
  readonly unitPrice: number | null;
  readonly amount: number | null;
  readonly lineText: string;
  readonly side?: 'return' | 'out';
}

export interface StatementFlow {
  readonly id: string;
  readonly flowType: string;
  readonly amount: number;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly remark: string | null;
  /** Epoch milliseconds. */
  readonly occurredAt: number;
  readonly badgeLabel?: string;
  readonly description?: string;
  readonly settlementStatusLabel?: string;
  readonly arDelta?: number;
  /** The change of the account by the event itself, without the money paid together with it. */
  readonly accountDelta?: number;
  /** The money that came into the shop with the event; negative when it left the shop. */
  readonly moneyDelta?: number;
  readonly balanceSettled?: number;
  readonly storedValueDelta?: number;
  readonly lines?: readonly StatementLineSummary[];
}

/** The part of a statement to return; without these fields it is the whole statement. */
export interface StatementOptions extends DayRange {
  /** The most events. */
  readonly limit?: number;
  /** The last event already shown: the answer continues after it. */
  readonly after?: Pick<StatementFlow, 'id' | 'occurredAt'>;
}

/** A partner's account over a period. The sums cover the whole period, also when `flows` holds only a part of it. */
export interface PartnerStatementView extends PartnerRef, DayRange {
  readonly partnerName: string;
  readonly balance: number;
  readonly balanceLabel?: string;
  readonly openingBalance: number;
  readonly closingBalance: number;
  readonly periodAccountIncrease: number;
  readonly periodAccountDecrease: number;
  readonly periodMoneyIn: number;
  readonly periodMoneyOut: number;
  readonly storedValueSummary?: CustomerAssetPeriod;
  /** The time of the first event in the period. */
  readonly firstEventAt?: number;
  /** The newest first. */
  readonly flows: readonly StatementFlow[];
  /** Older ones follow. */
  readonly hasMore?: true;
}

export type RankingSort = 'amount' | 'quantity';

export interface PartnerProductRankingItem {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly categoryName?: string;
  readonly quantity: number;
  readonly quantityText: string;
  /** Null when the user may not see what goods cost. */
  readonly amount: number | null;
  readonly skuCount: number;
  readonly documentCount: number;
}

export interface PartnerProductRankingView extends PartnerRef, DayRange {
  readonly partnerName: string;
  readonly sortBy: RankingSort;
  readonly items: readonly PartnerProductRankingItem[];
  /** The number of all matching products, also when fewer were asked for. */
  readonly totalCount: number;
}

export interface RankingOptions extends DayRange {
  readonly keyword?: string;
  readonly sortBy: RankingSort;
  /** The most products. */
  readonly limit?: number;
}

/** A product as a partner's ranking names it. */
export interface RankedProductRequest
  extends PartnerRef,
    DayRange,
    Pick<PartnerProductRankingItem, 'productBusinessId' | 'productCode'> {}

export interface SavedPartner {
  readonly id: string;
}
