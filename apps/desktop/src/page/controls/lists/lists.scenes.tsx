import { useState } from 'react';
import type { Scenes } from '../../testing/scene.ts';
import {
  Button,
  Check,
  Choice,
  Command,
  Days,
  Gauge,
  LongList,
  Messages,
  Money,
  NumberInput,
  PanelFilters,
  PanelHeader,
  Place,
  SearchField,
  Settle,
  Sums,
  Table,
  TableHead,
  TablePart,
  TableRow,
  Tag,
  Toolbar,
  Total,
  Workspace,
} from '../index.ts';
import styles from './lists.module.css';

interface Bill {
  readonly id: string;
  readonly kind: string;
  readonly partner: string;
  readonly day: string;
  readonly time: string;
  readonly amount: number;
  readonly isVoid: boolean;
}

const KINDS = ['销售', '进货', '销退', '采退', '收款', '付款', '费用'];
const PARTNERS = [
  '桐乡濮院千羽毛衫',
  '上海七浦路阿芬 周玉芬',
  '杭州丽人坊 陈秀兰',
  '广州沙河锦绣制衣厂',
  '义乌恒泰服饰 周美琴',
  '散客',
  '绍兴柯桥中国轻纺城伊人服饰商行 王丽萍',
];
const PER_DAY = 40;

export const BILLS: readonly Bill[] = Array.from({ length: 10_000 }, (_, index) => ({
  id: `SO-${10_000 - index}`,
  kind: KINDS[(index * 5) % KINDS.length] ?? '',
  partner: PARTNERS[(index * 3) % PARTNERS.length] ?? '',
  day: index < PER_DAY ? '昨天' : `${Math.floor(index / PER_DAY)} 天前`,
  time: `${String(17 - Math.floor((index % PER_DAY) / 5)).padStart(2, '0')}:${String((index * 7) % 60).padStart(2, '0')}`,
  amount: ((index * 7919) % 50_000) / 2 - 500,
  isVoid: index % 13 === 11,
}));

const FILTERS = ['全部', ...KINDS].map((label) => ({ value: label, label }));

function Documents() {
  const [keyword, setKeyword] = useState('');
  const [kind, setKind] = useState('全部');
  const [days, setDays] = useState<readonly [string, string]>(['2026-12-22', '2026-12-22']);
  const [isHidingVoid, setIsHidingVoid] = useState(false);
  const [chosen, setChosen] = useState(BILLS[2]);
  const rows = BILLS.filter(
    (bill) =>
      (kind === '全部' || bill.kind === kind) &&
      bill.partner.includes(keyword) &&
      !(isHidingVoid && bill.isVoid),
  );
  return (
    <Workspace aside="wide">
      <Place label="单据">
        <Command
          icon="search"
          label="单号、客户、备注"
          placeholder="单号、客户、备注"
          value={keyword}
          onChange={setKeyword}
        />
        <PanelFilters>
          <Choice look="filter" label="单据类型" options={FILTERS} value={kind} onChange={setKind} />
          <Toolbar ends>
            <Days start={days[0]} end={days[1]} onChange={(start, end) => setDays([start, end])} />
            <Check checked={isHidingVoid} onChange={setIsHidingVoid}>
              隐藏作废
            </Check>
          </Toolbar>
        </PanelFilters>
        <LongList
          look="table"
          label="单据列表"
          className={styles.documents}
          rows={rows}
          keyOf={(bill) => bill.id}
          headingOf={(bill) => bill.day}
          toneOf={(bill) => (bill.isVoid ? 'void' : undefined)}
          chosen={chosen?.id}
          onChoose={setChosen}
          end={
            <Button variant="ghost" size="sm">
              加载更多
            </Button>
          }
        >
          {(bill) => (
            <>
              <span>{bill.kind}</span>
              <b>{bill.partner}</b>
              <time>{bill.time}</time>
              <Money amount={bill.amount} />
            </>
          )}
        </LongList>
      </Place>
      {chosen && <Document bill={chosen} />}
    </Workspace>
  );
}

function Document({ bill }: { readonly bill: Bill }) {
  const [paid, setPaid] = useState<number | null>(null);
  return (
    <Place label={`${bill.kind}单 ${bill.id}`} surface="workspace">
      <PanelHeader
        title={`${bill.partner} · 2026-12-22`}
        actions={
          <>
            <Button variant="ghost" size="sm">
              预览
            </Button>
            <Button variant="ghost" size="sm">
              打印
            </Button>
            <Button variant="danger" size="sm">
              作废
            </Button>
          </>
        }
        note={
          <>
            {bill.kind}单 {bill.id} <Tag>有效单据</Tag>
          </>
        }
      />
      <Table label="明细" className={styles.lines}>
        <TableHead>
          <span>款号</span>
          <span>规格</span>
          <span data-figure>数量</span>
          <span data-figure>单价</span>
          <span data-figure>金额</span>
        </TableHead>
        {['驼色 / M', '驼色 / L', '燕麦 / M', '黑色 / L'].map((spec, index) => (
          <TableRow key={spec} isPart>
            <b>{index === 0 && 'K2419'}</b>
            <span>{spec}</span>
            <span data-figure>{index + 2} 件</span>
            <span data-figure>568.00</span>
            <Money sign={false} amount={568 * (index + 2)} />
          </TableRow>
        ))}
      </Table>
      <Messages />
      <Sums
        align="end"
        items={[
          { label: '合计 14 件', value: <Money sign={false} amount={7952} /> },
          { label: '优惠', value: <Money sign={false} amount={-108} /> },
          { label: '开单时已收', value: <Money sign={false} amount={-3000} /> },
        ]}
      />
      <Settle
        size="s"
        label="收款"
        total={<Total label="未收" figure={<Money amount={4844} />} action="现金收齐余款 4,844 元" />}
      >
        <p>
          <span>备注</span>周五德邦到付，货到后补齐尾款
        </p>
        <Gauge label="本次收款金额">
          <NumberInput value={paid} onChange={setPaid} onClear={() => setPaid(null)} placeholder="4,844.00" />
        </Gauge>
      </Settle>
    </Place>
  );
}

function Receipts() {
  const [customer, setCustomer] = useState<string | undefined>('SO-9999');
  const [open, setOpen] = useState<string | undefined>('SO-10000');
  const [keyword, setKeyword] = useState('');
  return (
    <Workspace aside="wide">
      <Place label="客户">
        <Command
          icon="search"
          label="客户"
          placeholder="客户、拼音、电话"
          value={keyword}
          onChange={setKeyword}
        />
        <PanelFilters>
          <Toolbar ends>
            <b>客户</b>
            <Toolbar>
              <Button variant="ghost" size="sm">
                新增客户
              </Button>
            </Toolbar>
          </Toolbar>
        </PanelFilters>
        <LongList
          look="records"
          label="客户列表"
          rows={BILLS}
          keyOf={(bill) => bill.id}
          chosen={customer}
          onChoose={(bill) => setCustomer(bill.id)}
        >
          {(bill) => (
            <>
              <i aria-hidden="true">{bill.partner[0]}</i>
              <b>{bill.partner}</b>
              <Money amount={bill.isVoid ? 0 : bill.amount} />
              <small>13857120468</small>
              <small>待收</small>
            </>
          )}
        </LongList>
      </Place>
      <Place label="收款单" surface="workspace" accent="finance">
        <PanelHeader title="近期收款单 (14)">
          <SearchField label="查找收款单" placeholder="单号、备注" value="" onChange={() => undefined} />
          <Check checked={false} onChange={() => undefined}>
            隐藏作废
          </Check>
        </PanelHeader>
        <LongList
          look="table"
          label="收款单列表"
          className={styles.receipts}
          rows={BILLS.slice(0, 14)}
          keyOf={(bill) => bill.id}
          toneOf={(bill) => (bill.isVoid ? 'void' : undefined)}
          chosen={open}
          onChoose={(bill) => setOpen(bill.id)}
          detailsOf={() => (
            <>
              <TablePart>
                <span>抵欠款单据</span>
                <span>SO-20261203-110518-w2e</span>
                <span />
                <Money amount={2840} />
              </TablePart>
              <Toolbar>
                <Button variant="ghost" size="sm">
                  打印
                </Button>
                <Button variant="danger" size="sm">
                  作废
                </Button>
              </Toolbar>
            </>
          )}
        >
          {(bill) => (
            <>
              <b>{bill.partner}</b>
              <span>RCT-{bill.id}</span>
              <span>微信</span>
              <Money amount={bill.amount} />
            </>
          )}
        </LongList>
      </Place>
    </Workspace>
  );
}

export const scenes: Scenes = {
  一万张单据: { render: () => <Documents /> },
  客户与收款单: { render: () => <Receipts /> },
};
