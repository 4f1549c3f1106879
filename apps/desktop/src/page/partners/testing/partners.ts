/*
 * Holds invented partners, a statement, a ranking and other records, and answers the calls of the
 * account from them. Small builders turn short rows and texts into full records, and ANSWERS
 * picks, cuts or relabels these for each call. Nothing is stored: saving, deleting or adjusting
 * answers with a result but leaves the lists as they are. The records refer to each other by
 * partner name, bill number and product id, so a change to one of these has to be made wherever it
 * occurs.
 */
import type {
  AdminPartnerItem,
  AdminPartnerPage,
  CustomerPoints,
  PartnerProductRankingView,
  PartnerStatementView,
  ReconciliationPreview,
  StatementFlow,
  StatementLineSummary,
} from '@marwinto/shared/bridge';
import { amountText, lineAmount, safeAdd, yuanText } from '@marwinto/shared/money';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import type { Answers } from '../../testing/scene.ts';

type Entry = readonly [name: string, balance: number, phone?: string];

/**
 * The name serves as the id too, so names must differ within a kind. A customer below zero gets a
 * label with the sign turned, so -560 reads 储值余额 560, while a supplier at -8000 gets none.
 */
const partnersOf = (partnerType: PartnerType, entries: readonly Entry[]): readonly AdminPartnerItem[] =>
  entries.map(([name, balance, phone = null]) => ({
    id: name,
    partnerType,
    name,
    phone,
    address: null,
    remark: null,
    balance,
    ...(partnerType === 'customer' && { storedValueBalance: 0 }),
    ...(partnerType === 'customer' && balance < 0 && { balanceLabel: `储值余额 ${-balance}` }),
    isDefaultWalkIn: name === '散客',
  }));

/**
 * The first entry is taken out to become CHEN, so it has to stay first. The cast tells the type
 * checker that there is a first one, which a mapped list doesn't show.
 */
const [chen, ...others] = partnersOf('customer', [
  ['杭州丽人坊 陈秀兰', 12_680, '13857120468'],
  ['散客', 0],
  ['义乌恒泰服饰 周美琴', 48_260, '13905791122'],
  ['绍兴柯桥中国轻纺城伊人服饰商行 王丽萍', 26_480, '13606750983'],
  ['诸暨红袖服装店', -560, '13758203316'],
  ['温州瑞安新新百货 林国庆', 8942.5, '13958871205'],
  ['上海七浦路阿芬 周玉芬', 0, '13641880027'],
  ['嘉兴衣锦坊 沈国强', 36_150, '13567312890'],
  ['金华小青衣橱', 6318],
  ['宁波天天女装 何敏', 0, '13805740639'],
  ['南京金陵服饰广场 许静', 133_600, '13951680442'],
  ['苏州观前街小裁缝', 2145, '15950017763'],
]) as [AdminPartnerItem, ...AdminPartnerItem[]];

export const CHEN: AdminPartnerItem = {
  ...chen,
  address: '杭州市上城区杭海路 365 号 2 楼 218',
  remark: '周五统一发货，走德邦',
};
/**
 * Puts the completed record back in the first place, so the list and the statement speak of the
 * same partner.
 */
export const CUSTOMERS: readonly AdminPartnerItem[] = [CHEN, ...others];

export const SUPPLIERS = partnersOf('supplier', [
  ['广州沙河锦绣制衣厂', 48_600, '13902218846'],
  ['石狮恒泰制衣 郑国辉', 46_200, '13505950731'],
  ['东莞大朗織美毛织', -8000, '13712289064'],
  ['诸暨大唐袜业', 3960],
]);

/**
 * A total above the number of items makes the page report that more follow. The sum owed counts
 * just the given items and takes a negative balance as zero: the suppliers give 48,600 + 46,200 +
 * 0 + 3960 = 98,760.
 */
export const pageOf = (items: readonly AdminPartnerItem[], totalCount = items.length): AdminPartnerPage => ({
  items,
  hasMore: totalCount > items.length,
  nextOffset: items.length,
  kpi: {
    totalCount,
    totalOwed: safeAdd(...items.map(({ balance }) => Math.max(0, balance))),
    balancesReady: true,
  },
});

/** Such as "M307 藏青/L 12 85". */
function lineOf(text: string): StatementLineSummary {
  // "M307 藏青/L 12 85" gives the code M307, the colour 藏青, the size L, the count 12 and the price
  // 85. "Y613 雾蓝/ 10 128" has an empty size. A text of another form leaves count and price
  // undefined, which become NaN below.
  const [, productCode = '', colorName = '', sizeName = '', count, price] =
    /^(\S+) ?([^/ ]*)\/?(\S*) (\d+) ([\d.]+)$/.exec(text) ?? [];
  const [quantity, unitPrice] = [Number(count), Number(price)];
  // For 12 pieces at 85 this is 1020, which the line text repeats as its sum.
  const amount = lineAmount(unitPrice, quantity);
  const sum = amountText(amount);
  // An empty colour or size is left out as a key rather than given as an empty text.
  return {
    productBusinessId: productCode,
    productCode,
    quantity,
    unitPrice,
    amount,
    ...(colorName && { colorName }),
    ...(sizeName && { sizeName }),
    lineText: `${quantity}件 × ${yuanText(unitPrice)} = ¥${sum}`,
  };
}

const GOODS = [
  'K2419 驼色/M 2 568',
  'K2419 驼色/L 4 568',
  'K2419 燕麦/M 3 568',
  'K2419 黑色/L 5 568',
  'M307 藏青/L 12 85',
  'M307 藏青/XL 10 85',
  'M307 黑色/M 6 85',
  'M307 黑色/L 8 85',
  '8826 深蓝/30 22 68',
  '8826 黑色/30 18 68',
  'Y613 雾蓝/ 10 128',
  'Y613 奶白/ 12 128',
].map(lineOf);

/**
 * Builds an event from its bill number, which serves as id, reference and source of the time. A
 * sales order raises the balance and other kinds lower it, unless the last argument says
 * otherwise, since it is spread last.
 */
const flow = (
  billNo: string,
  flowType: string,
  referenceType: string,
  badgeLabel: string,
  amount: number,
  more: Partial<StatementFlow> = {},
): StatementFlow => {
  // The number must hold eight digits, a hyphen and six digits: 20261223-092614 becomes
  // 2026-12-23T09:26:14, read as local time. Without them the time is NaN.
  const [, day = '', time = ''] = /(\d{8})-(\d{6})/.exec(billNo) ?? [];
  const text = `${day.replace(/(....)(..)(..)/, '$1-$2-$3')}T${time.replace(/(..)(..)(..)/, '$1:$2:$3')}`;
  return {
    id: billNo,
    flowType: `${flowType} ${billNo}`,
    amount,
    referenceType,
    referenceNo: billNo,
    remark: null,
    occurredAt: Date.parse(text),
    badgeLabel,
    settlementStatusLabel: '已结',
    arDelta: 0,
    accountDelta: referenceType === 'sales_order' ? amount : -amount,
    ...more,
  };
};

/**
 * The sums are written out, not derived from the events, so they need changing by hand: 8430 +
 * 27,700 - 23,450 = 12,680, which is also the balance of CHEN. The events run from newest to
 * oldest, as the paging in readFrom expects.
 */
export const STATEMENT: PartnerStatementView = {
  partnerType: 'customer',
  partnerId: CHEN.id,
  partnerName: CHEN.name,
  startDay: '2026-12-01',
  endDay: '2026-12-23',
  balance: 12_680,
  openingBalance: 8430,
  closingBalance: 12_680,
  periodAccountIncrease: 27_700,
  periodAccountDecrease: 23_450,
  periodMoneyIn: 19_430,
  periodMoneyOut: 0,
  firstEventAt: Date.parse('2026-12-03T11:05:18'),
  flows: [
    flow('RCT-RC-20261223-092614-h8x', '收款单', 'receipt', '收款', 5000, { description: '关联 2 笔单据' }),
    flow('SO-20261222-154207-9mk', '销售单', 'sales_order', '销售', 17_840, {
      settlementStatusLabel: '部分结',
      description: '待收 ¥15680',
      moneyDelta: 2160,
      remark: '周五德邦到付，货到后补齐尾款',
      lines: GOODS,
    }),
    flow('RCT-RC-20261216-163050-b7n', '收款单', 'receipt', '收款', 6000, { description: '关联 1 笔单据' }),
    flow('EX-20261210-102233-c2p', '销售退换货', 'sales_exchange', '退换货', 1020, {
      description: '已冲抵欠款',
      lines: [{ ...lineOf('M307 藏青/XL 12 85'), side: 'return' }],
    }),
    flow('RCT-RC-20261205-091127-k4d', '收款单', 'receipt', '收款', 8430, { description: '关联 1 笔单据' }),
    flow('SO-20261203-110518-w2e', '销售单', 'sales_order', '销售', 9860, {
      // The product had another code then.
      lines: [{ ...lineOf('M3070 藏青/XL 60 85'), productBusinessId: 'M307' }, lineOf('8826 黑色/30 70 68')],
    }),
  ],
};

/** Answers with so many events as are asked for. */
export const readFrom =
  (flows: PartnerStatementView['flows']): NonNullable<Answers['readPartnerStatement']> =>
  async (partnerType, partnerId, { after, limit, ...days } = {}) => {
    // Starts behind the event named by after. Without one, findIndex gives -1 and the page starts
    // at 0; after the second event it starts at 2.
    const start = flows.findIndex(({ id }) => id === after?.id) + 1;
    // Without a limit the end is undefined, and slice runs to the last event. A start of 2 and a
    // limit of 3 take the events at 2, 3 and 4.
    const page = flows.slice(start, limit && start + limit);
    const hasMore = start + page.length < flows.length;
    // Asked days replace those of STATEMENT, but the events aren't filtered by them. The id can
    // stand in for the name because the two are equal here.
    return {
      ...STATEMENT,
      partnerType,
      partnerId,
      partnerName: partnerId,
      ...days,
      flows: page,
      ...(hasMore && { hasMore }),
    };
  };

/**
 * The pieces of M307 follow from the statement: 36 and 60 sold less 12 returned make 84, and 84 ×
 * 85 = 7140. The line with the old code M3070 counts, as its product id is M307.
 */
export const RANKING: PartnerProductRankingView = {
  partnerType: 'customer',
  partnerId: CHEN.id,
  partnerName: CHEN.name,
  sortBy: 'amount',
  startDay: '2026-12-01',
  endDay: '2026-12-23',
  totalCount: 4,
  items: [
    ['M307', '卫衣', 2, 84, 7140],
    ['8826', '裤装', 2, 110, 7400],
    ['K2419', '大衣', 1, 14, 7952],
    ['Y613', '针织', 1, 22, 2816],
  ].map(([code, category, documentCount, quantity, amount]) => ({
    productBusinessId: String(code),
    productCode: String(code),
    categoryName: String(category),
    documentCount: Number(documentCount),
    quantity: Number(quantity),
    amount: Number(amount),
    skuCount: 2,
    quantityText: `${quantity} 件`,
  })),
};

/**
 * The const assertion keeps the table name as a literal type instead of a plain string.
 */
const step = (sourceBillNo: string, orderBillNo: string, amount: number, fullySettled: boolean) =>
  ({
    sourceBillNo,
    orderBillNo,
    amount,
    fullySettled,
    orderId: orderBillNo,
    orderTable: 'sales_orders',
  }) as const;

/**
 * The numbers hang together: the steps add up to 16,480 + 8520 + 9240 + 20,760 = 55,000, and
 * 103,260 - 55,000 leaves the balance of 48,260. The second order takes two steps and is settled
 * by the later one.
 */
export const RECONCILIATION: ReconciliationPreview = {
  canExecute: true,
  balance: 48_260,
  plan: {
    cap: 55_000,
    totalUnallocatedSources: 55_000,
    totalUnpaidDocs: 103_260,
    totalAllocated: 55_000,
    settledOrderCount: 2,
    steps: [
      step('RCT-RC-20261211-143322-c5h', 'SO-20261106-101522-k8d', 16_480, true),
      step('RCT-RC-20261211-143322-c5h', 'SO-20261118-152036-r3n', 8520, false),
      step('EX-20261221-170816-m2z', 'SO-20261118-152036-r3n', 9240, true),
      step('EX-20261221-170816-m2z', 'SO-20261203-094411-t6b', 20_760, false),
    ],
  },
};

/**
 * The id of a flow joins its kind and text, because one bill both grants and redeems points and
 * its number alone would occur twice.
 */
export const POINTS: CustomerPoints = {
  balance: 5260,
  retailEnabled: true,
  effectiveEnabled: true,
  pointsSettings: {
    enabled: true,
    everEnabled: true,
    earnYuan: 1,
    earnPoints: 1,
    redeemPoints: 100,
    redeemYuan: 1,
    maxRedeemPercent: 20,
  },
  flows: [
    ['grant', 'SO-20261130-154207-k4t', 2460, '2026-11-30T15:42'],
    ['adjust', '少记一单，补上', 320, '2026-11-28T18:20'],
    ['grant', 'SO-20261121-110518-m8d', 860, '2026-11-21T11:05'],
    ['redeem', 'SO-20261121-110518-m8d', -500, '2026-11-21T11:05'],
  ].map(([flowType, text, points, time]) => ({
    id: `${flowType} ${text}`,
    flowType: String(flowType),
    points: Number(points),
    referenceType: null,
    referenceNo: String(text),
    remark: String(text),
    createdBy: null,
    occurredAt: Date.parse(String(time)),
  })),
};

export const ANSWERS: Answers = {
  listPartners: async (partnerType, keyword, options) => {
    const all = partnerType === 'customer' ? CUSTOMERS : SUPPLIERS;
    const found = all.filter(({ name, phone }) => `${name}${phone}`.includes(keyword));
    // Without a keyword the total is 1286, so the short list counts as the first page of many.
    // With one, the total is the number found, and tags cut the items to two without lowering it.
    return pageOf(options?.tags ? found.slice(0, 2) : found, keyword ? found.length : 1286);
  },
  listMasterData: async (type) => ({
    items: ['老客户', '直播间', '外地', '月结'].map((name, sortOrder) => ({
      id: name,
      type,
      name,
      sortOrder,
      isSystemSeed: false,
    })),
  }),
  // Gives back the id of a known partner, and a fixed one for a partner that has none yet.
  savePartner: async ({ id = '新' }) => ({ id }),
  deletePartner: async () => undefined,
  readPartnerStatement: readFrom(STATEMENT.flows),
  // Goes by the product id, not the code, so M307 finds three bills, the one with the old code
  // among them. Each keeps just the lines of that product.
  rankedProductBills: async ({ productBusinessId }) =>
    STATEMENT.flows.flatMap(({ lines = [], ...flow }) => {
      const ofProduct = lines.filter((line) => line.productBusinessId === productBusinessId);
      // An empty array makes flatMap drop a bill without the product.
      return ofProduct.length > 0 ? [{ ...flow, lines: ofProduct }] : [];
    }),
  // Echoes the asked order in sortBy, but the items keep their places whatever it is.
  readPartnerProductRanking: async (partnerType, partnerId, { sortBy, startDay, endDay }) => ({
    ...RANKING,
    partnerType,
    partnerId,
    partnerName: partnerId,
    sortBy,
    ...(startDay && { startDay }),
    ...(endDay && { endDay }),
  }),
  readPartnerOpeningBalance: async (partnerType, partnerId) => ({
    snapshot: { tenantId: 't1', shopId: 's1', partnerType, partnerId, openingBalance: 3200, flowIds: ['f1'] },
    partnerName: partnerId,
    hasUnsyncedSources: false,
  }),
  adjustPartnerOpeningBalance: async (_, partnerId, openingBalance) => ({
    adjustmentId: 'a1',
    partnerName: partnerId,
    openingBalance,
  }),
  reconciliationPreview: async () => RECONCILIATION,
  // Repeats the outcome of RECONCILIATION: four steps, two settled orders and 55,000 in all.
  reconcilePartner: async () => ({ allocatedCount: 4, settledOrderCount: 2, totalAllocated: 55_000 }),
  // The two unpaid amounts, 3000 and 9680, add up to the balance of 12,680.
  settlementPreview: async () => ({
    retail: false,
    balance: 12_680,
    candidates: [
      { billNo: 'SO-20260312-101522-k8d', unpaidAmount: 3000, billDate: Date.parse('2026-03-12T10:15') },
      { billNo: 'SO-20261222-154207-9mk', unpaidAmount: 9680, billDate: Date.parse('2026-12-22T15:42') },
    ].map((bill) => ({ ...bill, id: bill.billNo, orderTable: 'sales_orders', createdAt: bill.billDate })),
  }),
  customerPoints: async () => POINTS,
  adjustCustomerPoints: async () => ({ balance: 5300 }),
  // Revoking answers with no binding and blocks a new one; other actions answer with an active
  // binding.
  customerWechatBinding: async ({ action }) => ({
    status: action === 'revoke' ? 'none' : 'active',
    bindBlocked: action === 'revoke',
    qrImageUrl: null,
  }),
  // The cast to never fits every type, so an answer with nothing but the link is accepted.
  createCustomerStatementShareLink: async () => ({ shareUrl: 'https://link.invalid/s/1' }) as never,
  copyText: async () => true,
};
