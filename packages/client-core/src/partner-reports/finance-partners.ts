import type { Database } from '@marwinto/object-store';
import { matchesPermission, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type {
  CatalogScope,
  DayRange,
  PartnerProductRankingItem,
  PartnerProductRankingView,
  PartnerRef,
  PartnerStatementView,
  RankedProductRequest,
  RankingOptions,
  RankingSort,
  StatementFlow,
  StatementLineSummary,
} from '@marwinto/shared/bridge';
import type { InclusiveDayRange } from '@marwinto/shared/calendar';
import { type CustomerAssetPeriod, describePartnerBalanceDisplay } from '@marwinto/shared/finance';
import { type StatementAmountImpact, signedAmount } from '@marwinto/shared/statements';
import { formatUnifiedQuantityTotal, resolveUnifiedQuantityTotalUnit } from '@marwinto/shared/units';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  fetchProductPackContextsBatch,
  findAccountHolder,
  mayViewPartnerAccounts,
  PARTNER_NOUNS,
  readDefaultBaseUnit,
  readReopenedAccounts,
  resolveAdminDayRange,
} from '../reads/index.ts';
import { findProductBills } from './document-lines.ts';
import type { StatementPage } from './statements.ts';

/** An event on a partner's account. */
export interface ReportedStatementItem
  extends Pick<
    StatementFlow,
    | 'id'
    | 'badgeLabel'
    | 'description'
    | 'settlementStatusLabel'
    | 'arDelta'
    | 'balanceSettled'
    | 'storedValueDelta'
  > {
  readonly accountImpact?: StatementAmountImpact | undefined;
  readonly moneyImpact?: StatementAmountImpact | undefined;
  readonly title: string;
  readonly dominantAmount: number;
  readonly eventType: string;
  readonly eventNo: string;
  readonly eventDate: Date;
  readonly remark?: string | undefined;
}

export interface ReportedStatement
  extends Pick<
    PartnerStatementView,
    | 'openingBalance'
    | 'closingBalance'
    | 'periodAccountIncrease'
    | 'periodAccountDecrease'
    | 'periodMoneyIn'
    | 'periodMoneyOut'
  > {
  readonly periodItems: readonly ReportedStatementItem[];
  readonly hasMore?: true;
  readonly firstEventDate?: Date;
  /** Present for a customer who has stored value. */
  readonly storedValueSummary?: CustomerAssetPeriod | undefined;
}

export interface ReportedDocumentLine extends Omit<StatementLineSummary, 'unitPrice' | 'amount'> {
  readonly unitPrice: number;
  readonly amount: number;
  readonly quantityText?: string | undefined;
}

type LinesByBillNo = ReadonlyMap<string, readonly ReportedDocumentLine[]>;
type ReportRequest = PartnerRef &
  Partial<InclusiveDayRange> & { readonly tenantId: string; readonly shopId: string };

/** The reports on one partner, as these views ask for them. */
export interface PartnerReports {
  /** Hands the work reports that all see one state of the database. */
  withConsistentRead<Result>(work: (reports: PartnerReports) => Promise<Result>): Promise<Result>;
  getStatementSummary(request: ReportRequest, page?: StatementPage): Promise<ReportedStatement>;
  getCustomerDocumentLinesForBills(
    tenantId: string,
    billNos: readonly string[],
    eventType: string,
  ): Promise<LinesByBillNo>;
  getSupplierDocumentLinesForBills(
    tenantId: string,
    billNos: readonly string[],
    eventType: string,
  ): Promise<LinesByBillNo>;
  getProductRanking(
    request: ReportRequest,
    sortBy: RankingSort,
    limit?: number,
    keyword?: string,
  ): Promise<readonly Omit<PartnerProductRankingItem, 'quantityText'>[]>;
}

const DOCUMENTS_WITH_LINES: Readonly<Record<PartnerType, readonly string[]>> = {
  customer: ['sales_order', 'sales_exchange'],
  supplier: ['purchase_order', 'purchase_return'],
};

/** The events between the shop and one partner, with the goods of each document. */
export async function readPartnerStatement(
  database: Database,
  scope: CatalogScope,
  partner: PartnerRef,
  reports: PartnerReports,
  options: DayRange & StatementPage = {},
): Promise<PartnerStatementView> {
  const { partnerType } = partner;
  assertMayViewStatement(scope, partnerType);
  const partnerName = requirePartnerName(database, scope, partner);
  const request = requestOf(scope, partner, options);
  const showsPrices = mayViewPrices(scope, partnerType);
  const { statement, lines } = await reports.withConsistentRead(async (reads) => {
    const statement = await reads.getStatementSummary(request, options);
    return { statement, lines: await readLines(reads, request, statement.periodItems) };
  });
  const { periodItems, hasMore, firstEventDate, storedValueSummary, ...totals } = statement;
  const { closingBalance: balance } = totals;
  const { storedValueLabel } = describePartnerBalanceDisplay(partnerType, balance, { scopeLabel: '本店' });
  return {
    ...partner,
    ...givenDays(options),
    partnerName,
    balance,
    ...(storedValueLabel && { balanceLabel: storedValueLabel }),
    openingBalance: totals.openingBalance,
    closingBalance: balance,
    periodAccountIncrease: totals.periodAccountIncrease,
    periodAccountDecrease: totals.periodAccountDecrease,
    periodMoneyIn: totals.periodMoneyIn,
    periodMoneyOut: totals.periodMoneyOut,
    ...(storedValueSummary && { storedValueSummary }),
    ...(firstEventDate && { firstEventAt: firstEventDate.getTime() }),
    flows: periodItems.map((item) => toFlow(item, lines.get(keyOf(item)), showsPrices)),
    ...(hasMore && { hasMore }),
  };
}

/** The bills behind the figures of a ranked product, each with the lines of that product alone. */
export async function readRankedProductBills(
  database: Database,
  scope: CatalogScope,
  reports: PartnerReports,
  { productBusinessId, productCode, partnerType, partnerId, ...range }: RankedProductRequest,
): Promise<StatementFlow[]> {
  const partner = { partnerType, partnerId };
  const product = { productBusinessId, productCode };
  const billNos = findProductBills(database, scope.tenantId, partnerType, product);
  const { flows } = await readPartnerStatement(database, scope, partner, reports, { ...range, billNos });
  // Very old lines name their code alone.
  const isOfProduct = (line: StatementLineSummary): boolean =>
    line.productBusinessId ? line.productBusinessId === productBusinessId : line.productCode === productCode;
  return flows.flatMap((flow) => {
    const lines = flow.lines?.filter(isOfProduct) ?? [];
    return lines.length > 0 ? [{ ...flow, lines }] : [];
  });
}

/** The products that a partner has bought or delivered most. */
export async function readPartnerProductRanking(
  database: Database,
  scope: CatalogScope,
  partner: PartnerRef,
  reports: PartnerReports,
  options: Partial<RankingOptions> & { readonly limit?: number } = {},
): Promise<PartnerProductRankingView> {
  assertMayRead(scope, partner.partnerType, '商品排行');
  const partnerName = requirePartnerName(database, scope, partner);
  const showsPrices = mayViewPrices(scope, partner.partnerType);
  // An order by amount would tell which goods cost most.
  const sortBy = options.sortBy === 'quantity' || !showsPrices ? 'quantity' : 'amount';
  const request = requestOf(scope, partner, options);
  const ranking = await reports.getProductRanking(request, sortBy, options.limit, options.keyword);

  const { tenantId } = scope;
  const productIds = ranking.map(({ productBusinessId }) => productBusinessId);
  const packs = fetchProductPackContextsBatch(database, tenantId, productIds);
  const defaultUnit = readDefaultBaseUnit(tenantId);
  const items = ranking.map((item) => {
    const unit = resolveUnifiedQuantityTotalUnit([packs.get(item.productBusinessId) ?? {}], defaultUnit);
    return {
      ...item,
      amount: showsPrices ? item.amount : null,
      quantityText: formatUnifiedQuantityTotal({ quantity: item.quantity, unit }),
    };
  });
  return { ...partner, ...givenDays(options), partnerName, sortBy, items, totalCount: items.length };
}

/** Without prices, the quantity stands for the whole line. */
export function mapStatementLineSummary(
  line: ReportedDocumentLine,
  showsPrices: boolean,
): StatementLineSummary {
  const { productBusinessId, productCode, colorName, sizeName, quantity } = line;
  const { unitPrice, amount, quantityText, side } = line;
  return {
    ...(productBusinessId && { productBusinessId }),
    productCode,
    ...(colorName !== undefined && { colorName }),
    ...(sizeName !== undefined && { sizeName }),
    quantity,
    unitPrice: showsPrices ? unitPrice : null,
    amount: showsPrices ? amount : null,
    lineText: showsPrices ? line.lineText : quantityText || productCode,
    ...(side && { side }),
  };
}

export function assertMayViewStatement(scope: CatalogScope, partnerType: PartnerType): void {
  assertMayRead(scope, partnerType, '往来流水');
}

function assertMayRead(scope: CatalogScope, partnerType: PartnerType, subject: string): void {
  if (mayViewPartnerAccounts(scope, partnerType)) return;
  throw new Error(`当前账号无权查看${PARTNER_NOUNS[partnerType]}${subject}`);
}

/** The prices that customers pay are no secret; those that the shop pays are one. */
function mayViewPrices({ permissions }: CatalogScope, partnerType: PartnerType): boolean {
  return partnerType === 'customer' || matchesPermission(permissions, PURCHASE_PRICE_PERMISSION);
}

function requirePartnerName(
  database: Database,
  { tenantId, shopId }: CatalogScope,
  partner: PartnerRef,
): string {
  const account = { tenantId, shopId, ...partner };
  const holder =
    findAccountHolder(database, account) ??
    // A deleted customer with stored value has nothing on his account.
    readReopenedAccounts(database, account).find(({ id }) => id === partner.partnerId);
  if (!holder) throw new Error(`未找到该${PARTNER_NOUNS[partner.partnerType]}档案`);
  return holder.name;
}

function requestOf(
  { tenantId, shopId }: CatalogScope,
  partner: PartnerRef,
  { startDay, endDay }: DayRange,
): ReportRequest {
  return { ...partner, ...resolveAdminDayRange(startDay, endDay), tenantId, shopId };
}

function givenDays({ startDay, endDay }: DayRange): DayRange {
  const start = startDay?.trim();
  const end = endDay?.trim();
  return { ...(start && { startDay: start }), ...(end && { endDay: end }) };
}

function keyOf({ eventType, eventNo }: Pick<ReportedStatementItem, 'eventType' | 'eventNo'>): string {
  return `${eventType}:${eventNo}`;
}

async function readLines(
  reports: PartnerReports,
  { tenantId, partnerType }: ReportRequest,
  items: readonly ReportedStatementItem[],
): Promise<LinesByBillNo> {
  const lines = new Map<string, readonly ReportedDocumentLine[]>();
  for (const eventType of DOCUMENTS_WITH_LINES[partnerType]) {
    const ofType = items.filter((item) => item.eventType === eventType);
    const billNos = [...new Set(ofType.map(({ eventNo }) => eventNo))];
    if (billNos.length === 0) continue;
    const byBillNo = await (partnerType === 'customer'
      ? reports.getCustomerDocumentLinesForBills(tenantId, billNos, eventType)
      : reports.getSupplierDocumentLinesForBills(tenantId, billNos, eventType));
    for (const [eventNo, ofBill] of byBillNo) lines.set(keyOf({ eventType, eventNo }), ofBill);
  }
  return lines;
}

function toFlow(
  item: ReportedStatementItem,
  lines: readonly ReportedDocumentLine[] | undefined,
  showsPrices: boolean,
): StatementFlow {
  const { id, title, dominantAmount, eventType, eventNo, eventDate, remark, ...others } = item;
  const { badgeLabel, description, settlementStatusLabel, arDelta, balanceSettled, storedValueDelta } =
    others;
  const accountDelta = signedAmount(item.accountImpact);
  const moneyDelta = signedAmount(item.moneyImpact);
  return {
    id,
    flowType: title,
    amount: dominantAmount,
    referenceType: eventType,
    referenceNo: eventNo,
    remark: remark || description || null,
    occurredAt: eventDate.getTime(),
    badgeLabel,
    description,
    settlementStatusLabel,
    arDelta,
    ...(accountDelta !== 0 && { accountDelta }),
    ...(moneyDelta !== 0 && { moneyDelta }),
    ...(balanceSettled !== undefined && { balanceSettled }),
    ...(storedValueDelta !== undefined && { storedValueDelta }),
    ...(lines && { lines: lines.map((line) => mapStatementLineSummary(line, showsPrices)) }),
  };
}
