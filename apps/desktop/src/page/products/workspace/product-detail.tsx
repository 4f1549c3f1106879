import type { AdminProductRecord } from '@marwinto/shared/bridge';
import { resolveSpecAxisLabels, type SpecAxisLabelsInput, sortSkusForDisplay } from '@marwinto/shared/sku';
import { formatShownPrice } from '../../bills/index.ts';
import {
  Beside,
  Button,
  Figures,
  FormPart,
  Messages,
  PanelBody,
  PanelHeader,
  Pill,
  Place,
  Sheet,
} from '../../controls/index.ts';
import { MediaImages } from '../../images/index.ts';
import { useStore } from '../../state/index.ts';
import { packText, stockText, unitText } from '../product-texts.ts';
import type { ProductRights } from '../rights.ts';
import { DeleteProduct, ProductMessages } from './delete-product.tsx';
import type { ProductArchive } from './product-archive.ts';

export interface ProductDetailProps {
  readonly archive: ProductArchive;
  readonly rights: ProductRights;
  readonly product: AdminProductRecord;
  readonly specAxisLabels: SpecAxisLabelsInput;
  readonly defaultBaseUnit: string | undefined;
}

/** A product as it is. */
export function ProductDetail(props: ProductDetailProps) {
  const { archive, rights, product } = props;
  const { desk } = archive;
  const { isBusy } = useStore(desk.store);
  const { code, images, specMode, status } = product;
  return (
    <Place label={code} surface="workspace">
      <PanelHeader
        title={code}
        actions={
          <>
            <DeleteProduct {...{ archive, rights, product }} />
            {rights.canEdit[status] && (
              <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => archive.edit(product)}>
                编辑
              </Button>
            )}
          </>
        }
      >
        <ProductStanding product={product} />
      </PanelHeader>
      <PanelBody>
        <FormPart title="商品">
          <Beside>
            <Facts {...props} />
            <MediaImages scope="product" images={images} busy={isBusy} onError={desk.setError} />
          </Beside>
        </FormPart>
        {specMode === 'multi' && <Specs {...props} />}
      </PanelBody>
      <Messages>
        <ProductMessages {...{ archive, rights, product }} status="passes" />
      </Messages>
    </Place>
  );
}

/** What kind of product it is, and how much of it there is. */
export function ProductStanding({ product }: { readonly product: AdminProductRecord }) {
  const { specMode, totalStock } = product;
  return <Pill>{`${specMode === 'multi' ? '多规格' : '单规格'} · 总库存 ${stockText(totalStock)}`}</Pill>;
}

const priceOf = (price: number | null): string => (price === null ? '—' : formatShownPrice(price));

function Facts({ archive, rights, product, defaultBaseUnit }: ProductDetailProps) {
  const categories = useStore(archive.lists.store, (state) => state.categories);
  const { barcode, categoryId, suppliers, retailPrice, costPrice } = product;
  const category = categories.find(({ id }) => id === categoryId);
  const facts = [
    ['条码', barcode],
    ['分类', category?.name],
    ['供应商', rights.seesSuppliers && suppliers[0]?.supplierName],
    ['零售价', retailPrice !== null && `¥${priceOf(retailPrice)}`],
    ['进价', costPrice !== null && `¥${priceOf(costPrice)}`],
    ['单位', unitText(product, defaultBaseUnit)],
    ['包装', packText(product, defaultBaseUnit)],
  ] as const;
  return <Figures items={facts.flatMap(([label, value]) => (value ? [{ label, value }] : []))} />;
}

function Specs({ product, specAxisLabels }: ProductDetailProps) {
  const { color, size } = resolveSpecAxisLabels(specAxisLabels);
  return (
    <FormPart title={`${color}和${size}`}>
      <Sheet label={`${color}和${size}`}>
        <thead>
          <tr>
            <th>{`${color} / ${size}`}</th>
            <th>零售价</th>
            <th>进价</th>
            <th>库存</th>
          </tr>
        </thead>
        <tbody>
          {sortSkusForDisplay(product.skus).map(
            ({ businessId, colorName, sizeName, retailPrice, costPrice, stock }) => (
              <tr key={businessId}>
                <th scope="row">{`${colorName} / ${sizeName}`}</th>
                <td>{priceOf(retailPrice)}</td>
                <td>{priceOf(costPrice)}</td>
                <td>{stockText(stock)}</td>
              </tr>
            ),
          )}
        </tbody>
      </Sheet>
    </FormPart>
  );
}
