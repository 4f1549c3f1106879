import { HIDDEN_VALUE } from '@marwinto/shared/access';
import { memo } from 'react';
import { type ProductCardProps, summarizeCheckLine } from '../../bills/index.ts';
import { Product, ProductAction, quantityText } from '../../controls/index.ts';

const WORDS = {
  check: { take: '盘点', taken: '已盘' },
  transfer: { take: '调拨', taken: '已选' },
} as const;

/** Goods to count. */
export const CheckCard = memo((props: ProductCardProps) => <StockCard {...props} words={WORDS.check} />);

/** Goods to move. */
export const TransferCard = memo((props: ProductCardProps) => (
  <StockCard {...props} words={WORDS.transfer} />
));

function StockCard(props: ProductCardProps & { readonly words: (typeof WORDS)[keyof typeof WORDS] }) {
  const { product, line, picture, actions, words } = props;
  const { businessId, code, specMode, totalStock } = product;
  const { onAddProduct, onFocusLine } = actions;
  const kind = specMode === 'multi' ? '多规格' : '单规格';
  return (
    <Product
      isShort
      name={code}
      picture={picture}
      price={line ? `${words.taken} ${quantityText(summarizeCheckLine(line).actual)}` : kind}
      stock={`库存 ${totalStock === null ? HIDDEN_VALUE : quantityText(totalStock)}`}
      isLow={totalStock !== null && totalStock <= 0}
      action={
        line ? (
          <ProductAction name={code} variant="primary" onClick={() => onFocusLine?.(businessId)}>
            修改
          </ProductAction>
        ) : (
          <ProductAction name={code} onClick={() => onAddProduct(product)}>
            {words.take}
          </ProductAction>
        )
      }
    />
  );
}
