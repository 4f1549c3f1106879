/*
 * Draws one recognised row as a set of fields and keeps no copy of it: a typed quantity or price
 * goes to photos.type and a chosen size to photos.chooseSku, both under the row's place, and the
 * next drawing shows what the row has become. A cleared figure is passed on as null, which differs
 * from zero. The amount is worked out from the row and can't be typed. The choice of sizes is
 * built from the goods that photos offers, with the likely ones in front. Enter in a field is
 * handed to goOnWithEnter, which asks photos for the next row.
 */
import { amountText } from '@marwinto/shared/money';
import { sortSkusForDisplay } from '@marwinto/shared/sku';
import { type KeyboardEvent, useMemo } from 'react';
import { formatShownPrice } from '../bills/index.ts';
import { Gauge, GaugeReading, leadToCorner, NumberInput } from '../controls/index.ts';
import { isComposing } from '../keys/index.ts';
import { useStore } from '../state/index.ts';
import {
  amountOf,
  indexGoods,
  isGoods,
  nameOf,
  type OcrImportRow,
  writtenQuantityOf,
  writtenSpecOf,
} from './import-row.ts';
import type { PhotoImport } from './photo-import.ts';

export interface RowFieldsProps {
  readonly photos: PhotoImport;
  readonly row: OcrImportRow;
}

const QUANTITY_DECIMALS = 4;
const PRICE_DECIMALS = 8;

/** The row in hand: what stands on the paper, and what it becomes on the bill. */
export function RowFields({ photos, row }: RowFieldsProps) {
  const { place, source, productId = '', sku, proposals = [], quantity, price } = row;
  const { keyword } = useStore(photos.search.store);
  const { offered } = photos;
  // The index keeps its identity until the offered goods change. The options below are remembered
  // by that identity, so an index built at each drawing would have them built again too.
  const goods = useMemo(() => indexGoods(offered), [offered]);
  // Undefined as long as the row has no size that is among the offered goods; both figures are
  // then shown without a unit.
  const unit = goods.get(sku)?.product.baseUnitName;
  const amount = amountOf(row);

  const goOn = (event: KeyboardEvent<HTMLElement>): void => goOnWithEnter(event, photos);

  return (
    <>
      <GaugeReading label={`单上第 ${place} 行`} span="wide" kind="text">
        {[nameOf(source), writtenSpecOf(source), writtenQuantityOf(source)].filter(Boolean).join(' ')}
      </GaugeReading>
      <Gauge label="匹配规格" span="wide">
        <select
          data-kind="text"
          value={sku}
          disabled={!isGoods(row)}
          onChange={({ target }) => void photos.chooseSku(place, target.value)}
          onKeyDown={goOn}
        >
          <option value="">选择对应规格</option>
          {useOptions(goods, proposals, [productId, ...source.candidateIds])}
        </select>
      </Gauge>
      <Gauge label="基础数量" note={unit}>
        <NumberInput
          // As long as goods are searched for, figures may be their number.
          data-figures={(sku && !keyword) || undefined}
          value={quantity}
          decimals={QUANTITY_DECIMALS}
          disabled={!isGoods(row)}
          onChange={(typed) => photos.type(place, { quantity: typed })}
          onClear={() => photos.type(place, { quantity: null })}
          onKeyDown={goOn}
        />
      </Gauge>
      <Gauge label="基础单价" note={unit && `元/${unit}`}>
        <NumberInput
          value={price}
          decimals={PRICE_DECIMALS}
          disabled={!isGoods(row)}
          format={formatShownPrice}
          placeholder={photos.scene === 'sales' ? '客户价' : undefined}
          onChange={(typed) => photos.type(place, { price: typed })}
          onClear={() => photos.type(place, { price: null })}
          onKeyDown={goOn}
        />
      </Gauge>
      <GaugeReading label="金额" span="wide">
        {amount === null ? '—' : amountText(amount)}
      </GaugeReading>
    </>
  );
}

/** Enter leads to the next row that needs a look, and from the last one to the corner. */
export function goOnWithEnter(event: KeyboardEvent<HTMLElement>, photos: PhotoImport): void {
  // Enter with Ctrl or Meta is left to other handlers, and Enter during composition belongs to the
  // input method, which uses it to accept a word.
  if (event.key !== 'Enter' || event.ctrlKey || event.metaKey || isComposing(event)) return;
  event.preventDefault();
  // A key that is held down is swallowed but leads nowhere, so one long press can't run through
  // several rows. The corner is reached just when goOn reports that it found no row.
  if (!event.repeat && !photos.goOn()) leadToCorner(event);
}

/**
 * Thousands of them, which a keystroke in another field must not draw again. First come the sizes that may be meant, then
 * the products.
 */
function useOptions(
  goods: ReturnType<typeof indexGoods>,
  likelySkus: readonly string[],
  likelyProducts: readonly string[],
) {
  // The caller builds the list of products anew at each drawing, so the arrays would never compare
  // as equal. Joined into text they are compared by content: two ids 'A' and 'B' give 'A B' each
  // time, and the remembered options stay.
  const [skuIds, productIds] = [likelySkus.join(' '), likelyProducts.join(' ')];
  return useMemo(() => {
    const products = [...goods.values()].map(({ product }) => product);
    // Keeps the order of the ids, so the product of the row itself comes before the candidates. An
    // id that isn't among the goods adds nothing.
    const likely = productIds
      .split(' ')
      .flatMap((id) => products.find((each) => each.businessId === id) ?? []);
    // A product can come up once for each of its sizes, and the likely ones are listed twice. The
    // set keeps the first place of each: likely B before A, B, C gives B, A, C.
    const options = [...new Set([...likely, ...products])].flatMap((product) =>
      sortSkusForDisplay(product.skus).map((sku) => ({ product, sku })),
    );
    const meant = new Set(skuIds.split(' '));
    const isMeant = ({ sku }: (typeof options)[number]): number => Number(meant.has(sku.skuBusinessId));
    // The sort is stable: meant sizes count 1 and move ahead of those that count 0, while within
    // both groups the order of products and sizes stays as it was.
    return options
      .toSorted((a, b) => isMeant(b) - isMeant(a))
      .map(({ product, sku }) => (
        <option key={sku.skuBusinessId} value={sku.skuBusinessId}>
          {`${product.code} ${sku.colorName} ${sku.sizeName}（${product.baseUnitName}）`}
        </option>
      ));
  }, [goods, skuIds, productIds]);
}
