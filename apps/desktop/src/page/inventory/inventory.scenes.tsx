import { inventoryBookReviewKey } from '@marwinto/shared/stock';
import type { CartLines } from '../bills/index.ts';
import { scanner } from '../keys/index.ts';
import { useOnce, useStore } from '../state/index.ts';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { TILL_STATE } from '../testing/till.ts';
import { useToldTill } from '../testing/use-told-till.ts';
import type { CheckLineDrift } from './forms/book-drift.ts';
import { inventoryOf } from './inventory-models.ts';
import { InventoryAdmin, type InventoryAdminProps, type InventoryTab } from './inventory-workspace.tsx';
import { rightsOf } from './rights.ts';
import { ANSWERS, BOXES, COUNT, HERE, pageOf, SEVEN_SIZES, SHELF, TRANSFER } from './testing/inventory.ts';

interface InventoryProps {
  readonly initialTab?: InventoryTab;
  readonly lines?: CartLines;
  readonly permissions?: readonly string[];
  /** Asks about goods that were sold while they were counted. At the second question the user has looked at them. */
  readonly review?: 'first' | 'second';
  readonly countRequest?: InventoryAdminProps['countRequest'];
  /** The prefix that the scanner sends before every code. */
  readonly prefix?: string;
}

const DRIFTS: readonly CheckLineDrift[] = [
  {
    lineId: 'M307',
    productCode: 'M307 加绒连帽卫衣',
    skuSnapshotDrifts: [
      { colorName: '藏青', sizeName: 'L', snapshotBookQuantity: 24, currentBookQuantity: 22 },
    ],
    measureUnit: null,
  },
  {
    lineId: 'T118',
    productCode: 'T118 纯棉圆领T恤',
    skuSnapshotDrifts: [
      { colorName: '', sizeName: '', snapshotBookQuantity: 1260, currentBookQuantity: 1240 },
    ],
    measureUnit: null,
  },
];

function Inventory({
  initialTab = 'stock',
  lines = [],
  permissions = ['*'],
  review,
  countRequest,
  prefix = '',
}: InventoryProps) {
  const till = useToldTill(TILL_STATE);
  useStore(till);
  const models = inventoryOf(till, permissions);
  useOnce(() => {
    scanner.set({ prefix });
    if (initialTab === 'transfer') models.transfer.form.bill.replace(lines);
    else models.check.form.bill.replace(lines);
    if (review) {
      const reviewedBook = review === 'second' ? inventoryBookReviewKey(DRIFTS) : null;
      models.check.form.review.set({ drifts: DRIFTS, reviewedBook });
    }
  });
  return (
    <InventoryAdmin
      models={models}
      initialTab={initialTab}
      rights={rightsOf(permissions)}
      shop={HERE}
      sharedDraftKey="draft"
      countRequest={countRequest}
      onManageProducts={() => undefined}
    />
  );
}

const inventory = (props: InventoryProps = {}, answers: Answers = {}): Scene => ({
  render: () => <Inventory {...props} />,
  answers: { ...ANSWERS, ...answers },
});

export const scenes: Scenes = {
  库存: inventory(),
  新的盘点: inventory({ initialTab: 'check' }),
  有条码前缀: inventory({ prefix: '~' }),
  要重新盘点: inventory({ countRequest: { codes: ['W66 羊绒围巾', 'T118 纯棉圆领T恤'], sequence: 1 } }),
  盘点中: inventory({ initialTab: 'check', lines: COUNT }),
  盘点时卖掉了: inventory({ initialTab: 'check', lines: COUNT, review: 'first' }),
  再次核对: inventory({ initialTab: 'check', lines: COUNT, review: 'second' }),
  七个尺码: inventory({ initialTab: 'check', lines: SEVEN_SIZES }),
  五千个规格: inventory({ initialTab: 'check', lines: SHELF }, { ocrProducts: async () => [] }),
  五千款: inventory({ initialTab: 'check', lines: BOXES }, { ocrProducts: async () => [] }),
  新的调拨: inventory({ initialTab: 'transfer' }),
  只有一家店: inventory({ initialTab: 'transfer' }, { transferShops: async () => [] }),
  调拨中: inventory({ initialTab: 'transfer', lines: TRANSFER }),
  记录: inventory({ initialTab: 'records' }),
  没有记录: inventory(
    { initialTab: 'records' },
    { listInventoryChecks: pageOf([]), listInventoryTransfers: pageOf([]) },
  ),
  不看库存: inventory(
    { permissions: ['goods.inventory_check.create'] },
    {
      stockOverview: async (keyword) =>
        ((await ANSWERS.stockOverview?.(keyword)) ?? []).map((product) => ({
          ...product,
          totalStock: null,
          skus: product.skus.map((sku) => ({ ...sku, stock: null })),
        })),
    },
  ),
};
