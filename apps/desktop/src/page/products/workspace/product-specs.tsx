import type { AdminProductRecord, AdminProductSku } from '@marwinto/shared/bridge';
import { addQuantities } from '@marwinto/shared/money';
import {
  compareSizeNames,
  resolveSpecAxisLabels,
  type SpecAxisLabelsInput,
  sortSkusForDisplay,
} from '@marwinto/shared/sku';
import { FormPart, Sheet } from '../../controls/index.ts';
import { shownPrice, stockText } from '../product-texts.ts';
import styles from '../products.module.css';

export interface ProductSpecsProps {
  readonly product: AdminProductRecord;
  readonly specAxisLabels: SpecAxisLabelsInput;
}

const PRICES = [
  ['retailPrice', '零售价'],
  ['costPrice', '进价'],
] as const;

/** How much there is of each colour in each size. Prices are told where they aren't those of the product. */
export function ProductSpecs({ product, specAxisLabels }: ProductSpecsProps) {
  const { color, size } = resolveSpecAxisLabels(specAxisLabels);
  const sizes = [...new Set(product.skus.map(({ sizeName }) => sizeName))].sort(compareSizeNames);
  const colours = [...Map.groupBy(sortSkusForDisplay(product.skus), ({ colorName }) => colorName)].map(
    ([name, skus]) => ({ name, skus, prices: pricesOf(skus, product) }),
  );
  const [common = '', ...others] = new Set(colours.map(({ prices }) => prices));
  const isMixed = others.length > 0;
  return (
    <FormPart title={`${color}和${size}`} notes={!isMixed && common && <p>{common}</p>}>
      <div className={styles.specs}>
        <Sheet label={`${color}和${size}`}>
          <thead>
            <tr>
              {[color, ...sizes, '合计'].map((heading) => (
                <th key={heading}>{heading}</th>
              ))}
            </tr>
          </thead>
          {colours.map(({ name, skus, prices }) => (
            <tbody key={name}>
              <tr>
                <th scope="row">{name}</th>
                {sizes.map((each) => (
                  <Stock key={each} of={skus.filter(({ sizeName }) => sizeName === each)} />
                ))}
                <Stock of={skus} />
              </tr>
              {isMixed && prices && (
                <tr>
                  <td colSpan={sizes.length + 2}>{prices}</td>
                </tr>
              )}
            </tbody>
          ))}
        </Sheet>
      </div>
    </FormPart>
  );
}

/** Empty where there is no such colour and size. */
function Stock({ of: skus }: { readonly of: readonly AdminProductSku[] }) {
  if (skus.length === 0) return <td />;
  const known = skus.flatMap(({ stock }) => stock ?? []);
  const stock = known.length < skus.length ? null : addQuantities(...known);
  return <td data-low={(stock !== null && stock <= 0) || undefined}>{stockText(stock)}</td>;
}

/** Nothing where all of them cost what the product does. */
function pricesOf(skus: readonly AdminProductSku[], product: AdminProductRecord): string {
  const texts = PRICES.map(([field, label]) => {
    const sizes = Map.groupBy(skus, (sku) => sku[field] ?? product[field]);
    const [price = null, another] = sizes.keys();
    if (another === undefined) return price !== product[field] && `${label} ${shownPrice(price)}`;
    const parts = Array.from(
      sizes,
      ([each, of]) => `${of.map(({ sizeName }) => sizeName).join('、')} ${shownPrice(each)}`,
    );
    return `${label} ${parts.join('，')}`;
  });
  return texts.filter(Boolean).join(' · ');
}
