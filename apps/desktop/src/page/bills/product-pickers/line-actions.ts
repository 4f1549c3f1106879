import type { BillModel } from '../bill/index.ts';
import { setSingleProductQty } from '../lines/index.ts';
import type { ProductCardActions } from './product-card.tsx';

/** What a card does with its product's line. `leave` leads on when the line is gone. */
export function lineActionsOf(bill: BillModel, leave: () => void): Omit<ProductCardActions, 'onAddProduct'> {
  return {
    onFocusLine: (productId) => bill.openLine(productId),
    onSetSingleQty: (productId, quantity) => {
      if (quantity <= 0) leave();
      bill.edit((lines) => setSingleProductQty(lines, productId, quantity));
    },
  };
}
