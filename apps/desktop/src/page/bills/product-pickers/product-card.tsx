import { memo, type ReactNode } from 'react';
import { Product, ProductAction, quantityText, Stepper, Tag } from '../../controls/index.ts';
import { type CartLine, isMatrixCartLine, type PickerProduct, type PriceMode } from '../lines/index.ts';
import { formatShownPrice } from '../spec-selection/index.ts';
import { summarizeCartLine } from '../totals/index.ts';

/** The actions of a product card. All cards share one object, so that only changed cards are drawn. */
export interface ProductCardActions {
  readonly onAddProduct: (product: PickerProduct) => void;
  readonly onSetSingleQty?: (productId: string, quantity: number) => void;
  /** Leads to the product's line; without it the product is handed over again. */
  readonly onFocusLine?: (productId: string) => void;
}

export interface ProductCardProps {
  readonly product: PickerProduct;
  /** The product's line of the bill. */
  readonly line: CartLine | undefined;
  readonly picture: string | undefined;
  readonly priceMode: PriceMode;
  readonly showsPrice: boolean;
  /** Stands in place of what the product is. */
  readonly tags?: ReactNode;
  readonly actions: ProductCardActions;
}

export const ProductCard = memo(function ProductCard(props: ProductCardProps) {
  const { product, picture, priceMode, showsPrice, tags } = props;
  const { code, totalStock } = product;
  return (
    <Product
      name={code}
      picture={picture}
      price={showsPrice && priceText(product, priceMode)}
      stock={`库存 ${quantityText(totalStock)}`}
      isLow={totalStock !== null && totalStock <= 0}
      tags={tags ?? tagsOf(product).map((tag) => <Tag key={tag}>{tag}</Tag>)}
      action={<CardAction {...props} />}
    />
  );
});

function CardAction({ product, line, actions }: ProductCardProps) {
  const { businessId, code, skus, specMode } = product;
  const [sku] = skus;
  const { onAddProduct, onSetSingleQty, onFocusLine } = actions;
  if (line && isMatrixCartLine(line)) {
    const { totalQty } = summarizeCartLine(line);
    return (
      <ProductAction
        name={code}
        variant="primary"
        onClick={() => (onFocusLine ? onFocusLine(businessId) : onAddProduct(product))}
      >
        {totalQty ? `已选 ${quantityText(totalQty)} · 修改规格` : '展开选码'}
      </ProductAction>
    );
  }
  if (line && sku && specMode === 'single' && onSetSingleQty) {
    const allowNegative = line.scene === 'check';
    const quantity = line.qtyBySku[line.skus[0]?.skuBusinessId ?? sku.skuBusinessId] ?? 0;
    return (
      <Stepper
        name={code}
        value={quantity}
        allowNegative={allowNegative}
        readOnly
        onChange={(next) => onSetSingleQty(businessId, next)}
      />
    );
  }
  return (
    <ProductAction name={code} onClick={() => onAddProduct(product)}>
      {specMode === 'multi' ? '选颜色尺码' : '加入清单'}
    </ProductAction>
  );
}

function priceText({ retailPrice, costPrice, baseUnitName }: PickerProduct, priceMode: PriceMode): string {
  const price = priceMode === 'cost' ? costPrice : retailPrice;
  const label = priceMode === 'cost' ? '参考进价' : '零售';
  return `${label} ${price === null ? '待定价' : `¥${formatShownPrice(price)}/${baseUnitName}`}`;
}

function tagsOf({ specMode, skus, packUnitName, packRatio, baseUnitName }: PickerProduct): readonly string[] {
  const colours = new Set(skus.map(({ colorName }) => colorName)).size;
  const spec = specMode === 'single' ? '单规格' : `多规格${colours > 0 ? ` ${colours}色` : ''}`;
  return packUnitName && packRatio ? [spec, `1${packUnitName}=${packRatio}${baseUnitName}`] : [spec];
}
