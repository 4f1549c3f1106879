import { type RefObject, useMemo } from 'react';
import {
  type CartLines,
  focusFirstField,
  focusFirstProduct,
  focusParty,
  lineActionsOf,
  MultiPickerButton,
  type ProductCardActions,
  ProductCatalogPane,
  ProductCommand,
} from '../bills/index.ts';
import { focusImportRows, ImportRows } from '../photo-import/index.ts';
import { useStore } from '../state/index.ts';
import type { KnownProduct } from '../workspaces/index.ts';
import type { PurchaseKind } from './purchase-desk.ts';
import type { PurchaseModels } from './purchase-models.ts';
import type { PurchaseWorkspaceProps } from './purchase-workspace.tsx';
import type { PurchaseRights } from './rights.ts';
import { useRestock } from './use-restock.tsx';

export interface GoodsSideProps {
  readonly models: PurchaseModels;
  readonly kind: PurchaseKind;
  /** True while a photographed delivery note stands in the places of the bill. */
  readonly isImporting: boolean;
  readonly rights: PurchaseRights;
  readonly search: RefObject<HTMLInputElement | null>;
  readonly place: RefObject<HTMLElement | null>;
  readonly onManageProducts: PurchaseWorkspaceProps['onManageProducts'];
  readonly onLeave: () => void;
}

const NO_LINES: CartLines = [];

/** The search, and the goods that can be taken onto the bill. */
export function GoodsSide(props: GoodsSideProps) {
  const { models, kind, isImporting, rights, search, place, onManageProducts, onLeave } = props;
  const { desk, covers, photos } = models;
  const { form, search: products } = models[kind];
  const { lines } = useStore(form.bill.store);
  const isSearching = useStore(products.store, ({ keyword }) => keyword.trim() !== '');
  const createProduct =
    onManageProducts &&
    ((known: KnownProduct) =>
      onManageProducts(kind, {
        ...known,
        ...(form.supplier && { supplierId: form.supplier.id }),
        isDelivered: kind === 'order',
      }));
  useStore(desk.atHand);
  const suggestions = useRestock(desk.restock);

  const actions = useMemo<ProductCardActions>(
    () => ({
      onAddProduct: (product) => {
        onLeave();
        if (isImporting) void photos.take(product);
        else void products.take(product);
      },
      ...lineActionsOf(form.bill, onLeave),
    }),
    [form, products, photos, isImporting, onLeave],
  );

  return (
    <>
      <ProductCommand
        ref={search}
        search={products}
        onDown={(hasKeyword) => {
          const workspace = search.current?.closest('main');
          if (hasKeyword) focusFirstProduct(workspace);
          else if (isImporting) focusImportRows(workspace);
          else if (form.isEmpty) place.current?.querySelector<HTMLElement>('[role="status"] button')?.focus();
          else focusFirstField(place.current, [form.bill]);
        }}
        onUp={() => focusParty(place.current)}
      />
      {isImporting && !isSearching ? (
        <ImportRows photos={photos} onCreateProduct={createProduct} />
      ) : (
        <ProductCatalogPane
          search={products}
          covers={covers}
          lines={isImporting ? NO_LINES : lines}
          actions={actions}
          // Purchase prices come from the product archive, which not every user may see.
          showsPrice={rights.seesPrices && rights.canViewProducts}
          onCreateProduct={createProduct}
          onLeave={onLeave}
          suggestions={kind === 'order' ? suggestions : undefined}
          tools={
            rights.canViewProducts &&
            !isImporting && (
              <MultiPickerButton
                priceMode="cost"
                showsPrice={rights.seesPrices}
                search={search}
                onAddProduct={async (product) => {
                  if (!(await form.add(product))) throw new Error('加入商品失败，请重试');
                }}
              />
            )
          }
        />
      )}
    </>
  );
}
