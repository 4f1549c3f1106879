import { type ReactNode, useState } from 'react';
import type { Scenes } from '../testing/scene.ts';
import {
  BrandMark,
  Button,
  type ButtonProps,
  Choice,
  Delta,
  Field,
  Figure,
  FigureInput,
  Gauge,
  GaugeReading,
  ICON_NAMES,
  Icon,
  Key,
  Money,
  Notice,
  PanelBody,
  Pill,
  Place,
  Progress,
  Stepper,
  Tag,
  Toolbar,
  Workspace,
} from './index.ts';
import styles from './parts.module.css';

const VARIANTS: readonly ButtonProps['variant'][] = ['secondary', 'primary', 'ghost', 'danger'];
const SIZES: readonly ButtonProps['size'][] = ['md', 'sm', 'xs'];
const WAYS = ['现金', '微信', '支付宝'].map((label) => ({ value: label, label }));

function Part({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section>
      <h3>{title}</h3>
      {children}
    </section>
  );
}

function Parts() {
  return (
    <Workspace aside="none">
      <Place label="小件" surface="workspace">
        <PanelBody>
          <div className={styles.parts}>
            <Buttons />
            <Marks />
            <Fields />
            <Choices />
            <Messages />
            <Part title="图标">
              <ul className={styles.icons}>
                {ICON_NAMES.map((name) => (
                  <li key={name}>
                    <Icon name={name} size={24} />
                    {name}
                  </li>
                ))}
              </ul>
            </Part>
          </div>
        </PanelBody>
      </Place>
    </Workspace>
  );
}

function Buttons() {
  return (
    <Part title="按钮">
      {SIZES.flatMap((size) =>
        [false, true].map((disabled) => (
          <Toolbar key={`${size}${disabled}`}>
            {VARIANTS.map((variant) => (
              <Button key={variant} variant={variant} size={size} disabled={disabled}>
                {variant}
              </Button>
            ))}
            <Button size={size} icon="plus" disabled={disabled}>
              添加商品
            </Button>
          </Toolbar>
        )),
      )}
    </Part>
  );
}

function Marks() {
  return (
    <Part title="标记">
      <Toolbar wrap>
        <BrandMark size={28} />
        <Key>Ctrl K</Key>
        <Tag>待取单</Tag>
        <Tag tone="info">补</Tag>
        <Tag tone="success">已同步</Tag>
        <Tag tone="warning">超库存</Tag>
        <Pill icon="online">网络正常</Pill>
        <Pill icon="sync" tone="pending">
          待同步 3 笔
        </Pill>
        <Pill icon="offline" tone="offline">
          已断网
        </Pill>
        <Money amount={12_680} />
        <Money amount={-560.5} />
        <Money amount={null} />
        <Delta value={3} />
        <Delta value={-1.5} />
        <Delta value={0} />
        <Progress label="同步" share={0.6} />
      </Toolbar>
    </Part>
  );
}

function Fields() {
  const [value, setValue] = useState(12);
  return (
    <Part title="输入">
      <Field label="款号">
        <input defaultValue="A2401" />
      </Field>
      <Field label="零售价" hint="含税，精确到分">
        <input defaultValue="128.00" />
      </Field>
      <Field label="条码" error="Q210 已用">
        <input defaultValue="69012345" />
      </Field>
      <Field label="门店">
        <input disabled defaultValue="总店" />
      </Field>
      <Toolbar>
        <Stepper name="商品" value={value} onChange={setValue} />
        <Stepper name="赠品" value={0} onChange={() => undefined} />
        <FigureInput aria-label="数量" value={value} onChange={setValue} />
        <FigureInput aria-label="单价" kind="price" framed value={value} onChange={setValue} />
        <Figure kind="price" isBusy>
          报价中
        </Figure>
      </Toolbar>
      <Toolbar>
        <Gauge label="积分" note="抵 ¥20.00">
          <input defaultValue="2,000" />
        </Gauge>
        <GaugeReading label="本单欠款">18,418.00</GaugeReading>
      </Toolbar>
    </Part>
  );
}

function Choices() {
  const [way, setWay] = useState('微信');
  return (
    <Part title="选择">
      {(['tabs', 'filter', 'keys'] as const).map((look) => (
        <Choice key={look} look={look} label={look} options={WAYS} value={way} onChange={setWay} />
      ))}
    </Part>
  );
}

function Messages() {
  return (
    <Part title="消息">
      <Notice>已恢复上次未提交的单据</Notice>
      <Notice tone="info">正在同步，可继续开单</Notice>
      <Notice tone="warning">库存只剩 4 条，取单后请核对数量</Notice>
      <Notice tone="error">库存不足，请重新核对数量</Notice>
    </Part>
  );
}

export const scenes: Scenes = { 小件: { render: () => <Parts /> } };
