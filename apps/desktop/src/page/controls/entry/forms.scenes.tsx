import { useState } from 'react';
import { GOODS } from '../../testing/goods.ts';
import type { Scenes } from '../../testing/scene.ts';
import {
  Beside,
  Button,
  Check,
  Chips,
  Choice,
  Command,
  Field,
  Fields,
  FigureInput,
  FigureText,
  FormPart,
  Images,
  leadFieldsToCorner,
  Notice,
  PanelBody,
  PanelHeader,
  Pill,
  Place,
  Product,
  Products,
  SelectChoice,
  Settle,
  Sheet,
  SkipLink,
  Tag,
  Toolbar,
  Total,
  Workspace,
} from '../index.ts';

const TABS = [
  { value: 'on', label: '已上架' },
  { value: 'off', label: '已下架' },
] as const;

const ROWS = [
  { colour: '雾霾蓝', size: 'L', price: null, isNew: true, isFirst: true },
  { colour: '雾霾蓝', size: '', price: null, isNew: true, isFirst: false },
  { colour: '藏青', size: 'M', price: 85, isNew: false, isFirst: true },
  { colour: '藏青', size: 'L', price: 85, isNew: false, isFirst: false },
  { colour: '藏青', size: 'XL', price: 85, isNew: false, isFirst: false },
];

function ProductForm() {
  const [keyword, setKeyword] = useState('');
  const [tab, setTab] = useState<'on' | 'off'>('on');
  const [category, setCategory] = useState('全部分类');
  return (
    <Workspace>
      <Choice look="tabs" label="商品状态" options={TABS} value={tab} onChange={setTab} />
      <Command
        label="扫码或搜索商品"
        placeholder="扫码，或输入款号、拼音"
        value={keyword}
        onChange={setKeyword}
      />
      <Place label="商品">
        <PanelHeader
          actions={
            <>
              <Button variant="ghost" size="sm">
                批量管理商品
              </Button>
              <Button variant="ghost" size="sm">
                添加商品
              </Button>
            </>
          }
        >
          <SelectChoice
            label="分类"
            options={['全部分类', '卫衣', '裤装'].map((name) => ({ value: name, label: name }))}
            value={category}
            onChange={setCategory}
          />
        </PanelHeader>
        <PanelBody>
          <Products label="商品">
            {GOODS.map((goods, index) => (
              <Product
                key={goods.name}
                name={goods.name}
                picture={index === 4 ? undefined : goods.picture}
                price={`零售 ${goods.price}`}
                stock={`总库存 ${goods.stock}`}
                isLow={goods.stock === 0}
                isCurrent={index === 2}
                tags={goods.tags.map((tag) => <Tag key={tag}>{tag}</Tag>)}
                onClick={() => undefined}
              />
            ))}
          </Products>
        </PanelBody>
      </Place>
      <Place label="编辑商品" surface="workspace" onKeyDown={leadFieldsToCorner}>
        <PanelHeader
          title="M307 加绒连帽卫衣"
          actions={
            <Button variant="danger" size="sm">
              删除
            </Button>
          }
        >
          <Pill>多规格 · 总库存 238</Pill>
        </PanelHeader>
        <PanelBody>
          <Basics />
          <Prices />
          <Specs />
        </PanelBody>
      </Place>
      <Settle
        label="保存"
        rows={1}
        total={<Total id="save" size="s" label="有修改未保存" action="保存商品" />}
      >
        <Toolbar>
          <Button>取消</Button>
        </Toolbar>
      </Settle>
    </Workspace>
  );
}

function Basics() {
  return (
    <FormPart title="商品">
      <Beside>
        <Fields>
          <Field label="款号" size="l">
            <input defaultValue="M307 加绒连帽卫衣" />
          </Field>
          <Field label="条码" error="Q210 已用">
            <input defaultValue="6923450081207" />
          </Field>
          <Field label="分类">
            <select>
              <option>卫衣</option>
            </select>
          </Field>
          <Field label="供应商">
            <select>
              <option>石狮恒泰制衣</option>
            </select>
          </Field>
          <Field label="供货价">
            <input defaultValue="52" inputMode="decimal" />
          </Field>
        </Fields>
        <Images sources={[GOODS[2]?.picture ?? '']} onAdd={() => undefined} onRemove={() => undefined} />
      </Beside>
    </FormPart>
  );
}

function Prices() {
  return (
    <FormPart title="价格与包装">
      <Fields>
        {['零售价', '进价', '单位', '包装', '每手件数'].map((label) => (
          <Field key={label} label={label} size="s">
            <input />
          </Field>
        ))}
        <Check size="s" checked={false} disabled onChange={() => undefined}>
          按手计价
        </Check>
      </Fields>
    </FormPart>
  );
}

function Specs() {
  return (
    <FormPart
      title="颜色和尺码"
      notes={
        <>
          <Tag tone="info">已设 17 个规格</Tag>
          <p>零售价/进价留空时自动沿用上方价格（零售 ¥85 / 进价 ¥52）</p>
          <SkipLink to="save">跳过这一段</SkipLink>
        </>
      }
    >
      <Toolbar>
        <Button size="sm" icon="plus">
          批量选颜色和尺码
        </Button>
        <Button variant="ghost" size="sm">
          添加规格
        </Button>
        <Button variant="ghost" size="sm">
          统一下发上方价格
        </Button>
      </Toolbar>
      <Chips>
        <span>
          常用颜色：
          {['黑色', '米白', '卡其', '藏青'].map((name) => (
            <button type="button" key={name}>
              + {name}
            </button>
          ))}
        </span>
        <p>点常用颜色和尺码会自动配对组合，也可以直接点上方「批量选颜色和尺码」勾选</p>
      </Chips>
      <Sheet label="规格" look="edit">
        <thead>
          <tr>
            <th data-kind="text">颜色</th>
            <th data-kind="text">尺码</th>
            <th>零售价（元）</th>
            <th />
          </tr>
        </thead>
        <tbody>
          {ROWS.map((row) => (
            <SpecRow key={row.colour + row.size} {...row} />
          ))}
        </tbody>
      </Sheet>
      <Notice tone="warning">
        有 1 行只填了一半（缺少颜色或尺码），请补齐或点右侧「移除」，否则无法保存。
      </Notice>
    </FormPart>
  );
}

function SpecRow({ colour, size, price, isNew, isFirst }: (typeof ROWS)[number]) {
  const [value, setValue] = useState(price);
  const text = (name: string, given: string) =>
    isNew ? (
      <td>
        <FigureText placeholder={name} aria-label={name} defaultValue={given} onChange={() => undefined} />
      </td>
    ) : (
      <td data-kind="text">{given}</td>
    );
  return (
    <tr data-first={isFirst || undefined} data-tone={size ? undefined : 'warning'}>
      {text('颜色', colour)}
      {text('尺码', size)}
      <td>
        <FigureInput
          kind="price"
          placeholder="零售价"
          aria-label="零售价"
          value={value}
          onChange={setValue}
          onClear={() => setValue(null)}
        />
      </td>
      <td>
        {isNew && (
          <Button variant="ghost" size="xs">
            移除
          </Button>
        )}
      </td>
    </tr>
  );
}

export const scenes: Scenes = {
  编辑商品: { render: () => <ProductForm /> },
};
