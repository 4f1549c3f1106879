import { memo } from 'react';
import { Button, Figure, FigureInput, Money, Tag } from '../../controls/index.ts';
import {
  type CartLine,
  type CartLines,
  droppedPriceOf,
  isMatrixCartLine,
  isPurchase,
  isUnpriced,
  pricesOf,
  setCartLinePrice,
  shownPriceOf,
  updateCartLineSkuPrice,
} from '../lines/index.ts';
import { formatShownPrice } from '../spec-selection/index.ts';
import { summarizeCartLine } from '../totals/index.ts';
import { LineFacts, LineQuantityField, OverStock } from './line-quantity.tsx';
import { ProductLine, type RowProps } from './product-line.tsx';

/** A line draws itself again only when it changes itself. */
export const BillRow = memo(function BillRow(props: RowProps) {
  const { bill, line, isQuoting, isWanted, wantedColor, specAxisLabels, onSpecs, onRemoved } = props;
  const { productId } = line;
  return (
    <ProductLine
      {...{ bill, line, isWanted, wantedColor, specAxisLabels, onRemoved }}
      factsOf={(isOpen) => (
        <>
          {isUnpriced(line) && <Tag tone="warning">无报价</Tag>}
          <DroppedPrice line={line} />
          {!isOpen && <LineFacts line={line} />}
          {line.quoteStatus === 'failed' && (
            <Button variant="ghost" size="xs" onClick={() => bill.quote(productId)}>
              重试报价
            </Button>
          )}
          {onSpecs && canAddSpecs(line) && (
            <Button variant="ghost" size="xs" aria-haspopup="dialog" onClick={() => onSpecs(productId)}>
              规格设置
            </Button>
          )}
          {/* The sizes below say it too: on a narrow screen the name comes first. */}
          {isOpen && (
            <span>
              <OverStock line={line} />
            </span>
          )}
        </>
      )}
      quantity={<LineQuantityField bill={bill} line={line} />}
      price={<RowPrice bill={bill} line={line} isQuoting={isQuoting} />}
      sum={<Money amount={isUnpriced(line) ? null : summarizeCartLine(line).subtotal} />}
      onChangePrice={(sku, price) => bill.edit((lines) => changePrice(lines, productId, sku, price))}
    />
  );
});

/** A price that was agreed on goes when somebody else is chosen: whoever agreed has to hear of it. */
function DroppedPrice({ line }: Pick<RowProps, 'line'>) {
  const price = droppedPriceOf(line);
  if (price === undefined) return null;
  return (
    <Tag tone="warning" title={price === null ? undefined : `原为 ${formatShownPrice(price)}`}>
      议价失效
    </Tag>
  );
}

function RowPrice({
  bill,
  line,
  isQuoting,
}: Pick<RowProps, 'bill' | 'line'> & { readonly isQuoting: boolean }) {
  const { productId, productCode, skus } = line;
  const [sku] = skus;
  if (isMatrixCartLine(line) || !sku) {
    // An open line has a price for each size, a mixed one is opened to see them.
    const isOnePrice = isPurchase(line.scene) && !line.expanded && pricesOf(line).size === 1;
    if (isOnePrice && !isQuoting) return <StylePrice bill={bill} line={line} />;
    return (
      <Figure kind="price" isBusy={isQuoting}>
        {isQuoting ? '报价中' : matrixPriceText(line)}
      </Figure>
    );
  }
  const isTyped = line.priceEditedBySku?.[sku.skuBusinessId] === true;
  const change = (price: number | null) =>
    bill.edit((lines) => changePrice(lines, productId, sku.skuBusinessId, price));
  return (
    <FigureInput
      kind="price"
      aria-label={`${productCode}单价`}
      aria-busy={isQuoting || undefined}
      aria-invalid={(line.quoteStatus === 'failed' && !isTyped) || undefined}
      placeholder="待定价"
      value={shownPriceOf(line, sku)}
      decimals={line.measureUnit ? 8 : 2}
      // The field stays the same while the price is on its way: somebody may be typing in it.
      format={isQuoting ? () => '报价中' : formatShownPrice}
      onChange={change}
      {...(isPurchase(line.scene) && { framed: isUnpriced(line), onClear: () => change(null) })}
    />
  );
}

/** Goods are bought at one price for all colours and sizes, as a rule. */
function StylePrice({ bill, line }: Pick<RowProps, 'bill' | 'line'>) {
  const { productId, productCode } = line;
  const change = (price: number | null) => bill.edit((lines) => setCartLinePrice(lines, productId, price));
  return (
    <FigureInput
      kind="price"
      framed={isUnpriced(line)}
      aria-label={`${productCode}单价`}
      placeholder="待定价"
      value={[...pricesOf(line)][0]}
      format={formatShownPrice}
      onChange={change}
      onClear={() => change(null)}
    />
  );
}

/** In a purchase an emptied field says that nobody knows the price yet. */
function changePrice(lines: CartLines, productId: string, skuId: string, price: number | null): CartLines {
  return price === null
    ? setCartLinePrice(lines, productId, null, [skuId])
    : updateCartLineSkuPrice(lines, productId, skuId, price);
}

/** What comes in may be new; what is sent back has been here. Only a sale takes colours for a product without any. */
function canAddSpecs({ scene, specMode, measureUnit }: CartLine): boolean {
  return !measureUnit && (scene === 'sales' || specMode === 'multi');
}

function matrixPriceText(line: CartLine): string {
  const [price = null, ...others] = pricesOf(line);
  if (others.length > 0) return '多价';
  return price === null ? '待定价' : formatShownPrice(price);
}
