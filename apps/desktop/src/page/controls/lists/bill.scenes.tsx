import { useState } from 'react';
import { EditedLine, MatrixLine, PrintedLine } from '../../testing/bill-lines.tsx';
import { GOODS, type Goods } from '../../testing/goods.ts';
import type { Scenes } from '../../testing/scene.ts';
import {
  Bill,
  BillParty,
  Button,
  Choice,
  Command,
  EmptyState,
  Gauge,
  Key,
  Messages,
  Money,
  Notice,
  NumberInput,
  PanelBody,
  PanelHeader,
  Pill,
  Place,
  Product,
  Products,
  Settle,
  Stepper,
  Tag,
  Total,
  Workspace,
} from '../index.ts';

const TABS = [
  { value: 'pos', label: '收银' },
  { value: 'exchange', label: '退换货' },
  { value: 'history', label: '销售记录' },
] as const;
const FILTERS = ['全部', '多规格', '单规格', '有货'].map((label) => ({ value: label, label }));
const METHODS = ['现金', '微信', '支付宝', '其他'].map((label) => ({ value: label, label }));

function Counter({ isEmpty = false }: { readonly isEmpty?: boolean }) {
  const [tab, setTab] = useState<(typeof TABS)[number]['value']>('pos');
  const [keyword, setKeyword] = useState('');
  const [filter, setFilter] = useState('全部');
  return (
    <Workspace>
      <Choice look="tabs" label="销售" options={TABS} value={tab} onChange={setTab} />
      <Command
        label="扫码或搜索商品"
        placeholder="扫码，或输入款号、拼音"
        value={keyword}
        onChange={setKeyword}
      />
      <Place label="商品">
        <PanelHeader
          actions={
            <Button variant="ghost" size="sm">
              选多款
            </Button>
          }
        >
          <Choice look="filter" label="筛选商品" options={FILTERS} value={filter} onChange={setFilter} />
        </PanelHeader>
        <PanelBody>
          <Products label="商品">
            {GOODS.map((goods) => (
              <GoodsToTake key={goods.name} goods={isEmpty ? { ...goods, taken: 0 } : goods} />
            ))}
          </Products>
        </PanelBody>
      </Place>
      {isEmpty ? <NewBill /> : <OpenBill />}
      <Payment isEmpty={isEmpty} />
    </Workspace>
  );
}

function GoodsToTake({ goods }: { readonly goods: Goods }) {
  const [taken, setTaken] = useState(goods.taken ?? 0);
  const isSingle = goods.tags.includes('单规格');
  return (
    <Product
      name={goods.name}
      picture={goods.picture}
      price={`零售 ${goods.price}`}
      stock={`库存 ${goods.stock}`}
      isLow={goods.stock <= 0}
      tags={goods.tags.map((tag) => <Tag key={tag}>{tag}</Tag>)}
      action={
        taken > 0 && isSingle ? (
          <Stepper name={goods.name} value={taken} onChange={setTaken} readOnly />
        ) : (
          <Button size="xs" variant={taken > 0 ? 'primary' : 'secondary'} onClick={() => setTaken(1)}>
            {taken > 0 ? `已选 ${taken} · 修改规格` : isSingle ? '加入清单' : '选颜色尺码'}
          </Button>
        )
      }
    />
  );
}

function NewBill() {
  return (
    <Place label="本单" surface="workspace">
      <PanelHeader actions={<BillActions isEmpty />}>
        <BillParty kind="客户" name="散客" onChange={() => undefined} />
      </PanelHeader>
      <EmptyState
        size="l"
        ridges
        title="新的一单"
        description={
          <>
            扫吊牌，或输入款号、拼音后按 <Key>Enter</Key>
          </>
        }
      />
      <Messages>
        <Notice tone="info">预订单已保存，可在取单中继续开单</Notice>
      </Messages>
    </Place>
  );
}

function BillActions({ isEmpty = false }: { readonly isEmpty?: boolean }) {
  return (
    <>
      <Button variant="ghost" size="sm">
        取单 3
      </Button>
      <Button variant="ghost" size="sm" disabled={isEmpty}>
        存为预订单
      </Button>
      <Button variant="ghost" size="sm" disabled={isEmpty}>
        清空
      </Button>
    </>
  );
}

function OpenBill() {
  return (
    <Place label="本单" surface="workspace">
      <PanelHeader actions={<BillActions />}>
        <BillParty kind="客户" name="杭州丽人坊 陈秀兰" onChange={() => undefined} />
        <Pill>欠款 ¥12,680.00</Pill>
      </PanelHeader>
      <Bill summary="9 款 · 236 件 · 12 手 · 30 条 · 18.5 米" columns={['数量', '单价', '金额']}>
        <PrintedLine
          name="8826 直筒水洗牛仔裤"
          facts="深蓝 20 · 浅蓝 15 · 黑色 25"
          quantity={60}
          price={68}
        />
        <PrintedLine name="K2419 重工钉珠羊毛双面呢中长款大衣" facts="驼色 6" quantity={18} price={568} />
        <MatrixLine />
        <EditedLine name="T118 纯棉圆领T恤" facts="1手=5件 · 共 60 件" quantity={12} unit="手" price={140} />
        <EditedLine name="W66 羊绒围巾" quantity={30} unit="条" price={35.5} />
        <PrintedLine name="D905 灯芯绒衬衫" facts="米白 8 · 焦糖 12" quantity={40} price={72} />
        <PrintedLine name="Q210 高腰A字半身裙" facts="黑色 14 · 咖色 10" quantity={24} price={96} />
        <EditedLine name="B08 全棉斜纹面料" quantity={18.5} unit="米" price={42} />
        <PrintedLine name="Y613 仿貂绒开衫" facts="雾蓝 10 · 奶白 12" quantity={22} price={128} />
      </Bill>
      <Messages />
    </Place>
  );
}

function Payment({ isEmpty }: { readonly isEmpty: boolean }) {
  const [discount, setDiscount] = useState(isEmpty ? null : 200);
  const [paid, setPaid] = useState(isEmpty ? null : 31_770);
  const [method, setMethod] = useState('微信');
  const [remark, setRemark] = useState(isEmpty ? '' : '周五德邦到付');
  const money = (value: number) => value.toLocaleString('en', { minimumFractionDigits: 2 });
  return (
    <Settle
      label="结算"
      total={
        <Total
          label="应收"
          note={!isEmpty && '合计 31,970.00'}
          figure={<Money amount={isEmpty ? 0 : 31_770} />}
          action={isEmpty ? '扫码或搜索' : '结账收银'}
          keys={isEmpty ? 'Ctrl K' : 'Ctrl Enter'}
          isWaiting={isEmpty}
        />
      }
    >
      <Gauge label="优惠">
        <NumberInput value={discount} onChange={setDiscount} placeholder="0.00" format={money} />
      </Gauge>
      <Gauge label="实收" span="wide">
        <NumberInput value={paid} onChange={setPaid} placeholder="0.00" format={money} />
      </Gauge>
      <Gauge label="日期">
        <input data-kind="text" placeholder="今天" />
      </Gauge>
      <Choice look="keys" label="收款方式" options={METHODS} value={method} onChange={setMethod} />
      <Gauge label="备注">
        <input data-kind="text" value={remark} onChange={(event) => setRemark(event.target.value)} />
      </Gauge>
    </Settle>
  );
}

export const scenes: Scenes = {
  一单商品: { render: () => <Counter /> },
  新的一单: { render: () => <Counter isEmpty /> },
};
