import { DEFAULT_BASE_UNIT, PACK_UNIT_PRESETS } from '@marwinto/shared/units';
import { Check, Field, Fields, FormPart } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import { PRICE_DECIMALS } from '../product-texts.ts';
import type { ProductFieldsProps } from './basic-fields.tsx';
import { NumberField } from './number-field.tsx';
import { effectiveSpecMode } from './product-draft.ts';
import { packOf, priceUnitOf } from './save-input.ts';

const LONGEST_UNIT = 6;
const [USUAL_PACK] = PACK_UNIT_PRESETS;

/** What a product costs, and what it is counted in. */
export function PriceFields({ form, rights, defaultBaseUnit = DEFAULT_BASE_UNIT }: ProductFieldsProps) {
  const { draft, product } = useStore(form.store);
  const isMeasured = draft.measureUnit !== '';
  const unit = draft.baseUnitName.trim() || defaultBaseUnit;
  const pack = draft.packUnitName.trim();
  const hasPack = packOf(draft) !== undefined;
  const priceUnit = priceUnitOf(draft, defaultBaseUnit);
  const hasOpeningStock = !product && effectiveSpecMode(draft) === 'single';
  return (
    <FormPart title={isMeasured ? '价格' : '价格与包装'}>
      <Fields>
        <Field label="零售价" size="s" hint={priceUnit}>
          <NumberField
            decimals={PRICE_DECIMALS}
            text={draft.retailPrice}
            onText={(retailPrice) => form.change({ retailPrice })}
          />
        </Field>
        {(rights.seesCosts || !product) && (
          <Field label="进价" size="s" hint={priceUnit}>
            <NumberField
              decimals={PRICE_DECIMALS}
              text={draft.costPrice}
              onText={(costPrice) => form.change({ costPrice })}
            />
          </Field>
        )}
        {!isMeasured && (
          <>
            <Field label="单位" size="s">
              <input
                autoComplete="off"
                placeholder={defaultBaseUnit}
                maxLength={LONGEST_UNIT}
                value={draft.baseUnitName}
                onChange={(event) => form.change({ baseUnitName: event.target.value })}
              />
            </Field>
            <Field label="包装" size="s">
              <input
                autoComplete="off"
                placeholder={USUAL_PACK}
                maxLength={LONGEST_UNIT}
                value={draft.packUnitName}
                onChange={(event) => form.change({ packUnitName: event.target.value })}
              />
            </Field>
            <Field label={`每${pack || USUAL_PACK}${unit}数`} size="s">
              <NumberField
                text={draft.packRatio}
                onText={(packRatio) =>
                  // The usual pack stands there already, if only as a hint.
                  form.change({ packRatio, ...(!pack && packRatio && { packUnitName: USUAL_PACK }) })
                }
              />
            </Field>
            <Check
              size="s"
              checked={draft.isPackPrice && hasPack}
              disabled={!hasPack}
              onChange={(isPackPrice) => form.change({ isPackPrice })}
            >
              {`按${pack || USUAL_PACK}计价`}
            </Check>
          </>
        )}
        {hasOpeningStock && (
          <Field label="期初库存" size="s">
            <NumberField
              decimals={isMeasured ? 4 : 0}
              text={draft.singleInitStock}
              onText={(singleInitStock) => form.change({ singleInitStock })}
            />
          </Field>
        )}
      </Fields>
    </FormPart>
  );
}
