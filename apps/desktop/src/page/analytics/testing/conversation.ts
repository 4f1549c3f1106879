import type { AnalyticsCard } from '@marwinto/shared/analytics';
import type { AiStreamEvent, AnalyticsHistory } from '@marwinto/shared/bridge';
import type { Answers } from '../../testing/scene.ts';

const card = (cardType: string, title: string, payload: unknown): AnalyticsCard => ({
  kind: 'card',
  cardType,
  cardId: title,
  title,
  interactionMode: cardType === 'decision' ? 'blocking' : 'non_blocking',
  payload,
});

const BEST_SELLERS = card('list', '本月畅销 3 款', {
  variant: 'rows',
  columns: [
    { key: 'product', label: '款号' },
    { key: 'qty', label: '件数' },
    { key: 'amount', label: '销售额' },
    { key: 'stock', label: '库存' },
    { key: 'days', label: '够卖' },
  ],
  rows: [
    { product: 'M307 加绒连帽卫衣', qty: '2,140', amount: '181,900', stock: 238, days: '3 天' },
    { product: 'K2419 重工钉珠羊毛双面呢中长款大衣', qty: 286, amount: '162,448', stock: 46, days: '4 天' },
    { product: '8826 直筒水洗牛仔裤', qty: '1,980', amount: '134,640', stock: 412, days: '5 天' },
  ],
  footnote: '够卖天数 = 现有库存 ÷ 12月1日至23日的日均件数',
});

const PROFIT = card('metrics', '本月毛利', {
  净销售额: '¥1,244,390.00',
  毛利: '¥501,093.00',
  毛利率: '40.3%',
});

/** Cards as the server writes them: keys in any order, one missing, one too many. */
export const MANY_CARDS: readonly AnalyticsCard[] = [
  card('list', '欠款客户', {
    variant: 'rows',
    columns: [
      { key: 'name', label: '客户' },
      { key: 'owed', label: '欠款' },
      ...Array.from({ length: 10 }, (_, month) => ({ key: `m${month}`, label: `${month + 1}月拿货` })),
      { key: 'since', label: '年份' },
    ],
    rows: [
      { owed: '¥16,151.00', name: '郑州梨花潮牌店', m9: 128, customer_id: 'c0000000', m0: 1096, since: 2019 },
      { m0: 12, m1: null, name: '杭州小鹿' },
    ],
  }),
  card('metrics', '和上个月比', {
    groups: [
      {
        title: '全部门店',
        baselineLabel: '上月',
        currentLabel: '本月',
        metrics: [
          { label: '净销售额', baseline: '1,020,000', current: '1,244,390', deltaPercent: '+22.0%' },
          { label: '退货件数', baseline: 1310, current: 1280.5, deltaPercent: '-2.3%' },
        ],
      },
    ],
  }),
  card('insight', '要不要补货', {
    summary: '卫衣三天后断货。',
    recommendations: ['先补 M307 黑色', '大衣等下周的价格'],
    caveats: ['没有算在途的货'],
  }),
  card('list', '最近一单', {
    variant: 'document',
    billNo: 'XS20261221-140327',
    billDate: '2026-12-21',
    partnerName: '郑州梨花潮牌店',
    amountLabel: '应收',
    amount: '¥16,151.00',
    details: ['M307 加绒连帽卫衣 × 40'],
  }),
  card('decision', '确认时间范围', { mode: 'confirm', summary: '按最近 30 天计算' }),
];

export const PERIOD = card('decision', '选一个时间', {
  mode: 'select',
  items: [15, 30, 60].map((days) => ({ id: String(days), label: `超过 ${days} 天` })),
});

const said = (
  id: number,
  role: 'user' | 'assistant',
  content: string,
  ...cards: readonly AnalyticsCard[]
) => ({
  id: String(id),
  role,
  content,
  createdAt: id,
  ...(cards.length > 0 && { cards }),
});

export const HISTORY: AnalyticsHistory = {
  conversationId: 'c0000000-0000-4000-8000-000000000001',
  owner: { tenantId: 't', userId: 'u', shopId: 's' },
  messages: [
    said(1, 'user', '这个月哪几款卖得最好？库存还够卖多久？'),
    said(
      2,
      'assistant',
      '本月净销售额最高的是 M307 加绒连帽卫衣。照这个月的速度，卫衣只够卖 3 天，大衣够卖 4 天，建议先补这两款。',
      BEST_SELLERS,
    ),
    said(3, 'user', '这个月毛利怎么样？'),
    said(4, 'assistant', '毛利率比上个月高 1.2 个点，主要来自大衣。', PROFIT),
  ],
  requestHistory: [],
};

/** The question that comes back: over what time. */
export const ASKS_BACK: readonly AiStreamEvent[] = [
  { type: 'text_delta', delta: '「最近」' },
  { type: 'text_delta', delta: '按多久算？' },
  { type: 'action', action: PERIOD },
  { type: 'done' },
];

export const ANSWERS: Answers = {
  loadAnalyticsHistory: async () => HISTORY,
  appendAnalyticsMessage: async () => undefined,
  askAnalytics: async () => ASKS_BACK,
};
