/*
 * Lays the shared controls out as panels of fixed sample content, so that their looks can be
 * compared side by side. The constants before the component hold the button variants, panel
 * accents and confirmation questions, and the markup maps over them, so a new entry there adds a
 * specimen by itself. The icons come from the library's own list, and the rest is written out in
 * place. Nothing here keeps state or requests data: the inputs have only default values, and the
 * one click handler does nothing.
 */
import {
  Button,
  type ButtonProps,
  confirmClear,
  confirmDelete,
  confirmDiscard,
  confirmReopen,
  confirmVoid,
  EmptyState,
  Field,
  ICON_NAMES,
  Icon,
  Notice,
  Panel,
  type PanelProps,
  RecordList,
  RecordRow,
} from '../page/controls/index.ts';

/**
 * Each name is the React key, the variant and the caption of its button, so it may stand here only
 * once. A misspelt name fails to compile, but the type doesn't ask for a complete list: a variant
 * added to Button has to be added here by hand.
 */
const VARIANTS: readonly ButtonProps['variant'][] = ['secondary', 'primary', 'ghost', 'danger'];

/**
 * The order here is the order of the panels. The accent also serves as the key and as the body
 * text, while the title is both the label and the heading of its panel.
 */
const ACCENTS: readonly (readonly [accent: PanelProps['accent'], title: string])[] = [
  ['primary', '概览'],
  ['sales', '销售'],
  ['purchase', '进货'],
  ['inventory', '库存'],
  ['finance', '资金'],
];

/**
 * The property name becomes the caption of a button, and the value is handed to it as its
 * confirmation. The questions are built once, when the module loads, since their texts never
 * change. The buttons that show them have no click handler, so agreeing to one changes no data.
 */
const QUESTIONS = {
  清空: confirmClear('购物车', '已录入的 12 件商品会全部移除。'),
  删除: confirmDelete('客户“晨光服饰”', '历史单据会保留。'),
  放弃: confirmDiscard('商品资料'),
  作废: confirmVoid('销售单 SO-20260301-1', '库存与应收会一并冲回。'),
  重开: confirmReopen('进货单 PO-20260301-7', '原单作废后，会带着全部商品重新开单。'),
};

/** Every control in every state. */
export function Controls() {
  // The first panel multiplies out its states: two sizes, each enabled and disabled, with four
  // variants and one icon button, make 2 x 2 x 5 = 20 buttons. The sums in the bill are literals
  // that nothing computes: 12 x 39.90 = 478.80 and 111 x 118.00 = 13,098.00 add up to 13,576.80,
  // so a changed quantity or price means changing its amount and the total too. The second record
  // list has no rows on purpose, because its text for the empty case would otherwise not be seen.
  return (
    <>
      <Panel label="按钮" title="按钮">
        {(['md', 'sm'] as const).map((size) => (
          <div key={size} className="gallery-stack">
            <p className="gallery-caption">{size}</p>
            {[false, true].map((disabled) => (
              <div key={String(disabled)} className="gallery-row">
                {VARIANTS.map((variant) => (
                  <Button key={variant} variant={variant} size={size} disabled={disabled}>
                    {variant}
                  </Button>
                ))}
                <Button size={size} icon="plus" disabled={disabled}>
                  添加商品
                </Button>
              </div>
            ))}
          </div>
        ))}
        <p className="gallery-caption">先确认，再执行</p>
        <div className="gallery-row">
          {Object.entries(QUESTIONS).map(([label, question]) => (
            <Button key={label} confirmation={question}>
              {label}
            </Button>
          ))}
        </div>
      </Panel>

      <Panel label="表单" title="表单">
        <div className="gallery-form">
          <Field label="款号">
            <input defaultValue="A2401" />
          </Field>
          <Field label="零售价" hint="含税，精确到分">
            <input inputMode="decimal" defaultValue="128.00" />
          </Field>
          <Field label="分类">
            <select defaultValue="上衣">
              <option>上衣</option>
              <option>裤装</option>
            </select>
          </Field>
          <Field label="单据日期">
            <input type="date" defaultValue="2026-03-01" />
          </Field>
          <Field label="条码">
            <input aria-invalid defaultValue="69012345" />
          </Field>
          <Field label="门店">
            <input disabled defaultValue="总店" />
          </Field>
          <Field label="搜索">
            <input type="search" placeholder="款号、名称或条码" />
          </Field>
          <Field label="上架">
            <input type="checkbox" defaultChecked />
          </Field>
          <Field label="备注" wide hint="打印在小票底部">
            <textarea rows={2} />
          </Field>
        </div>
      </Panel>

      <Panel label="单据明细" title="单据明细" accent="sales">
        <table className="gallery-bill">
          <thead>
            <tr>
              <th>商品</th>
              <th>数量</th>
              <th>单价</th>
              <th>金额</th>
            </tr>
          </thead>
          <tbody>
            <tr>
              <td>圆领短袖 T 恤 白色 L</td>
              <td>12</td>
              <td>39.90</td>
              <td>478.80</td>
            </tr>
            <tr>
              <td>直筒牛仔裤 深蓝 30</td>
              <td>111</td>
              <td>118.00</td>
              <td>13,098.00</td>
            </tr>
          </tbody>
        </table>
        <output className="gallery-total">¥13,576.80</output>
      </Panel>

      <Panel label="消息" title="消息">
        <div className="gallery-stack">
          <Notice>已恢复上次未提交的单据</Notice>
          <Notice tone="info">正在同步，可继续开单</Notice>
          <Notice tone="error">库存不足，请重新核对数量</Notice>
        </div>
      </Panel>

      <Panel label="记录" title="记录" actions={<Button size="sm">刷新</Button>}>
        <RecordList label="销售单">
          <RecordRow actions={<Button size="sm">详情</Button>}>晨光服饰 · 12 件 · ¥478.80</RecordRow>
          <RecordRow tone="pending" actions={<Button size="sm">详情</Button>}>
            散客 · 2 件 · ¥157.90（待同步）
          </RecordRow>
          <RecordRow tone="void">永兴百货 · 40 件 · ¥1,596.00</RecordRow>
        </RecordList>
        <RecordList label="退货单" empty="今天还没有退货" />
      </Panel>

      <Panel label="空白" title="空白">
        <EmptyState
          title="还没有商品"
          description="添加第一个商品后，就可以在这里开单。"
          action={{ label: '添加商品', onClick: () => undefined }}
        />
      </Panel>

      {ACCENTS.map(([accent, title]) => (
        <Panel
          key={accent}
          label={title}
          title={title}
          accent={accent}
          actions={<Button size="sm">更多</Button>}
        >
          {accent}
        </Panel>
      ))}

      <Panel label="图标" title="图标" className="gallery-wide">
        <ul className="gallery-icons">
          {ICON_NAMES.map((name) => (
            <li key={name}>
              <Icon name={name} size={24} />
              {name}
            </li>
          ))}
        </ul>
      </Panel>
    </>
  );
}
