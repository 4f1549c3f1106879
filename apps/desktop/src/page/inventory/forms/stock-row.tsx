import { subtractQuantities } from '@marwinto/shared/money';
import { toBaseQty } from '@marwinto/shared/units';
import { memo } from 'react';
import {
  type CartLine,
  LineFacts,
  LineQuantityField,
  ProductLine,
  packRatioInUse,
  type RowProps,
  summarizeCartLine,
  summarizeCheckLine,
} from '../../bills/index.ts';
import { Delta, Figure, quantityText, Rest } from '../../controls/index.ts';

/** Counted goods beside their book stock, or moved ones beside what is there and what will be left. */
export const StockRow = memo(function StockRow({ isQuoting: _, onSpecs: __, ...props }: RowProps) {
  const { bill, line } = props;
  const { book, diff } = summarizeCheckLine(line);
  return (
    <ProductLine
      {...props}
      factsOf={(isOpen) => !isOpen && <LineFacts line={line} />}
      quantity={<LineQuantityField bill={bill} line={line} />}
      price={<Figure kind="price">{quantityText(book)}</Figure>}
      sum={line.scene === 'check' ? <Delta value={diff} /> : <Rest value={restOf(line, book)} />}
    />
  );
});

function restOf(line: CartLine, stock: number | null): number | null {
  const moved = toBaseQty(summarizeCartLine(line).totalQty, packRatioInUse(line));
  return stock === null ? null : subtractQuantities(stock, moved);
}
