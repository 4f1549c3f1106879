import type { BillModel } from '../bill/index.ts';
import { setSingleProductQty } from '../lines/index.ts';
import type { ProductCardActions } from './product-card.tsx';

/** The actions of a product's card on its line. `leave` moves the keyboard on when the line is gone. */
export function lineActionsOf(bill: BillModel, leave: () => void): Omit<ProductCardActions, 'onAddProduct'> {
  return {
    onFocusLine: (productId) => bill.openLine(productId),
    onSetSingleQty: (productId, quantity) => {
      if (quantity <= 0) leave();
      bill.edit((lines) => setSingleProductQty(lines, productId, quantity));
    },
  };
}
