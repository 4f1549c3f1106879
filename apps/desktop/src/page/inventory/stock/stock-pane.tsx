import type { StockOverviewProduct, StockOverviewSku } from '@marwinto/shared/bridge';
import { resolveSpecAxisLabels, type SpecAxisLabelsInput, sortSkusForDisplay } from '@marwinto/shared/sku';
import { type KeyboardEvent, memo, useLayoutEffect, useMemo, useRef, useState } from 'react';
import {
  Button,
  EmptyState,
  Money,
  Notice,
  PanelBody,
  Place,
  RecordRow,
  rowWithKeys,
  Sheet,
} from '../../controls/index.ts';
import { isComposing } from '../../keys/index.ts';
import { emptyTitleOf, useDelayed, useStore } from '../../state/index.ts';
import styles from '../inventory.module.css';
import type { InventoryDesk } from '../inventory-desk.ts';
import type { SkuMovements } from './sku-movements.ts';
import { filterStock, MOST_PRODUCTS, type StockListState } from './stock-list.ts';
import { stockText } from './stock-text.ts';

const PASSED_BY_TAB = 'li + li > button, li + li:not(:has(> [aria-expanded="true"])) button';

export interface StockPaneProps {
  readonly desk: InventoryDesk;
  readonly specAxisLabels?: SpecAxisLabelsInput;
  /** Leads up from the first product. */
  readonly onLeave: () => void;
}

/** The shop's stock, product by product. */
export function StockPane({ desk, specAxisLabels, onLeave }: StockPaneProps) {
  const state = useStore(desk.stock.store);
  const { keyword, loadedKeyword, isRead, isBusy, error } = state;
  const products = useMemo(() => shownStock(state), [state]);
  const isSlow = useDelayed(isBusy && !isRead);
  const isWhole = products.length < MOST_PRODUCTS;
  const place = useRef<HTMLElement>(null);
  // Tab stops at the first product and in those that were opened; the arrow keys lead to the others.
  useLayoutEffect(() => {
    for (const button of place.current?.querySelectorAll<HTMLElement>(PASSED_BY_TAB) ?? [])
      button.tabIndex = -1;
  });
  return (
    <Place
      ref={place}
      label="库存明细"
      data-found={loadedKeyword}
      onKeyDown={(event) => moveThroughStock(event, onLeave)}
    >
      <PanelBody key={loadedKeyword}>
        {isSlow && <EmptyState title="正在读取库存…" />}
        {isRead && products.length === 0 && (
          <EmptyState
            title={emptyTitleOf('商品', { keyword })}
            description={keyword.trim() && '换个款号、拼音或条码再试。'}
          />
        )}
        <ul>
          {products.map((product) => (
            <StockProduct
              key={product.businessId}
              product={product}
              movements={desk.movements}
              specAxisLabels={specAxisLabels}
            />
          ))}
        </ul>
        {!isWhole && <EmptyState description={`只显示前 ${MOST_PRODUCTS} 款，请搜索款号`} />}
        {error && (
          <Notice tone="error">
            <p>{error}</p>
            <Button size="sm" onClick={() => void desk.stock.search()}>
              重试
            </Button>
          </Notice>
        )}
      </PanelBody>
    </Place>
  );
}

/** The products to show. During a search these are the shown ones that fit. */
export function shownStock({
  keyword,
  products,
  loadedKeyword,
  isBusy,
}: StockListState): readonly StockOverviewProduct[] {
  if (keyword.trim() === loadedKeyword || !keyword.trim()) return products;
  const fitting = filterStock(products, keyword);
  // Pinyin fits no name, so the old list stays until the answer comes.
  return fitting.length === 0 && isBusy ? products : fitting;
}

interface StockProductProps extends Pick<StockPaneProps, 'specAxisLabels'> {
  readonly product: StockOverviewProduct;
  readonly movements: SkuMovements;
}

/** A product whose colours and sizes show once it is opened. */
const StockProduct = memo((props: StockProductProps) => {
  const { product, movements } = props;
  const [isOpen, setIsOpen] = useState(false);
  const [only] = product.skus;
  if (product.specMode !== 'multi' && only)
    return <PlainProduct sku={only} product={product} movements={movements} />;
  return (
    <RecordRow isOpen={isOpen} onClick={() => setIsOpen(!isOpen)} details={isOpen && <SkuTable {...props} />}>
      <b>{product.code}</b>
      <TotalStock product={product} />
    </RecordRow>
  );
});

/** A product without colours and sizes. */
function PlainProduct({ sku, product, movements }: SkuRowProps) {
  const { skuBusinessId, stock } = sku;
  const isChosen = useStore(movements.store, (state) => state.skuBusinessId === skuBusinessId);
  return (
    <RecordRow isCurrent={isChosen}>
      <b>{product.code}</b>
      {stock !== null && (
        <MovementsButton name={product.code} onClick={() => void movements.show(skuBusinessId)} />
      )}
      <TotalStock product={product} />
    </RecordRow>
  );
}

function TotalStock({ product }: Pick<StockProductProps, 'product'>) {
  const { totalStock } = product;
  return (
    <Money amount={totalStock} className={isBelowNothing(totalStock) ? styles.oversold : undefined}>
      {`库存 ${stockText(totalStock, product)}`}
    </Money>
  );
}

function SkuTable({ product, movements, specAxisLabels }: StockProductProps) {
  const { color, size } = resolveSpecAxisLabels(specAxisLabels);
  return (
    <Sheet look="edge" label={`${product.code}库存明细`}>
      <thead>
        <tr>
          <th>{`${color} / ${size}`}</th>
          <th>库存</th>
          <th>流水</th>
        </tr>
      </thead>
      <tbody>
        {sortSkusForDisplay(product.skus).map((sku) => (
          <SkuRow key={sku.skuBusinessId} sku={sku} product={product} movements={movements} />
        ))}
      </tbody>
    </Sheet>
  );
}

interface SkuRowProps extends Pick<StockProductProps, 'product' | 'movements'> {
  readonly sku: StockOverviewSku;
}

function SkuRow({ sku, product, movements }: SkuRowProps) {
  const { skuBusinessId, colorName, sizeName, stock } = sku;
  const isChosen = useStore(movements.store, (state) => state.skuBusinessId === skuBusinessId);
  const name = `${colorName}/${sizeName}`;
  return (
    <tr aria-selected={isChosen || undefined}>
      <th scope="row">{name}</th>
      <td data-low={isBelowNothing(stock) || undefined}>{stockText(stock, product)}</td>
      <td>
        {/* The movements would tell the hidden stock. */}
        {stock !== null && (
          <MovementsButton
            name={`${product.code} ${name}`}
            onClick={() => void movements.show(skuBusinessId)}
          />
        )}
      </td>
    </tr>
  );
}

function MovementsButton({ name, onClick }: { readonly name: string; readonly onClick: () => void }) {
  return (
    <Button variant="ghost" size="xs" aria-label={`查看流水 ${name}`} onClick={onClick}>
      查看流水
    </Button>
  );
}

/** More goods have left than there were, so the product has to be counted. */
function isBelowNothing(stock: number | null): boolean {
  return stock !== null && stock < 0;
}

/** Up and down lead through the products and the sizes of those that are open. */
function moveThroughStock(event: KeyboardEvent<HTMLElement>, leave: () => void): void {
  if (isComposing(event)) return;
  const buttons = [...event.currentTarget.querySelectorAll<HTMLButtonElement>('li button:enabled')];
  const next = rowWithKeys(event, buttons);
  if (next) next.focus();
  else if (event.key === 'ArrowUp' && event.target === buttons[0]) leave();
  else return;
  event.preventDefault();
}
