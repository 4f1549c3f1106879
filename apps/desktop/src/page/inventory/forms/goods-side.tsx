import { type RefObject, useMemo } from 'react';
import {
  canViewArchive,
  focusFirstField,
  focusFirstProduct,
  lineActionsOf,
  MultiPickerButton,
  type ProductCardActions,
  ProductCatalogPane,
  ProductCommand,
} from '../../bills/index.ts';
import { useStore } from '../../state/index.ts';
import type { KnownProduct } from '../../workspaces/index.ts';
import type { InventoryModels } from '../inventory-models.ts';
import { CheckCard, TransferCard } from './stock-card.tsx';

export type FormKind = 'check' | 'transfer';

export interface GoodsSideProps {
  readonly models: InventoryModels;
  readonly kind: FormKind;
  readonly search: RefObject<HTMLInputElement | null>;
  readonly place: RefObject<HTMLElement | null>;
  readonly onCreateProduct: ((known: KnownProduct) => void) | undefined;
  /** Leads back to the search. It must be the same function for all cards. */
  readonly onLeave: () => void;
}

/** The search, and the goods that can be counted or moved. */
export function GoodsSide({ models, kind, search, place, onCreateProduct, onLeave }: GoodsSideProps) {
  const { desk, covers } = models;
  const { form, search: products } = models[kind];
  const { lines } = useStore(form.bill.store);
  useStore(desk.atHand);

  const actions = useMemo<ProductCardActions>(
    () => ({
      onAddProduct: (product) => {
        onLeave();
        void products.take(product);
      },
      ...lineActionsOf(form.bill, onLeave),
    }),
    [form, products, onLeave],
  );

  return (
    <>
      <ProductCommand
        ref={search}
        search={products}
        onDown={(hasKeyword) => {
          if (hasKeyword) focusFirstProduct(search.current?.closest('main'));
          else focusFirstField(place.current, [form.bill]);
        }}
        onUp={() => undefined}
      />
      <ProductCatalogPane
        search={products}
        covers={covers}
        lines={lines}
        actions={actions}
        Card={kind === 'check' ? CheckCard : TransferCard}
        onCreateProduct={onCreateProduct}
        onLeave={onLeave}
        tools={
          canViewArchive(models.permissions) && (
            <MultiPickerButton
              priceMode="cost"
              isPriced={false}
              search={search}
              onAddProduct={async (product) => {
                if (!(await form.add(product))) throw new Error('加入商品失败，请重试');
              }}
            />
          )
        }
      />
    </>
  );
}
