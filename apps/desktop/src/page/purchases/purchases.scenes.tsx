import { useStore } from '../state/index.ts';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { TILL_STATE } from '../testing/till.ts';
import { useToldTill } from '../testing/use-told-till.ts';
import { purchasesOf } from './purchase-models.ts';
import { PurchaseWorkspace, type PurchaseWorkspaceProps } from './purchase-workspace.tsx';
import { rightsOf } from './rights.ts';
import { ANSWERS, pageOf, supplierOf, VAN_ANSWERS } from './testing/purchases.ts';

type PurchasesProps = Partial<PurchaseWorkspaceProps> & { readonly permissions?: readonly string[] };

function Purchases({ permissions = ['*'], ...props }: PurchasesProps) {
  const till = useToldTill(TILL_STATE);
  useStore(till);
  return (
    <PurchaseWorkspace
      models={purchasesOf(till, permissions)}
      rights={rightsOf(permissions)}
      initialKind="order"
      onCreateSupplier={({ searched, onCreated }) => onCreated(supplierOf('new', searched, 0, ''))}
      onManageProducts={() => undefined}
      {...props}
    />
  );
}

const purchases = (props: PurchasesProps = {}, answers: Answers = {}): Scene => ({
  render: () => <Purchases {...props} />,
  answers: { ...ANSWERS, ...answers },
});

/** Opened with the copy of a recorded order. */
const FILLED = { copyRequest: { billNo: 'PO-1', reopen: false, sequence: 1 } };

export const scenes: Scenes = {
  新的进货单: purchases(),
  一单进货: purchases(FILLED),
  一百款进货: purchases(FILLED, VAN_ANSWERS),
  采购退货: purchases({ initialKind: 'return' }),
  还没有供应商: purchases({}, { searchPartners: async () => ({ partners: [] }) }),
  没有进货记录: purchases({}, { listPurchaseOrders: pageOf([]) }),
  不看进价: purchases({
    permissions: ['goods.purchase.view', 'goods.purchase.create', 'goods.product.view'],
  }),
  只看记录: purchases({ permissions: ['goods.purchase.view', 'sensitive.price.purchase'] }),
};
