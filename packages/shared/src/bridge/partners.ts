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
  /** The user may not see whether there is one. */
  readonly isPhoneHidden?: true;
  readonly address: string | null;
  readonly remark: string | null;
  /** Positive: the customer owes the shop, or the shop owes the supplier. */
  readonly balance: number;
  readonly balanceLabel?: string;
  /** Of customers. */
  readonly storedValueBalance?: number;
  readonly isDefaultWalkIn: boolean;
  /** Something is open again between him and the shop. Nothing else can be done with him. */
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
  /** Nobody but him, whatever he is called by now. */
  readonly id?: string;
}

export interface PartnerSearchOptions extends Pick<PartnerListOptions, 'limit' | 'id'> {
  /** Also who was deleted and has something open again: money can still be taken from him or paid to him. */
  readonly includesDeleted?: boolean;
}

/** What is absent stays as it is stored; null clears it. */
export interface PartnerSaveInput {
  readonly partnerType: PartnerType;
  /** Absent for a new partner, who needs a name. */
  readonly id?: string;
  readonly name?: string;
  readonly phone?: string | null;
  readonly address?: string | null;
  readonly remark?: string | null;
  /** Of a new partner: what is owed from before. */
  readonly openingAmount?: number;
}

export interface StatementLineSummary {
  /** Its code may have been another one on the day of the document. */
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
  /** What the event itself did to the account, without the money that was paid with it. */
  readonly accountDelta?: number;
  /** What came into the shop with it, or left it. */
  readonly moneyDelta?: number;
  readonly balanceSettled?: number;
  readonly storedValueDelta?: number;
  readonly lines?: readonly StatementLineSummary[];
}

/** Which part of a statement is wanted; without these all of it. */
export interface StatementOptions extends DayRange {
  /** The most events. */
  readonly limit?: number;
  /** They follow this one, which is shown already. */
  readonly after?: Pick<StatementFlow, 'id' | 'occurredAt'>;
}

/** What happened between the shop and one partner. Its sums are those of the whole period. */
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
  /** Of the first event of the period. */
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
  /** Of all products, however few were asked for. */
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
