import type { AdminProductRecord } from '@marwinto/shared/bridge';
import { type KeyboardEvent, memo, type RefObject, useLayoutEffect, useRef } from 'react';
import { moveToRow, PanelBody, Product, Products, Tag, useRowsInSight } from '../../controls/index.ts';
import { LoadMore, useStore } from '../../state/index.ts';
import { packText, priceText, specText, stockText } from '../product-texts.ts';
import styles from '../products.module.css';
import type { ProductArchive } from './product-archive.ts';

export interface ProductCardsProps {
  readonly archive: ProductArchive;
  readonly defaultBaseUnit: string | undefined;
  readonly onPick: (product: AdminProductRecord) => void;
  /** Up from the first product. */
  readonly onLeave: () => void;
}

/** The products of the archive; up and down lead through them. */
export function ProductCards({ archive, defaultBaseUnit, onPick, onLeave }: ProductCardsProps) {
  const { list, covers, form } = archive;
  const { items, hasMore, selection, chosen } = useStore(list.store);
  const isViewed = useStore(form.store, ({ isOpen }) => !isOpen);
  const body = useRef<HTMLDivElement>(null);
  const current = isViewed ? chosen?.businessId : undefined;
  const drawInSight = useRowsInSight({
    body,
    rows: items,
    tabStop: current,
    keyOf: ({ businessId }) => businessId,
  });

  // Another search begins at its first product; a list that is read again stays where it is.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another search.
  useLayoutEffect(() => {
    body.current?.scrollTo(0, 0);
  }, [selection]);

  useLayoutEffect(() => {
    void covers.load(items.map(({ images: [cover] }) => (cover ? { cover } : {})));
  }, [covers, items]);
  useOneTabStop(body);

  function move(event: KeyboardEvent<HTMLElement>): void {
    const row = (event.target as Element).closest('li');
    if (event.key === 'ArrowUp' && !row?.previousElementSibling) {
      event.preventDefault();
      onLeave();
    } else if (event.key === 'ArrowDown' && hasMore && row?.matches(':nth-last-child(2)')) {
      // The last product brings the next ones, so that the keys lead on.
      event.preventDefault();
      void list.loadMore();
    } else {
      moveToRow(event);
    }
  }

  return (
    <PanelBody ref={body} onKeyDown={move}>
      <Products label="商品" isWindowed>
        {drawInSight((product) => (
          <Card
            key={product.businessId}
            {...{ archive, product, defaultBaseUnit, onPick }}
            isCurrent={product.businessId === current}
          />
        ))}
        {hasMore && (
          <li className={styles.more}>
            <LoadMore list={list} noun="商品" />
          </li>
        )}
      </Products>
    </PanelBody>
  );
}

/** Tab stops at the product in hand, or else at the first one, and goes on. */
function useOneTabStop(list: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const cards = [...(list.current?.querySelectorAll<HTMLElement>('li > button') ?? [])];
    const stop = cards.find((card) => card.ariaCurrent === 'true') ?? cards[0];
    for (const card of cards) card.tabIndex = card === stop ? 0 : -1;
  });
}

interface CardProps extends Pick<ProductCardsProps, 'archive' | 'defaultBaseUnit' | 'onPick'> {
  readonly product: AdminProductRecord;
  readonly isCurrent: boolean;
}

const Card = memo(({ archive, product, defaultBaseUnit, onPick, isCurrent }: CardProps) => {
  const { code, totalStock, images } = product;
  const assetId = images[0]?.assetId ?? '';
  const picture = useStore(archive.covers.store, ({ urls }) => urls[assetId]);
  const pack = packText(product, defaultBaseUnit);
  return (
    <Product
      name={code}
      picture={picture}
      price={`零售 ${priceText(product.retailPrice)} · 进价 ${priceText(product.costPrice)}`}
      stock={`总库存 ${stockText(totalStock)}`}
      isLow={totalStock !== null && totalStock <= 0}
      isCurrent={isCurrent}
      tags={
        <>
          <Tag>{specText(product)}</Tag>
          {pack && <Tag>{pack}</Tag>}
        </>
      }
      onClick={() => onPick(product)}
    />
  );
});
