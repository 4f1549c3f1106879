import { groupSkusByColor, type SpecAxisLabelsInput } from '@marwinto/shared/sku';
import { resolveProductQuantityDecimals, toBaseQty } from '@marwinto/shared/units';
import { memo, type ReactNode, useState } from 'react';
import { BillLine, Button, Figure, FigureInput, LineQuantity, Money, Tag } from '../../controls/index.ts';
import {
  type CartLine,
  type CartLines,
  isMatrixCartLine,
  isPurchase,
  isUnpriced,
  pricesOf,
  removeLine,
  setCartLinePrice,
  setSingleProductQty,
  shownPriceOf,
  toggleCartLinePackUnit,
  updateCartLineQuantities,
  updateCartLineSkuPrice,
  updateCartLineSkuQty,
} from '../lines/index.ts';
import { formatShownPrice, SpecMatrixPanel } from '../spec-selection/index.ts';
import { summarizeCartLine } from '../totals/index.ts';
import type { BillModel } from './bill-model.ts';
import styles from './bill-row.module.css';
import { useNearby } from './use-nearby.ts';

export interface BillRowProps {
  readonly bill: BillModel;
  readonly line: CartLine;
  /** The customer's price is on its way, for long enough to be told. */
  readonly isQuoting: boolean;
  /** The keys go to the line next. */
  readonly isWanted: boolean;
  readonly specAxisLabels?: SpecAxisLabelsInput;
  /** Lets colours and sizes be added to the line. */
  readonly onSpecs?: ((productId: string) => void) | undefined;
  readonly onRemoved: () => void;
}

/** A line draws itself again only when it changes itself. */
export const BillRow = memo(function BillRow(props: BillRowProps) {
  const { bill, line, isQuoting, isWanted, specAxisLabels, onSpecs, onRemoved } = props;
  const { productId, productCode } = line;
  const { marker, isNearby } = useNearby(isWanted);
  const [color, setColor] = useState('');
  const isMatrix = isMatrixCartLine(line);
  const isOpen = isMatrix && line.expanded;

  function remove(): void {
    bill.edit((lines) => removeLine(lines, productId));
    onRemoved();
  }

  function toggle(): void {
    bill.editLine(productId, (each) => ({ ...each, expanded: !each.expanded }));
    if (!line.expanded) bill.want(productId);
  }

  return (
    <BillLine
      name={productCode}
      onRemove={remove}
      isOpen={isOpen}
      {...(isOpen && { rows: matrixRowsOf(line) })}
      {...(isMatrix && { onToggle: toggle })}
      facts={
        <>
          <i ref={marker} hidden data-scene={bill.scene} data-product={productId} />
          {!isOpen && <LineFacts line={line} />}
          {line.quoteStatus === 'failed' && (
            <Button variant="ghost" size="xs" onClick={() => bill.quote(productId)}>
              重试报价
            </Button>
          )}
          {isUnpriced(line) && <Tag tone="warning">无报价</Tag>}
          {onSpecs && canAddSpecs(line) && (
            <Button variant="ghost" size="xs" aria-haspopup="dialog" onClick={() => onSpecs(productId)}>
              规格设置
            </Button>
          )}
        </>
      }
      quantity={<RowQuantity bill={bill} line={line} />}
      price={<RowPrice bill={bill} line={line} isQuoting={isQuoting} />}
      sum={<Money amount={isUnpriced(line) ? null : summarizeCartLine(line).subtotal} />}
    >
      {isNearby ? (
        <SpecMatrixPanel
          line={line}
          specAxisLabels={specAxisLabels}
          chosenColor={color}
          onChooseColor={setColor}
          onChangeQty={(sku, quantity) =>
            bill.edit((lines) => updateCartLineSkuQty(lines, productId, sku, quantity))
          }
          onChangePrice={(sku, price) => bill.edit((lines) => changePrice(lines, productId, sku, price))}
          onBatchQty={(updates) => bill.edit((lines) => updateCartLineQuantities(lines, productId, updates))}
        />
      ) : (
        <div className={styles.matrixPlace} />
      )}
    </BillLine>
  );
});

/** What the line is made of, as far as it isn't open. */
function LineFacts({ line }: { readonly line: CartLine }): ReactNode {
  const facts: string[] = [];
  if (isMatrixCartLine(line)) {
    const colours = groupSkusByColor(line.skus, line.qtyBySku).filter(({ totalQty }) => totalQty > 0);
    if (colours.length > 0)
      facts.push(colours.map((each) => `${each.colorName} ${each.totalQty}`).join(' · '));
  }
  if (line.sellByPack && line.pack) {
    const { unitName, ratio } = line.pack;
    const pieces = toBaseQty(summarizeCartLine(line).totalQty, ratio);
    facts.push(`1${unitName}=${ratio}${line.baseUnitName} · 共 ${pieces} ${line.baseUnitName}`);
  }
  return facts.map((fact) => <span key={fact}>{fact}</span>);
}

function RowQuantity({ bill, line }: Pick<BillRowProps, 'bill' | 'line'>) {
  const { productId, productCode, baseUnitName, pack, sellByPack } = line;
  const [sku] = line.skus;
  const canSwitch = pack !== null && pack.ratio > 1;
  return (
    <LineQuantity
      unit={sellByPack && pack ? pack.unitName : baseUnitName}
      {...(canSwitch && {
        unitTitle: `改按${sellByPack ? baseUnitName : pack.unitName}`,
        onUnitChange: () => bill.editLine(productId, toggleCartLinePackUnit),
      })}
    >
      {isMatrixCartLine(line) || !sku ? (
        <Figure>{summarizeCartLine(line).totalQty}</Figure>
      ) : (
        <FigureInput
          aria-label={`${productCode}数量`}
          value={line.qtyBySku[sku.skuBusinessId] ?? 0}
          decimals={resolveProductQuantityDecimals(line.measureUnit)}
          onChange={(quantity) =>
            bill.edit((lines) => setSingleProductQty(lines, productId, quantity, { keepZero: true }))
          }
        />
      )}
    </LineQuantity>
  );
}

function RowPrice({
  bill,
  line,
  isQuoting,
}: Pick<BillRowProps, 'bill' | 'line'> & { readonly isQuoting: boolean }) {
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
function StylePrice({ bill, line }: Pick<BillRowProps, 'bill' | 'line'>) {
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

/** One row for the headings, then the longer one of colours and sizes. */
function matrixRowsOf({ skus }: CartLine): number {
  const colours = Map.groupBy(skus, ({ colorName }) => colorName);
  const [firstColour] = colours.values();
  return 1 + Math.max(colours.size, firstColour?.length ?? 0);
}
