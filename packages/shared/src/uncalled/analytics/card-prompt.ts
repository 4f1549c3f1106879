/** The model's instructions for cards: the rules, an example of each card, and help after a wrong call. */

export const ANALYTICS_METRICS_CARD_EXAMPLE = {
  title: '近30天经营概况',
  summary: '当前门店核心指标',
  metrics: [
    { label: '销售额', value: '12,000' },
    { label: '销售件数', value: '320' },
  ],
} as const;

export const ANALYTICS_LIST_CARD_EXAMPLE = {
  title: '畅销款 TOP10',
  summary: '按款号汇总销量与金额',
  variant: 'rows',
  columns: [
    { key: 'product_code', label: '款号', align: 'left' },
    { key: 'qty', label: '销量', align: 'right' },
    { key: 'amount', label: '金额', align: 'right' },
  ],
  rows: [
    { product_code: '117-01', qty: 120, amount: '4,800' },
    { product_code: '117-02', qty: 95, amount: '3,800' },
  ],
} as const;

export const ANALYTICS_CHART_CARD_EXAMPLE = {
  title: '近30天销售趋势',
  summary: '按日汇总净销售额',
  kind: 'line',
  series: [
    { label: '07-01', value: 1200 },
    { label: '07-02', value: 980 },
  ],
} as const;

const HINTS: ReadonlyMap<string, string> = new Map([
  ['metrics', `metrics 合法示例：${JSON.stringify(ANALYTICS_METRICS_CARD_EXAMPLE)}`],
  ['list', `list 合法示例：${JSON.stringify(ANALYTICS_LIST_CARD_EXAMPLE)}`],
  ['chart', `chart 合法示例：${JSON.stringify(ANALYTICS_CHART_CARD_EXAMPLE)}`],
  ['insight', 'insight 必填 summary；recommendations/caveats 可选'],
]);

const OUTPUT_PROTOCOL = `## 5b. 卡片展示工具（必须按工具 schema 调用）

查询到数据后，**禁止**在正文中手写 Markdown 表格，必须用下列类型化工具展示结果。
卡片发送成功时，工具结果含 presentationAck.clientPresented=true：客户端已渲染该卡片，正文只做解读，不要重复表格或列表。
SQL 查询结果不是卡片参数：不要把 SQL 行对象直接放进 value、series 或 items。

| 场景 | 工具 |
| --- | --- |
| 刚执行 runCheckedSqlQuery，要展示其结果 | presentList（单行结果自动转为 presentMetrics，由服务端按行数决定） |
| 少量 KPI 指标或两列对比 | presentMetrics |
| 多条记录、排行、预警列表、单据摘要 | presentList |
| 趋势或构成图 | presentChart |
| 经营洞察与建议 | presentInsight |

### presentMetrics
必填：title；metrics[{label,value}] 或 baselineLabel/currentLabel/compareMetrics[{label,baseline,current}]
value/baseline/current 只能是 string 或 number。

### presentList
必填：title、variant（rows/ranked/document）
- rows：columns[{key,label}] + rows[]
- ranked：items[{id,title,metric?,severity?}]
- document：billNo + 可选 billDate/partnerName/amount/details

### presentChart
必填：title、kind（line/bar/pie）、series[{label,value}]

### presentInsight
必填：title、summary；recommendations/caveats/evidenceArtifactIds 可选`;

export function buildAnalyticsCardToolValidationHint(cardType: string): string {
  return HINTS.get(cardType) ?? '请按工具 schema 修正参数后重试';
}

export function buildAnalyticsCardOutputProtocolPrompt(): string {
  return OUTPUT_PROTOCOL;
}
