import { HIDDEN_VALUE } from '@marwinto/shared/access';
import { type KeyboardEvent, use, useEffect, useRef, useState } from 'react';
import { account } from '../../account.ts';
import {
  Button,
  ConfirmationContext,
  Dialog,
  focusWhole,
  formatDesktopFriendlyError,
  Messages,
  Money,
  Notice,
  PanelBody,
  PanelHeader,
  Place,
  quantityText,
  RecordList,
  RecordRow,
  rowWithKeys,
  SearchField,
} from '../../controls/index.ts';
import { isComposing } from '../../keys/index.ts';
import { LoadMore, PagedList, useOnce, useStore } from '../../state/index.ts';
import { fromAdminProduct, type PickerProduct, type PriceMode } from '../lines/index.ts';

export interface ProductMultiPickerProps {
  readonly priceMode: PriceMode;
  /** Goods that are counted or moved have none. */
  readonly isPriced?: boolean;
  readonly showsPrice?: boolean;
  readonly onAddProduct: (product: PickerProduct) => void | Promise<void>;
  readonly onClose: () => void;
}

/** The archive's active products. */
function createProductList(priceMode: PriceMode) {
  return new PagedList<PickerProduct, { readonly keyword: string }>({
    query: { keyword: '' },
    keyOf: ({ businessId }) => businessId,
    failure: '商品加载失败，请重试',
    read: async ({ keyword }, { cursor }) => {
      const { items, nextCursor } = await account.archiveProductPage({
        status: 'active',
        keyword: keyword.trim(),
        ...(cursor && { cursor }),
      });
      return {
        items: items.map((product) => fromAdminProduct(product, priceMode)),
        nextCursor: nextCursor ?? null,
      };
    },
  });
}

/** Takes several products at once; their quantities are entered on the bill. */
export function ProductMultiPicker(props: ProductMultiPickerProps) {
  const { priceMode, isPriced = true, showsPrice = true, onAddProduct, onClose } = props;
  const confirm = use(ConfirmationContext);
  const [selection, setSelection] = useState<ReadonlyMap<string, PickerProduct>>(new Map());
  const [isAdding, setIsAdding] = useState(false);
  const isHandingOver = useRef(false);
  const [addError, setAddError] = useState('');
  const list = useOnce(() => createProductList(priceMode));
  const { query, items: products, isRead, isBusy, error: readError } = useStore(list.store);
  const error = addError || readError;

  useEffect(() => {
    void list.apply();
    return () => list.close();
  }, [list]);

  function select(product: PickerProduct, isSelected: boolean): void {
    const next = new Map(selection);
    if (isSelected) next.set(product.businessId, product);
    else next.delete(product.businessId);
    setSelection(next);
  }

  async function add(): Promise<void> {
    if (isHandingOver.current || selection.size === 0) return;
    isHandingOver.current = true;
    setIsAdding(true);
    setAddError('');
    const rest = new Map(selection);
    try {
      for (const product of selection.values()) {
        await onAddProduct(product);
        rest.delete(product.businessId);
      }
      onClose();
    } catch (cause) {
      // A second try adds only the products that are not on the bill yet.
      setSelection(rest);
      setAddError(formatDesktopFriendlyError(cause, '加入商品失败，请重试'));
    } finally {
      isHandingOver.current = false;
      setIsAdding(false);
    }
  }

  async function leave(): Promise<void> {
    const question = {
      title: `选好的 ${selection.size} 款还没加入本单`,
      description: '现在返回，下次要重新勾选。',
      confirmLabel: '不加入',
    };
    if (selection.size === 0 || (await confirm?.(question))) onClose();
  }

  /** Up and down lead through the products. Above them is the search, for the next one: what is typed goes there, too. */
  function moveFocus(event: KeyboardEvent<HTMLElement>): void {
    const { key, target, currentTarget: place, ctrlKey, metaKey, altKey } = event;
    const [search] = place.querySelectorAll('input');
    if (isComposing(event) || ctrlKey || metaKey || altKey) return;
    if (target !== search && /^\S$/.test(key)) focusWhole(search);
    if (key !== 'ArrowDown' && key !== 'ArrowUp') return;
    event.preventDefault();
    list.whenShown(() => focusWhole(rowWithKeys(event, [...place.querySelectorAll('input')])));
  }

  function loadAgain(): void {
    setAddError('');
    void list.apply();
  }

  const isEmpty = isRead && !isBusy && !error && products.length === 0;
  return (
    <Dialog
      title="选多款"
      size="l"
      isBusy={isAdding}
      leave="返回本单"
      onClose={leave}
      actions={
        <>
          <span>{`可多选，数量${isPriced ? '与价格' : ''}在本单中填写`}</span>
          <Button variant="primary" disabled={isAdding || selection.size === 0} onClick={add}>
            {isAdding ? '正在加入…' : '加入本单'}
          </Button>
        </>
      }
    >
      <Place label="商品库" onKeyDown={moveFocus}>
        <PanelHeader>
          <SearchField
            data-autofocus
            label="搜索商品"
            placeholder="款号 / 拼音 / 条码"
            disabled={isAdding}
            value={query.keyword}
            onChange={(keyword) => list.type({ keyword })}
          />
        </PanelHeader>
        <PanelBody>
          {isEmpty && (
            <Notice>{query.keyword.trim() ? '没有找到商品，请换个款号或名称。' : '暂无商品'}</Notice>
          )}
          <RecordList label="商品库">
            {products.map((product) => (
              <RecordRow key={product.businessId} isLabel>
                <input
                  type="checkbox"
                  checked={selection.has(product.businessId)}
                  disabled={isAdding}
                  onChange={(event) => select(product, event.target.checked)}
                />
                <b>{product.code}</b>
                {isPriced && <Price product={product} priceMode={showsPrice ? priceMode : undefined} />}
                <small>
                  {`${product.specMode === 'multi' ? '多规格' : '单规格'} · 库存 ${quantityText(product.totalStock ?? HIDDEN_VALUE)}`}
                </small>
              </RecordRow>
            ))}
          </RecordList>
          {isBusy && products.length === 0 && <Notice>正在读取商品…</Notice>}
          <LoadMore list={list} noun="商品" />
        </PanelBody>
        {error && (
          <Messages>
            <Notice tone="error">
              <p>{error}</p>
              <Button size="sm" disabled={isBusy || isAdding} onClick={loadAgain}>
                重试加载
              </Button>
            </Notice>
          </Messages>
        )}
      </Place>
      <Place label="本次选择" surface="workspace">
        <PanelHeader title={`已选 ${selection.size} 款`} level={3} />
        <PanelBody>
          <RecordList label="本次选择">
            {[...selection.values()].map((product) => (
              <RecordRow key={product.businessId}>
                <b>{product.code}</b>
                <Button
                  variant="ghost"
                  size="xs"
                  aria-label={`移除${product.code}`}
                  disabled={isAdding}
                  onClick={() => select(product, false)}
                >
                  移除
                </Button>
              </RecordRow>
            ))}
          </RecordList>
        </PanelBody>
      </Place>
    </Dialog>
  );
}

interface PriceProps {
  readonly product: PickerProduct;
  /** Absent for whoever may not see it. */
  readonly priceMode: PriceMode | undefined;
}

function Price({ product, priceMode }: PriceProps) {
  if (!priceMode) return <Money amount={null}>{HIDDEN_VALUE}</Money>;
  const price = priceMode === 'cost' ? product.costPrice : product.retailPrice;
  return <Money amount={price}>{price === null ? '待定价' : undefined}</Money>;
}
