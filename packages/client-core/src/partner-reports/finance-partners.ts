/*
 * Turns the reports on one partner into what a client sees: a part of the statement, the bills
 * behind a ranked product, or a product ranking. The three entry points first check the
 * permission, then find the partner's name, and only then ask for a report. Statement events get
 * their goods in readFlows, which the statement and the product bills share, while
 * findProductBills narrows the events for the latter. Prices stay in the reported data and are
 * blanked where the views are built. PartnerStatements keeps one statement between calls, so that
 * later parts continue the list that the first part began.
 */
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
  StatementOptions,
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
  /**
   * This and `moneyImpact` become signed deltas in toFlow, which leaves out a delta of zero.
   */
  readonly accountImpact?: StatementAmountImpact | undefined;
  readonly moneyImpact?: StatementAmountImpact | undefined;
  readonly title: string;
  readonly dominantAmount: number;
  readonly eventType: string;
  /**
   * Finds the lines of the event together with `eventType`, as the number isn't relied on to be
   * unique across types.
   */
  readonly eventNo: string;
  readonly eventDate: Date;
  readonly remark?: string | undefined;
}

/**
 * The balances and totals cover the whole period, so `read` repeats them unchanged whichever part
 * of `periodItems` it returns.
 */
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
  /** The newest first. */
  readonly periodItems: readonly ReportedStatementItem[];
  /** Present for a customer who has stored value. */
  readonly storedValueSummary?: CustomerAssetPeriod | undefined;
}

/**
 * Here the prices are plain numbers, whoever asks. They must pass through mapStatementLineSummary
 * before they leave, since that is where they turn into null for a user who may not see them.
 */
export interface ReportedDocumentLine extends Omit<StatementLineSummary, 'unitPrice' | 'amount'> {
  readonly unitPrice: number;
  readonly amount: number;
  /**
   * Replaces `lineText` when prices are hidden; if it is missing or empty, the product code does.
   */
  readonly quantityText?: string | undefined;
}

/**
 * The bill number is key enough here because a call asks for one event type. readFlows adds the
 * type when it merges several of these maps.
 */
type LinesByBillNo = ReadonlyMap<string, readonly ReportedDocumentLine[]>;
/**
 * PartnerStatements compares two of these by their JSON text, so a field added here also decides
 * whether a remembered statement still fits.
 */
type ReportRequest = PartnerRef &
  Partial<InclusiveDayRange> & { readonly tenantId: string; readonly shopId: string };

/** The reports on one partner, as these views ask for them. */
export interface PartnerReports {
  /** Hands the work reports that all see one state of the database. */
  withConsistentRead<Result>(work: (reports: PartnerReports) => Promise<Result>): Promise<Result>;
  getStatementSummary(request: ReportRequest): Promise<ReportedStatement>;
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
  /**
   * The items come without `quantityText`, because readPartnerProductRanking has to look up the
   * units first.
   */
  getProductRanking(
    request: ReportRequest,
    sortBy: RankingSort,
    limit?: number,
    keyword?: string,
  ): Promise<readonly Omit<PartnerProductRankingItem, 'quantityText'>[]>;
}

/**
 * Events of other types, such as a receipt, get no `lines` at all. A type listed here costs
 * readFlows one more call when it occurs among the events.
 */
const DOCUMENTS_WITH_LINES: Readonly<Record<PartnerType, readonly string[]>> = {
  customer: ['sales_order', 'sales_exchange'],
  supplier: ['purchase_order', 'purchase_return'],
};

/** Tells what happened between the shop and one partner, with the goods of each document. */
export class PartnerStatements {
  private readonly database: Database;
  private readonly reports: PartnerReports;
  /** The statement that was read last: its older events come from here, whatever is booked meanwhile. */
  private last: { readonly request: string; readonly statement: ReportedStatement } | undefined;

  constructor(database: Database, reports: PartnerReports) {
    this.database = database;
    this.reports = reports;
  }

  /**
   * With events 5, 4, 3, 2, 1 and a limit of 2, the first call returns 5 and 4 with `hasMore`. The
   * last flow of that answer then serves as `after`, and the next call returns 3 and 2.
   */
  async read(
    scope: CatalogScope,
    partner: PartnerRef,
    options: StatementOptions = {},
  ): Promise<PartnerStatementView> {
    const { partnerType } = partner;
    assertMayViewStatement(scope, partnerType);
    const partnerName = requirePartnerName(this.database, scope, partner);
    // `after` and `limit` don't enter the request, so asking for the next part doesn't by itself
    // make findStatement read again.
    const request = requestOf(scope, partner, options);
    // A newly read statement and its lines come from one state of the database. For a remembered
    // statement, the events are the old ones while their lines are read now.
    const { statement, part, flows } = await this.reports.withConsistentRead(async (reads) => {
      const statement = await this.findStatement(reads, request, options);
      const part = selectPart(statement.periodItems, options);
      return { statement, part, flows: await readFlows(reads, scope, request, part.items) };
    });
    const { closingBalance: balance, storedValueSummary } = statement;
    const { storedValueLabel } = describePartnerBalanceDisplay(partnerType, balance, { scopeLabel: '本店' });
    // The newest comes first, so the last item is the oldest event of the whole period, not just
    // of the part returned. It is undefined for an empty period, and `firstEventAt` is then left
    // out.
    const first = statement.periodItems.at(-1);
    return {
      ...partner,
      ...givenDays(options),
      partnerName,
      balance,
      ...(storedValueLabel && { balanceLabel: storedValueLabel }),
      openingBalance: statement.openingBalance,
      closingBalance: balance,
      periodAccountIncrease: statement.periodAccountIncrease,
      periodAccountDecrease: statement.periodAccountDecrease,
      periodMoneyIn: statement.periodMoneyIn,
      periodMoneyOut: statement.periodMoneyOut,
      ...(storedValueSummary && { storedValueSummary }),
      ...(first && { firstEventAt: first.eventDate.getTime() }),
      flows,
      ...(part.hasMore && { hasMore: true }),
    };
  }

  /**
   * Without `after` the reading starts over, so the statement is always fetched anew. With
   * `after`, the remembered one serves if it answers the same request. As only one is held,
   * turning to another partner replaces it, and going on with the first partner then reads again.
   */
  private async findStatement(
    reports: PartnerReports,
    request: ReportRequest,
    { after }: StatementOptions,
  ): Promise<ReportedStatement> {
    // Dates become text here, so equal moments match although their objects differ. The order of
    // the keys counts too: a `partner` with its keys in another order makes a different text,
    // which only costs a new read.
    const asked = JSON.stringify(request);
    if (!after || this.last?.request !== asked) {
      // The field is set after the read has succeeded, so a failed read leaves the former
      // statement in place.
      this.last = { request: asked, statement: await reports.getStatementSummary(request) };
    }
    return this.last.statement;
  }
}

/**
 * With five items, an `after` that is the second one and a limit of 2, `start` is 2 and `end` is
 * 4. That gives the third and fourth item, and 4 < 5 means there is more. Without a limit
 * everything from `start` on is taken, and `hasMore` is false.
 */
function selectPart(
  items: readonly ReportedStatementItem[],
  { after, limit = items.length }: StatementOptions,
): { readonly items: readonly ReportedStatementItem[]; readonly hasMore: boolean } {
  const start = after ? findPlaceAfter(items, after) : 0;
  const end = start + limit;
  return { items: items.slice(start, end), hasMore: end < items.length };
}

/** Where the events begin that follow another one, which may have been voided since. */
function findPlaceAfter(
  items: readonly ReportedStatementItem[],
  { id, occurredAt }: NonNullable<StatementOptions['after']>,
): number {
  // Stops at the event itself or at the first older one, which relies on the order from new to
  // old. If the event of time 3 is gone from 5, 4, 2, 1, the search stops at 2.
  const place = items.findIndex((item) => item.id === id || item.eventDate.getTime() < occurredAt);
  // Nothing older is left, so the part is empty and `hasMore` is false.
  if (place < 0) return items.length;
  // The event itself has been shown already and is skipped, while an older one found in its stead
  // still has to be shown.
  return items[place]?.id === id ? place + 1 : place;
}

/** The bills behind the figures of a ranked product, each with the lines of that product alone. */
export async function readRankedProductBills(
  database: Database,
  scope: CatalogScope,
  reports: PartnerReports,
  { productBusinessId, productCode, partnerType, partnerId, ...range }: RankedProductRequest,
): Promise<StatementFlow[]> {
  const partner = { partnerType, partnerId };
  assertMayViewStatement(scope, partnerType);
  // The name isn't needed here; the call makes an unknown partner fail before anything is
  // reported.
  requirePartnerName(database, scope, partner);
  const request = requestOf(scope, partner, range);
  const product = { productBusinessId, productCode };
  const billNos = findProductBills(database, scope.tenantId, partnerType, product);
  const flows = await reports.withConsistentRead(async (reads) => {
    const { periodItems } = await reads.getStatementSummary(request);
    // Narrowing the events first keeps readFlows from fetching lines of bills without the product.
    // The match is by number alone, so an event of another type may slip in; it goes below if it
    // has no line of the product.
    const items = periodItems.filter(({ eventNo }) => billNos.has(eventNo));
    return await readFlows(reads, scope, request, items);
  });
  // Very old lines name their code alone.
  const isOfProduct = (line: StatementLineSummary): boolean =>
    line.productBusinessId ? line.productBusinessId === productBusinessId : line.productCode === productCode;
  // Only the lines are narrowed. The other figures of the flow still belong to the whole document:
  // a sale of 3 bags and 1 cloth keeps its full amount but shows just the bags.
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
  // One batch serves the whole ranking. A product without an entry gets an empty context, next to
  // the default unit.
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
  // `sortBy` tells the order really used, which is 'quantity' for a user who asked for amounts but
  // may not see them. `totalCount` is taken after the limit has been applied.
  return { ...partner, ...givenDays(options), partnerName, sortBy, items, totalCount: items.length };
}

/** Without prices, the quantity stands for the whole line. */
export function mapStatementLineSummary(
  line: ReportedDocumentLine,
  showsPrices: boolean,
): StatementLineSummary {
  const { productBusinessId, productCode, colorName, sizeName, quantity } = line;
  const { unitPrice, amount, quantityText, side } = line;
  // `lineText` spells out the prices, as in '3 × ¥20.00 = ¥60.00', so blanking the two numbers
  // alone would still reveal them. An empty colour or size is kept, since only undefined drops
  // those keys.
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

/**
 * Throws instead of returning false, so it has to run before anything about the partner is read.
 */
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

/**
 * Also serves as the check that the partner exists for this tenant and shop. The second lookup
 * runs only when the first finds nothing.
 */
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

/**
 * Tenant and shop are written last, so they come from the scope even if `partner` carries fields
 * of the same name.
 */
function requestOf(
  { tenantId, shopId }: CatalogScope,
  partner: PartnerRef,
  { startDay, endDay }: DayRange,
): ReportRequest {
  return { ...partner, ...resolveAdminDayRange(startDay, endDay), tenantId, shopId };
}

/**
 * Gives back the days as they were asked for, not the resolved range. A day of blanks counts as
 * not given, and its key is left out.
 */
function givenDays({ startDay, endDay }: DayRange): DayRange {
  const start = startDay?.trim();
  const end = endDay?.trim();
  return { ...(start && { startDay: start }), ...(end && { endDay: end }) };
}

/**
 * With the type in the key, two documents of different types that bear the same number keep their
 * lines apart.
 */
function keyOf({ eventType, eventNo }: Pick<ReportedStatementItem, 'eventType' | 'eventNo'>): string {
  return `${eventType}:${eventNo}`;
}

/**
 * Asks once per document type that occurs, then walks the items again, so the flows keep the order
 * of the items.
 */
async function readFlows(
  reports: PartnerReports,
  scope: CatalogScope,
  { tenantId, partnerType }: ReportRequest,
  items: readonly ReportedStatementItem[],
): Promise<StatementFlow[]> {
  const lines = new Map<string, readonly ReportedDocumentLine[]>();
  for (const eventType of DOCUMENTS_WITH_LINES[partnerType]) {
    const ofType = items.filter((item) => item.eventType === eventType);
    // Several events may name the same bill. It is asked for once, and its lines then appear with
    // each of these events.
    const billNos = [...new Set(ofType.map(({ eventNo }) => eventNo))];
    if (billNos.length === 0) continue;
    const byBillNo = await (partnerType === 'customer'
      ? reports.getCustomerDocumentLinesForBills(tenantId, billNos, eventType)
      : reports.getSupplierDocumentLinesForBills(tenantId, billNos, eventType));
    for (const [eventNo, ofBill] of byBillNo) lines.set(keyOf({ eventType, eventNo }), ofBill);
  }
  const showsPrices = mayViewPrices(scope, partnerType);
  // An item without an entry in the map gets a flow without `lines`, whereas a bill that was found
  // to have none gets an empty list.
  return items.map((item) => toFlow(item, lines.get(keyOf(item)), showsPrices));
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
  // An empty remark gives way to the description, and an empty description to null.
  // `balanceSettled` and `storedValueDelta` are tested against undefined, so a false or a zero
  // stays visible, unlike a zero in the two signed deltas.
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
