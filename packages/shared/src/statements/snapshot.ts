/*
 * Turns a partner statement summary into the plain object that a customer gets to see. Balances
 * are copied from the summary, while sections and documents pass a filter on the event type first,
 * so events that aren't shared still count in the balances. Sections start from the summary's
 * breakdown rows and get further sums from the shared items; documents are the items themselves
 * with dates formatted, amounts unsigned and labels reworded. Nothing is kept between calls, and
 * the summary isn't changed.
 */
import { formatDate } from '../calendar/business-day.ts';
import { isReceiptSelfLink } from '../documents/bill-number.ts';
import { safeAdd } from '../money/amount.ts';
import type {
  PartnerStatementItem,
  StatementAmountImpact,
  StatementEventType,
  StatementGoodsImpact,
} from './item.ts';
import type { PartnerStatementSummary, StatementEventTypeBreakdown } from './summary.ts';

/** The sections of a shared statement, in the customer's words. Prepayments only appear in the balances. */
const SECTIONS = {
  sales_order: '发货记录',
  sales_exchange: '退换货记录',
  receipt: '付款记录',
  balance_adjustment: undefined,
} as const satisfies Partial<Record<StatementEventType, string | undefined>>;
/**
 * Comes from the keys of SECTIONS, so adding a key there opens both the type and the filter in
 * isShared.
 */
type SharedEventType = keyof typeof SECTIONS;
type Shared<Event> = Event & { readonly eventType: SharedEventType };

/** The shop's labels with the words that the customer reads instead. */
const CUSTOMER_LABELS: ReadonlyMap<string, string> = new Map([
  ['账增加', '账款增加'],
  ['账减少', '账款减少'],
  ['新增欠款', '账款增加'],
  ['钱收入', '付款'],
  ['钱支出', '退款'],
  ['出库', '发货'],
  ['退货出库', '退货'],
  ['补货出库', '补货'],
]);

interface SnapshotOptions<Meta> {
  readonly summary: PartnerStatementSummary;
  /** The heading, which goes in as it is. */
  readonly meta: Meta;
  /**
   * Applied to the date of each document only; dates inside meta must already be in their final
   * form.
   */
  readonly formatEventDate?: (date: Date) => string;
}

/** A customer's statement in the form in which it is shared. */
export function buildCustomerStatementSnapshotFromSummary<Meta>({
  summary,
  meta,
  formatEventDate = formatDate,
}: SnapshotOptions<Meta>) {
  const { openingBalance, closingBalance, storedValueSummary } = summary;
  // Both sections and documents are built from this filtered list, which keeps the order of the
  // summary's items.
  const items = summary.periodItems.filter(isShared);
  return {
    schemaVersion: 1,
    meta,
    balances: {
      openingBalance,
      periodIncrease: summary.periodAccountIncrease,
      periodDecrease: summary.periodAccountDecrease,
      closingBalance,
    },
    ...(storedValueSummary && { storedValueSummary }),
    sections: summary.eventTypeBreakdown.filter(isShared).map((row) => toSection(row, items)),
    documents: items.map((item) => toDocument(item, formatEventDate(item.eventDate))),
  } as const;
}

function isShared<Event extends { readonly eventType: StatementEventType }>(
  event: Event,
): event is Shared<Event> {
  // Asks for the key, not for its value: balance_adjustment has no label of its own, yet it is
  // shared. A test of the value would drop it.
  return event.eventType in SECTIONS;
}

function toSection(row: Shared<StatementEventTypeBreakdown>, items: readonly PartnerStatementItem[]) {
  const ofSection = items.filter(({ eventType }) => eventType === row.eventType);
  // The row's own sums stay, and only its label is replaced, where SECTIONS has one. One sale of
  // 100 with 30 paid keeps an accountIncrease of 100 and an accountDecrease of 30, and gets an
  // arDelta of 70.
  return {
    ...row,
    label: SECTIONS[row.eventType] ?? row.label,
    arDelta: safeAdd(...ofSection.map(computeArDelta)),
    returnAmount: safeAdd(...ofSection.map(({ goodsImpact }) => goodsImpact?.returnAmount ?? 0)),
    outAmount: safeAdd(...ofSection.map(({ goodsImpact }) => goodsImpact?.outAmount ?? 0)),
  };
}

export function computeArDelta({ arDelta }: Pick<PartnerStatementItem, 'arDelta'>): number {
  return arDelta;
}

function toDocument(item: Shared<PartnerStatementItem>, eventDate: string) {
  const { id, eventType, eventNo, title, description, accountImpact, moneyImpact, goodsImpact } = item;
  const { balanceSettled, storedValueDelta, receiptKind, remark } = item;
  // A receipt can be linked to its own number, which would tell the customer nothing; other events
  // keep their links as they are.
  const linkedDocuments = item.linkedDocuments.filter(
    ({ billNo }) => eventType !== 'receipt' || !isReceiptSelfLink(eventNo, billNo),
  );
  // Optional fields are left out when there is nothing to tell. The two stored value fields are
  // compared with undefined, so a 0 is kept, while an empty remark is dropped. An empty eventNo
  // gives way to the title. The description changes only at its start: "待收 ¥70" becomes "未结 ¥70".
  return {
    id,
    eventType,
    eventNo: eventNo || title,
    eventDate,
    title,
    description: description.replace(/^待[收付]\s*/, '未结 '),
    ...(accountImpact && { accountImpact: toAmount(accountImpact, accountImpact.direction) }),
    ...(moneyImpact && {
      moneyImpact: toAmount(moneyImpact, moneyImpact.direction === 'increase' ? 'in' : 'out'),
    }),
    ...(goodsImpact && { goodsImpact: toGoods(goodsImpact) }),
    arDelta: computeArDelta(item),
    ...(balanceSettled !== undefined && { balanceSettled }),
    ...(storedValueDelta !== undefined && { storedValueDelta }),
    ...(receiptKind && { receiptKind }),
    ...(remark && { remark }),
    ...(linkedDocuments.length > 0 && { linkedDocuments }),
  };
}

function toAmount<Direction>({ label, amount }: StatementAmountImpact, direction: Direction) {
  // The sign goes, because the direction already tells it: a refund of 5 reads as 5 with the
  // direction out.
  return { label: wordFor(label), amount: Math.abs(amount), direction };
}

function toGoods({ label, quantity, weighedQuantityText, direction }: StatementGoodsImpact) {
  return {
    label: wordFor(label),
    ...(quantity !== undefined && { quantity }),
    ...(weighedQuantityText && { weighedQuantityText }),
    direction,
  };
}

function wordFor(label: string): string {
  // The whole label must match; one without an entry, such as 退货入库, is shown unchanged.
  return CUSTOMER_LABELS.get(label) ?? label;
}
