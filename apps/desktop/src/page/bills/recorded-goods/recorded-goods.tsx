import { HIDDEN_VALUE } from '@marwinto/shared/access';
import { BillLine, Figure, LineQuantity, quantityText, Sum } from '../../controls/index.ts';
import { formatShownPrice } from '../spec-selection/index.ts';
import { type RecordedLine, type RecordedProduct, recordedProductsOf } from './recorded-products.ts';

/** The goods of a bill that was booked, by style, within a `<Bill>`. */
export function RecordedGoods({ lines }: { readonly lines: readonly RecordedLine[] }) {
  return recordedProductsOf(lines).map((product) => (
    <BillLine
      key={product.code}
      isRecorded
      name={product.code}
      facts={product.facts.length > 0 && <span>{product.facts.map(unbroken).join('\u00a0· ')}</span>}
      quantity={
        <LineQuantity unit={product.unit}>
          <Figure>{quantityText(product.quantity)}</Figure>
        </LineQuantity>
      }
      price={<Figure kind="price">{priceText(product)}</Figure>}
      sum={<Sum amount={product.amount} />}
    />
  ));
}

/** A colour and its figure stay together. */
const unbroken = (fact: string): string => fact.replaceAll(' ', '\u00a0');

function priceText({ price }: RecordedProduct): string {
  if (price === undefined) return '多价';
  return price === null ? HIDDEN_VALUE : formatShownPrice(price);
}
