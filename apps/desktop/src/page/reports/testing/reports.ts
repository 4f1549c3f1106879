/*
 * Supplies the figures and answers from which the report scenes and tests are built. The constants
 * describe one shop around the till's today, and ANSWERS serves them as the application would,
 * echoing the requested period or day where the page needs it. Dates are shifted from that today,
 * whereas bill numbers spell out December 2026, so the two agree as long as today is the 23rd.
 * Tests quote many of these numbers and names literally.
 */
import type {
  BusinessReports,
  FigureDocument,
  ProductDocument,
  SellerRankingReport,
  SlowSeller,
  StaffDocument,
  TodayDashboard,
  TopSeller,
} from '@marwinto/shared/bridge';
import { shiftIsoDay } from '@marwinto/shared/calendar';
import type { Answers } from '../../testing/scene.ts';
import { TILL_STATE } from '../../testing/till.ts';

/**
 * A time without an offset is read as local time, so the day stays the same in whatever zone the
 * tests run.
 */
const at = (day: string): number => new Date(`${day}T11:05:24`).getTime();

/**
 * The figures of one day, apart from those in REPORTS; ANSWERS replaces the day with the one asked
 * for.
 */
export const DASHBOARD: TodayDashboard = {
  day: TILL_STATE.today,
  shopId: 's1',
  canViewSales: true,
  canViewAccount: true,
  canViewCost: true,
  canViewProfit: true,
  canViewInventory: true,
  todaySalesAmount: 186_420.5,
  todaySalesQuantity: 1286,
  todaySalesOrderCount: 86,
  todayGrossProfit: 74_568,
  currentTotalStock: 18_432,
  currentTotalStockText: '18432 件',
  todayIncome: 120_300,
  todayExpense: 20_680,
};

/**
 * The sums agree with each other, and a change to one needs the others changed. Gross sales
 * 1,286,430 less discount 9,860 and returns 32,180 give 1,244,390, which is also what the five
 * sellers add up to. Less the cost of 743,297 that leaves a profit of 501,093. The profit rate is
 * a percentage, 40.27, but the return rate a fraction: 420 of 16,290 pieces are 0.0258. Income is
 * 838,300 both by source and by payment method, and the methods are deliberately not listed by
 * size, which lets sorting show.
 */
export const REPORTS: BusinessReports = {
  filter: { startDay: TILL_STATE.today, endDay: TILL_STATE.today, shopId: 's1' },
  permissions: {
    canViewSales: true,
    canViewProduct: true,
    canViewAccount: true,
    canViewCost: true,
    canViewProfit: true,
    canViewInventory: true,
    canViewPurchase: true,
  },
  salesOverview: {
    salesAmount: 1_244_390,
    totalQuantity: 15_870,
    orderCount: 412,
    costAmount: 743_297,
    grossProfit: 501_093,
    profitRate: 40.27,
  },
  returnAnalysis: {
    grossSalesQuantity: 16_290,
    grossSalesAmount: 1_286_430,
    discountAmount: 9860,
    netAmount: 1_244_390,
    returnQuantity: 420,
    returnAmount: 32_180,
    returnRate: 0.0258,
    returnOrderCount: 31,
  },
  staffSales: [
    { staffId: 'u1', staffName: '周敏', salesAmount: 468_210, orderCount: 142 },
    { staffId: 'u2', staffName: '陈立', salesAmount: 352_940.5, orderCount: 118 },
    { staffId: 'u3', staffName: '林晓燕', salesAmount: 246_180, orderCount: 86 },
    { staffId: 'u4', staffName: '何佳怡', salesAmount: 128_460, orderCount: 48 },
    { staffId: 'u5', staffName: '方志远', salesAmount: 48_599.5, orderCount: 18 },
  ],
  purchaseOverview: {
    purchaseAmount: 625_440,
    purchaseQuantity: 6632,
    returnAmount: 12_960,
    orderCount: 18,
  },
  financeOverview: {
    totalIncome: 838_300,
    totalExpense: 418_620,
    incomeBySource: [
      { source: 'sales', sourceName: '销售收款', amount: 800_000 },
      { source: 'manual_receipt', sourceName: '收尾款', amount: 38_300 },
    ],
    expenseBySource: [
      { source: 'purchase', sourceName: '采购付款', amount: 380_000 },
      { source: 'expense', sourceName: '日常支出', amount: 38_620 },
    ],
    incomeByPaymentMethod: [
      { method: 'cash', methodName: '现金', amount: 86_240 },
      { method: 'wechat', methodName: '微信', amount: 512_300 },
      { method: 'other', methodName: '其他', amount: 41_000 },
      { method: 'alipay', methodName: '支付宝', amount: 198_760 },
    ],
  },
  inventorySummary: { totalQuantity: 18_432, totalValue: 912_640, skuCount: 1830, topItems: [] },
};

const CUSTOMERS = [
  '温州瑞安新新百货',
  '义乌恒泰服饰 周美琴',
  '绍兴柯桥中国轻纺城伊人服饰商行 王丽萍',
  '南京金陵服饰广场 许静',
  '嘉兴衣锦坊 沈国强',
  '宁波天天女装 何敏',
];

/**
 * One bill for each customer, going back a day at a time: index 0 is the 23rd with 8,942.50, index
 * 1 the 22nd with 15,142.50. The first bill number is the one that the ranking test waits for.
 */
export const STAFF_DOCUMENTS = CUSTOMERS.map(
  (customerName, index): StaffDocument => ({
    billNo: `SO-202612${23 - index}-110524-4em`,
    documentType: 'sales_order',
    customerName,
    billDate: at(shiftIsoDay(TILL_STATE.today, -index)),
    salesAmount: 8942.5 + 6200 * index,
    profit: 3640 + 2100 * index,
  }),
);

/**
 * The three latest bills with 60, 120 and 180 pieces.
 */
const PRODUCT_DOCUMENTS = STAFF_DOCUMENTS.slice(0, 3).map(
  (document, index): ProductDocument => ({ ...document, quantity: 60 * (index + 1) }),
);

/**
 * Rows are tuples, so the order of the values must match the destructuring below. They stand by
 * falling sales amount, as RANKING declares. The code doubles as the business id, which is how a
 * test can expect the pressed name in the request. The last style has no stock left.
 */
export const TOP_SELLERS = (
  [
    ['M307 加绒连帽卫衣', '卫衣', '石狮恒泰制衣', 2140, 181_900, 70_620, 238],
    ['K2419 重工钉珠羊毛双面呢中长款大衣', '大衣', '海宁锦绣呢绒', 286, 162_448, 69_212, 46],
    ['8826 直筒水洗牛仔裤', '裤装', '新塘盛达牛仔', 1980, 134_640, 56_430, 412],
    ['Y613 仿貂绒开衫', '针织', '濮院恒昌针织', 864, 110_592, 46_656, 96],
    ['D905 灯芯绒衬衫', '衬衫', '常熟金百合服饰', 1320, 95_040, 38_280, 160],
    ['F551 收腰风衣', '大衣', '海宁锦绣呢绒', 248, 73_904, 30_256, 73],
    ['T118 纯棉圆领T恤', 'T恤', '石狮恒泰制衣', 2360, 66_080, 27_140, 1260],
    ['Q210 高腰A字半身裙', '裙装', '常熟金百合服饰', 612, 58_752, 23_868, 0],
  ] as const
).map(
  ([productCode, categoryName, supplierName, quantity, salesAmount, profit, inventory]): TopSeller => ({
    productBusinessId: productCode,
    productCode,
    categoryName,
    supplierName,
    quantity,
    outQuantity: quantity,
    returnQuantity: 0,
    salesAmount,
    profit,
    inventory,
    skuCount: 8,
  }),
);

/**
 * The last purchase is derived from the arrival days: 58 days before 23 December is 26 October.
 * The days run from 44 to 58 and so lie within the 15 to 60 that RANKING filters by.
 */
export const SLOW_SELLERS = (
  [
    ['B417 复古格纹西装', '外套', 86, 2, 58, 128],
    ['V915 亮片针织衫', '针织', 64, 3, 51, 74],
    ['L622 皮质半身裙', '裙装', 57, 1, 49, 0],
    ['P341 绑带雪纺衫', '衬衫', 112, 9, 44, 38],
  ] as const
).map(
  ([productCode, categoryName, inventory, salesQuantity, arrivalDays, costPrice]): SlowSeller => ({
    productBusinessId: productCode,
    productCode,
    categoryName,
    supplierName: '石狮恒泰制衣',
    inventory,
    salesQuantity,
    arrivalDays,
    costPrice,
    supplierPrice: 0,
    lastPurchaseDate: `${shiftIsoDay(TILL_STATE.today, -arrivalDays)}T03:00:00.000Z`,
  }),
);

/**
 * The filter states the order and arrival days that the rows above already satisfy; nothing
 * applies it to them.
 */
export const RANKING: SellerRankingReport = {
  filter: {
    startDay: TILL_STATE.today,
    endDay: TILL_STATE.today,
    sortBy: 'amount',
    arrivalDaysMin: 15,
    arrivalDaysMax: 60,
  },
  permissions: { canViewProduct: true, canViewCost: true, canViewProfit: true, canViewInventory: true },
  limit: 50,
  topSellers: TOP_SELLERS,
  slowSellers: SLOW_SELLERS,
};

const SUPPLIERS = [
  '石狮恒泰制衣 郑国辉',
  '海宁皮草城天禧皮业 顾建明',
  '桐乡濮院千羽毛衫',
  '广州沙河锦绣制衣厂',
];

/**
 * Money that goes out is negative. The kinds are two receipts, one expense and one payment, the
 * same counts as in the cursor that follows the first page.
 */
const FLOWS = [
  ['receipt', '销售收款', '微信', 5000],
  ['expense', '日常支出', '现金', -680],
  ['payment', '采购付款', '其他', -20_000],
  ['receipt', '销售收款', '现金', 12_000],
] as const;

/** The application's answers for any period. */
export const ANSWERS: Answers = {
  readTodayDashboard: async (day) => ({ ...DASHBOARD, day }),
  // The period is echoed, so the page sees the answer as that of its request; the shop stays that
  // of the fixture.
  readBusinessReports: async ({ startDay, endDay }) => ({
    ...REPORTS,
    filter: { ...REPORTS.filter, startDay, endDay },
  }),
  // Without a requested order the echoed one is quantity, not the amount in RANKING. The rows keep
  // their order either way.
  readSellerRanking: async ({ sortBy = 'quantity', ...filter }) => ({
    ...RANKING,
    filter: { ...RANKING.filter, ...filter, sortBy },
  }),
  staffDocuments: async () => STAFF_DOCUMENTS,
  productDocuments: async () => PRODUCT_DOCUMENTS,
  slowSellerDocuments: async () => PRODUCT_DOCUMENTS,
  // Amounts fall by 30,000 from 186,420 to 96,420. The order counts 6, 5, 4 and 3 add up to the 18
  // of the purchase overview. The third order is paid in full and completed, so both states of
  // payment can be seen.
  purchaseBreakdown: async () => ({
    suppliers: SUPPLIERS.map((supplierName, index) => ({
      supplierId: supplierName,
      supplierName,
      purchaseAmount: 186_420 - 30_000 * index,
      purchaseQuantity: 2860 - 512 * index,
      orderCount: 6 - index,
    })),
    orders: SUPPLIERS.map((supplierName, index) => ({
      id: supplierName,
      billNo: `PO-202612${22 - index}-125557-7fv`,
      billDate: at(shiftIsoDay(TILL_STATE.today, -1 - index)),
      supplierId: supplierName,
      supplierName,
      finalAmount: 48_600,
      paidAmount: index === 2 ? 48_600 : 0,
      totalQuantity: 860,
      status: index === 2 ? 'completed' : 'confirmed',
    })),
  }),
  // The cursor goes into the ids, 0-0 to 0-3 and then 2-0 to 2-3, which keeps the row keys of both
  // pages apart. A request with a cursor gets the last page. The total is a fixed number that
  // doesn't follow from the rows.
  accountFlows: async ({ cursor }) => ({
    items: FLOWS.map(([documentKind, typeName, paymentMethodName, amount], index) => ({
      id: `${cursor?.receipt ?? 0}-${index}`,
      documentKind,
      typeName,
      paymentMethodName,
      amount,
      type: documentKind,
      paymentMethod: 'cash',
      remark: null,
      referenceNo: null,
      flowDate: at(TILL_STATE.today),
    })),
    total: 53_200,
    nextCursor: cursor ? null : { receipt: 2, payment: 1, expense: 1 },
  }),
  // Every flow leads to this same document, whichever is opened.
  flowDocument: async () => ({
    billNo: 'RCT-RC-20261223-092614-h8x',
    partner: '杭州丽人坊 陈秀兰',
    amount: 5000,
    method: 'wechat',
    remark: '货到后补齐尾款',
  }),
  // The figure is part of the id, so one bill listed under two figures has two ids. The total is
  // the gross sales amount, 1,286,430, for any figure.
  figureDocuments: async ({ figure }) => ({
    items: STAFF_DOCUMENTS.map(
      ({ billNo, customerName: partnerName, billDate, salesAmount: amount }): FigureDocument => ({
        id: `${figure} ${billNo}`,
        billNo,
        category: 'sales',
        partnerName,
        billDate,
        amount,
      }),
    ),
    total: REPORTS.returnAnalysis?.grossSalesAmount ?? 0,
    hasMore: false,
    nextOffset: CUSTOMERS.length,
  }),
};
