import type { CatalogView, ScannerPreferences } from '@marwinto/shared/bridge';
import { isMatrixCartLine, type PickerProduct } from '../bill-lines/index.ts';
import type { BillModel } from '../desk/bill-model.ts';
import { Desk } from '../desk/desk.ts';
import { productSourceOf } from '../desk/product-source.ts';
import { Preorders, SaleCopies } from '../preorders/index.ts';
import { Covers, ProductSearch } from '../product-pickers/index.ts';
import { ExchangeDesk } from '../returns/exchange-desk.ts';
import { ExchangeRecords } from '../tabs/exchange-records.ts';
import { SalesHistory } from '../tabs/sales-history.ts';
import { Checkout } from './checkout.ts';

export const DEFAULT_SCANNER: ScannerPreferences = {
  mode: 'keyboard_wedge',
  suffixKey: 'Enter',
  prefix: '',
};

/** Everything that the sales workspace keeps while its tabs come and go. */
export interface SalesModels {
  readonly desk: Desk;
  readonly covers: Covers;
  readonly checkout: Checkout;
  readonly checkoutSearch: ProductSearch;
  readonly preorders: Preorders;
  readonly copies: SaleCopies;
  readonly exchange: ExchangeDesk;
  readonly exchangeSearch: ProductSearch;
  readonly records: ExchangeRecords;
  readonly history: SalesHistory;
}

export function createSalesModels(
  view: CatalogView,
  permissions: readonly string[],
  scanner: () => ScannerPreferences,
): SalesModels {
  const desk = new Desk(view);
  const checkout = new Checkout(desk);
  const exchange = new ExchangeDesk(desk);
  return {
    desk,
    covers: new Covers(),
    checkout,
    checkoutSearch: new ProductSearch(
      productSourceOf(desk, permissions, scanner, async (product, canLead) => {
        const isAdded = await checkout.handleAddPosProduct(product);
        if (isAdded && canLead) leadToSizes(checkout.bill, product);
        return isAdded;
      }),
    ),
    preorders: new Preorders(desk, checkout),
    copies: new SaleCopies(desk, checkout),
    exchange,
    exchangeSearch: new ProductSearch(
      productSourceOf(desk, permissions, scanner, async (product, canLead) => {
        const { target } = exchange.store.get();
        const isAdded = exchange.handleAddExchangeProduct(product, target);
        if (isAdded && canLead) leadToSizes(exchange.billOf(target), product);
        return isAdded;
      }),
    ),
    records: new ExchangeRecords(desk),
    history: new SalesHistory(desk),
  };
}

/** Of a product in colours and sizes the quantities come next; any other is taken, and the next one may come. */
function leadToSizes(bill: BillModel, { businessId }: PickerProduct): void {
  const line = bill.lines.find(({ productId }) => productId === businessId);
  if (line && isMatrixCartLine(line)) bill.want(businessId);
}
