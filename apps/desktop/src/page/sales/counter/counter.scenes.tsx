import type { CatalogView, SaleInput } from '@marwinto/shared/bridge';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';
import { useState } from 'react';
import type { Answers, Scene, Scenes } from '../../testing/scene.ts';
import { QUICK_PRODUCTS } from '../testing/goods.ts';
import { exchangeRow, ORIGINAL } from '../testing/records.ts';
import { CUSTOMERS, TILL, VIEW } from '../testing/till.ts';
import { SalesWorkspace, type SalesWorkspaceProps } from './index.ts';

/** The shell's part: it keeps the view. */
function Counter({ view = VIEW, ...props }: Partial<SalesWorkspaceProps> & { readonly view?: CatalogView }) {
  const [catalog, setCatalog] = useState(view);
  return (
    <SalesWorkspace
      catalog={catalog}
      update={(answer) => setCatalog((previous) => ({ ...previous, ...answer }))}
      initialSubTab="pos"
      permissions={['*']}
      onManageProducts={() => undefined}
      {...props}
    />
  );
}

function counter(
  view?: Partial<CatalogView>,
  answers: Answers = {},
  props: Partial<SalesWorkspaceProps> = {},
): Scene {
  return {
    render: () => <Counter view={{ ...VIEW, ...view }} {...props} />,
    answers: { ...TILL, ...answers },
  };
}

/** Opened with the copy of a recorded sale. */
const FILLED = { copyRequest: { billNo: 'SO-1', reopen: false, sequence: 1 } };

const SOLD_INPUT: SaleInput = {
  requestId: 'r1',
  customerId: 'chen',
  items: [],
  cash: 31_770,
  discountAmount: 200,
  paymentMethod: 'wechat',
  remark: '周五德邦到付',
};

const EXCHANGES = [
  exchangeRow({}),
  exchangeRow({ billNo: 'EX-2', customerName: '杭州丽人坊 陈秀兰', netAmount: -288, unpaidAmount: 0 }),
  exchangeRow({ billNo: 'EX-3', customerName: '散客', cancelled: true }),
];

const RETAIL_CUSTOMERS = CUSTOMERS.map((customer) => ({ ...customer, storedValueBalance: 3000 }));

export const scenes: Scenes = {
  新的一单: counter(),
  一单商品: counter({}, {}, FILLED),
  已收银: counter({ attempt: { input: SOLD_INPUT, billNo: 'SO-20261223-094215-k7m', completed: true } }),
  零售: counter(
    { confirmedRetailMode: true, confirmedPointsVisible: true, adminCustomers: RETAIL_CUSTOMERS },
    {
      customerPoints: async () => ({
        balance: 5000,
        retailEnabled: true,
        pointsSettings: { ...DEFAULT_RETAIL_POINTS_RULES, enabled: true, everEnabled: true },
        effectiveEnabled: true,
        flows: [],
      }),
    },
    FILLED,
  ),
  经营模式待确认: counter({ confirmedRetailMode: undefined }, {}, FILLED),
  报价很慢: counter({}, { quoteBatch: () => new Promise(() => undefined) }, FILLED),
  退换货: counter({ salesExchanges: EXCHANGES }, {}, { initialSubTab: 'exchange' }),
  销售记录: counter({}, {}, { initialSubTab: 'history' }),
  原单售后: counter({ original: ORIGINAL }, {}, { initialSubTab: 'history' }),
  只会开单: counter(
    { adminProducts: undefined, products: QUICK_PRODUCTS },
    { catalog: async () => ({ ...VIEW, adminProducts: undefined, products: QUICK_PRODUCTS }) },
    { permissions: ['sales.create'] },
  ),
};
