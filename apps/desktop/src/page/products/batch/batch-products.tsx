import type { ProductBatchItem } from '@marwinto/shared/bridge';
import { type KeyboardEvent, use, useEffect, useRef } from 'react';
import {
  Button,
  Choice,
  ConfirmationContext,
  confirmDelete,
  FigureText,
  isComposing,
  Messages,
  Money,
  PanelBody,
  PanelFilters,
  PanelHeader,
  Pill,
  Place,
  RecordList,
  RecordRow,
  rowsOf,
  rowWithKeys,
  Toolbar,
  useRowsInSight,
} from '../../controls/index.ts';
import { DeskMessages, EmptyList, emptyTitleOf, ListFailure, LoadMore, useStore } from '../../state/index.ts';
import { SALE_STATUSES, stockText } from '../product-texts.ts';
import styles from '../products.module.css';
import type { ProductRights } from '../rights.ts';
import type { BatchFilter, ProductBatch } from './product-batch.ts';

export interface BatchProductsProps {
  readonly batch: ProductBatch;
  readonly rights: ProductRights;
  /** What the archive beside it is narrowed to. */
  readonly filter: BatchFilter;
}

const MOST_NAMED = 10;

/** Ticks products and puts all of them on sale, takes them off it, or deletes them. */
export function BatchProducts({ batch, rights, filter }: BatchProductsProps) {
  const { desk, list, store } = batch;
  const { isBusy } = useStore(desk.store);
  const { query, selection } = useStore(store);
  const { items, query: asked } = useStore(list.store);
  const confirm = use(ConfirmationContext);
  const target = asked.status === 'active' ? 'inactive' : 'active';
  const isIdle = isBusy || selection.size === 0;
  const { categoryId, onlyWithStock } = filter;

  useEffect(() => {
    batch.filter = { categoryId, onlyWithStock };
    void batch.list.apply();
  }, [batch, categoryId, onlyWithStock]);

  return (
    <Place label="批量管理商品" surface="workspace">
      <PanelHeader
        title="选择商品"
        actions={
          <>
            {rights.canSetStatus[target] && (
              <Button size="sm" disabled={isIdle} onClick={() => void batch.apply(target, confirm)}>
                {target === 'inactive' ? '下架所选' : '上架所选'}
              </Button>
            )}
            {rights.canDelete && (
              <Button
                variant="danger"
                size="sm"
                disabled={isIdle}
                confirmation={confirmDelete(
                  `所选的 ${selection.size} 款商品`,
                  describe([...selection.values()]),
                )}
                onClick={() => void batch.apply('delete', confirm)}
              >
                删除所选
              </Button>
            )}
          </>
        }
      >
        <Pill>{`已选 ${selection.size} 款`}</Pill>
      </PanelHeader>
      <PanelFilters>
        <Toolbar ends onSubmit={() => !isBusy && batch.search()}>
          <Choice
            look="filter"
            label="商品状态"
            options={SALE_STATUSES}
            value={asked.status}
            disabled={isBusy}
            onChange={(status) => batch.show(status)}
          />
          <Toolbar>
            <FigureText
              framed
              aria-label="查找商品"
              placeholder="查找商品"
              maxLength={100}
              value={query}
              onChange={(text) => store.set({ query: text })}
            />
            <Button type="submit" size="sm" disabled={isBusy}>
              搜索商品
            </Button>
          </Toolbar>
        </Toolbar>
      </PanelFilters>
      {items.length > 0 ? (
        <ProductTicks batch={batch} />
      ) : (
        <EmptyList list={list} title={emptyTitleOf('商品', asked.keyword)} />
      )}
      <Messages>
        <ListFailure list={list} />
        <DeskMessages desk={desk} />
      </Messages>
    </Place>
  );
}

function ProductTicks({ batch }: Pick<BatchProductsProps, 'batch'>) {
  const { isBusy } = useStore(batch.desk.store);
  const { selection } = useStore(batch.store);
  const { items } = useStore(batch.list.store);
  const body = useRef<HTMLDivElement>(null);
  const drawInSight = useRowsInSight({ body, rows: items, keyOf: ({ id }) => id });
  return (
    <PanelBody ref={body} onKeyDown={moveToTick}>
      <RecordList label="选择商品">
        {drawInSight((product) => (
          <ProductRow
            key={product.id}
            product={product}
            isTicked={selection.has(product.id)}
            disabled={isBusy}
            onTick={(isTicked) => batch.tick(product, isTicked)}
          />
        ))}
      </RecordList>
      <Toolbar className={styles.more}>
        <LoadMore list={batch.list} noun="商品" />
      </Toolbar>
    </PanelBody>
  );
}

function describe(codes: readonly string[]): string {
  const more = codes.length > MOST_NAMED ? '等' : '';
  return `商品：${codes.slice(0, MOST_NAMED).join('、')}${more}。有库存或受保护的商品会保留，已有单据记录不受影响。`;
}

interface ProductRowProps {
  readonly product: ProductBatchItem;
  readonly isTicked: boolean;
  readonly disabled: boolean;
  readonly onTick: (isTicked: boolean) => void;
}

function ProductRow({ product, isTicked, disabled, onTick }: ProductRowProps) {
  const { code, specMode, retailPrice, totalStock } = product;
  return (
    <RecordRow isLabel>
      <input
        type="checkbox"
        checked={isTicked}
        disabled={disabled}
        onChange={(event) => onTick(event.target.checked)}
      />
      <b>{code}</b>
      <Money amount={retailPrice} />
      <small>{`${specMode === 'multi' ? '多规格' : '单规格'} · 库存 ${stockText(totalStock)}`}</small>
    </RecordRow>
  );
}

/** Up and down lead from box to box, Space ticks. */
function moveToTick(event: KeyboardEvent<HTMLElement>): void {
  const { target } = event;
  if (!(target instanceof HTMLInputElement) || isComposing(event)) return;
  const next = rowWithKeys(event, rowsOf(target.closest('ul')));
  if (!next) return;
  event.preventDefault();
  next.querySelector<HTMLElement>('input')?.focus();
}
