/*
 * Puts the shared controls together into four whole screens with made-up data, and hands them out
 * as one map from scene name to render function. The figures, texts and order numbers are
 * literals, so a click or a choice changes at most the state of the screen it happens on. Two of
 * the screens hold such state, a report with its filters and a list of records with one in hand;
 * the other two are fixed pictures. Sample values are picked so that the controls show their
 * different looks: gain and loss, void and pending, empty, known and unknown progress.
 */
import { useState } from 'react';
import type { Scenes } from '../../testing/scene.ts';
import {
  Banner,
  Bar,
  Beside,
  Bill,
  BillLine,
  Button,
  Choice,
  Days,
  Delta,
  EmptyState,
  Figure,
  Figures,
  LineQuantity,
  Messages,
  Money,
  Notice,
  PanelBody,
  PanelHeader,
  PanelTabs,
  Paper,
  Pill,
  Place,
  Progress,
  RecordList,
  RecordRow,
  Report,
  ReportColumns,
  Sheet,
  Sums,
  Tag,
  Toolbar,
  Workspace,
} from '../index.ts';

/**
 * The largest amount has to come first, because SalesReport divides each one by that of the first
 * row to get the share of its bar: 352,940.5 / 468,210 gives about 0.754, drawn as 75.4%. A larger
 * amount further down would be cut to a full bar by Bar. The names are the row keys, so they must
 * differ. `as const` keeps each row a pair of text and number, without which the division would
 * not type-check.
 */
const STAFF = [
  ['周敏', 468_210],
  ['陈立', 352_940.5],
  ['吴芳芳', 286_300],
] as const;
/**
 * The text serves as value and label at once, so the period that SalesReport starts with must be
 * spelled exactly as one of these.
 */
const PERIODS = ['今天', '近7天', '本月'].map((label) => ({ value: label, label }));
const TABS = ['当日', '经营报表', '畅销滞销'].map((label) => ({ value: label, label }));

/**
 * Tab, period and days are three separate states: another period leaves the dates as they are, and
 * none of them reaches the figures below.
 */
function SalesReport() {
  const [tab, setTab] = useState('经营报表');
  const [period, setPeriod] = useState('本月');
  // Start and end are replaced together, as one new pair. The type is spelled out because an
  // inferred `string[]` would lose the fixed length of two.
  const [days, setDays] = useState<readonly [string, string]>(['2026-12-01', '2026-12-23']);
  // Sums adds nothing up, it only marks the line with `isTotal`. The total is therefore written by
  // hand and must follow its parts: 1,286,430 − 9,860 = 1,276,570. The margin of 40.3% is likewise
  // typed in, from 501,093 / 1,244,390.
  return (
    <Workspace aside="none">
      <Place label="经营报表" surface="workspace">
        <PanelTabs>
          <Choice look="tabs" label="报表" options={TABS} value={tab} onChange={setTab} />
          <Toolbar>
            <Choice look="filter" label="期间" options={PERIODS} value={period} onChange={setPeriod} />
            <Days start={days[0]} end={days[1]} onChange={(start, end) => setDays([start, end])} />
            <Button size="sm">查询</Button>
          </Toolbar>
        </PanelTabs>
        <PanelBody>
          <Report>
            <Figures
              look="large"
              items={[
                {
                  label: '净销售额：',
                  value: <Money amount={1_244_390} />,
                  tone: 'sales',
                },
                {
                  label: '毛利：',
                  value: (
                    <>
                      <Money amount={501_093} />
                      <small>40.3%</small>
                    </>
                  ),
                  tone: 'sales',
                },
                { label: '单数：', value: 412, tone: 'sales' },
              ]}
            />
            <ReportColumns>
              <section>
                <h3>店员业绩</h3>
                <Sheet label="店员业绩" look="large" hasBars>
                  <tbody>
                    {STAFF.map(([name, amount]) => (
                      <tr key={name}>
                        <th scope="row">
                          <button type="button">{name}</button>
                        </th>
                        <td data-kind="bar">
                          <Bar share={amount / STAFF[0][1]} />
                        </td>
                        <td>
                          <Money amount={amount} />
                        </td>
                      </tr>
                    ))}
                  </tbody>
                </Sheet>
              </section>
              <section>
                <h3>销售</h3>{' '}
                <Sums
                  items={[
                    { label: '开单', value: <Money amount={1_286_430} /> },
                    { label: '优惠', value: <Money amount={-9860} /> },
                    { label: '净销售额', value: <Money amount={1_276_570} />, isTotal: true },
                  ]}
                />
              </section>
            </ReportColumns>
            <Figures
              items={[
                { label: '期初余额', value: '¥8,430.00' },
                { label: '期末余额', value: '¥12,680.00' },
              ]}
            />
          </Report>
        </PanelBody>
      </Place>
    </Workspace>
  );
}

/**
 * One record is in hand at a time, known by its place in the list: index 0 is EX-1. A click on the
 * record in hand sets the same key again, so it stays open. The pending row passes no `isCurrent`
 * and no `onClick`, hence it shows as open and its text is no button. The second list has no
 * children and so gives way to its `empty` text.
 */
function Records() {
  const [current, setCurrent] = useState('EX-1');
  // Amounts and differences double as React keys, so a repeated number would clash. The
  // differences 3, −1 and 0 give counts of 13, 9 and 10 and bring out the three tones of Delta.
  // `onRemove` does nothing, so the lines stay.
  return (
    <Workspace>
      <Place label="最近退换货单">
        <PanelHeader title="最近退换货单" />
        <PanelBody>
          <RecordList label="退换货单">
            {[96, -288, 0].map((amount, index) => (
              <RecordRow
                key={amount}
                isCurrent={current === `EX-${index + 1}`}
                onClick={() => setCurrent(`EX-${index + 1}`)}
                tone={index === 2 ? 'void' : undefined}
                actions={
                  <>
                    <Button variant="ghost" size="xs">
                      打印
                    </Button>
                    <Button variant="danger" size="xs">
                      作废
                    </Button>
                  </>
                }
              >
                <b>温州锦绣阁 王海燕</b>
                <Money amount={amount} label="净额" />
                <small>EX-20261223-114210-b2r</small>
                <small data-tone="warning">需补差</small>
              </RecordRow>
            ))}
            <RecordRow tone="pending">
              <b>散客</b>
              <Money amount={157.9} />
              <small>待同步</small>
            </RecordRow>
          </RecordList>
          <RecordList label="预订单" empty="今天还没有预订单" />
        </PanelBody>
      </Place>
      <Place label="盘点单" surface="workspace" accent="inventory">
        <PanelHeader title="盘点单">
          <Pill>已恢复未提交盘点草稿（7 款商品）</Pill>
        </PanelHeader>
        <Bill summary="3 款 · 73 个规格" columns={['实盘', '账面', '差异']}>
          {[3, -1, 0].map((difference) => (
            <BillLine
              key={difference}
              name="Q210 高腰A字半身裙"
              onRemove={() => undefined}
              quantity={
                <LineQuantity unit="件">
                  <Figure>{10 + difference}</Figure>
                </LineQuantity>
              }
              price={<Figure kind="price">10</Figure>}
              sum={<Delta value={difference} />}
            />
          ))}
        </Bill>
        <Messages>
          <Notice tone="warning">
            <h3>盘点期间库存有变动</h3>
            <p>以下商品在盘点期间有新开单或进货，系统里的库存变了：</p>
            <ul>
              <li>
                <b>M307 加绒连帽卫衣</b> 藏青 L：24 → 22（−2）
              </li>
            </ul>
            <Toolbar ends>
              您刚才填的数量可能已经不准了，请先回去核对一下再提交。
              <Button size="sm">回去核对</Button>
            </Toolbar>
          </Notice>
          <Notice tone="error">
            <p>成交结果尚未确认</p>
            <Button size="sm">开始下一单</Button>
          </Notice>
          <Notice>已恢复上次未提交的单据</Notice>
        </Messages>
      </Place>
    </Workspace>
  );
}

/**
 * Spaces and line breaks are part of the text, so the lines start at the margin and must not be
 * indented with the code. The sum follows from the line: 60 × 68 = 4080. Done repeats the order
 * number in its description, so both change together.
 */
const TICKET = `                   四季青一店
单号: SO-20261223-094215-k7m
日期: 2026-12-23 09:42
------------------------------------------------
8826 直筒水洗牛仔裤          60件    68    4080
================================================`;

/**
 * The banner speaks of another order than the one just finished, which is why the two numbers
 * differ. It stands outside the Workspace, and the fragment holds both.
 */
function Done() {
  return (
    <>
      <Banner
        tone="warning"
        actions={
          <Button variant="primary" size="sm">
            查一下有没有成功
          </Button>
        }
      >
        有 1 笔待确认收银（单号 SO-20261223-113052-t6c），可继续为其他客户开单
      </Banner>
      <Workspace aside="none">
        <Place label="刚才这一单" surface="workspace">
          <PanelHeader title="刚才这一单" actions={<Tag tone="success">已同步</Tag>} />
          <Beside>
            <EmptyState size="l" isDone title="销售开单已记账并保存" description="SO-20261223-094215-k7m">
              <Button>打印小票</Button>
              <Button variant="ghost">复制电子小票链接</Button>
            </EmptyState>
            <Paper label="小票" text={TICKET} />
          </Beside>
        </Place>
      </Workspace>
    </>
  );
}

/**
 * The first bar has no share, which leaves the native element without a value and thus
 * indeterminate; 0.4 fills the second to 40%, as its maximum is 1 by default.
 */
function FirstSync() {
  return (
    <Workspace aside="none">
      <EmptyState
        size="l"
        ridges
        title="正在准备四季青一店的数据"
        description="商品、客户和单据取到这台电脑后，断网也能开单。"
      >
        <Progress label="首次同步" />
        <Progress label="上传图片" share={0.4} />
      </EmptyState>
    </Workspace>
  );
}

/**
 * Each function returns an element instead of calling the component, so that its hooks belong to
 * the component and not to whoever calls `render`.
 */
export const scenes: Scenes = {
  报表: { render: () => <SalesReport /> },
  记录与盘点: { render: () => <Records /> },
  开单完成: { render: () => <Done /> },
  首次同步: { render: () => <FirstSync /> },
};
