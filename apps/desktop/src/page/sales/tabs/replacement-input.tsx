import { useEffect, useId, useState } from 'react';
import { account } from '../../account.ts';
import { fromAdminProduct, type PickerProduct } from '../bill-lines/index.ts';

const LIMIT = 12;

export interface ReplacementInputProps {
  readonly value: PickerProduct | null;
  readonly onChange: (product: PickerProduct | null) => void;
}

/** A product by its code; what fits is offered while it is typed. */
export function ReplacementInput({ value, onChange }: ReplacementInputProps) {
  const id = useId();
  const [text, setText] = useState(value?.code ?? '');
  const [offered, setOffered] = useState<readonly PickerProduct[]>([]);
  const keyword = text.trim();

  useEffect(() => {
    if (!keyword) return;
    let isCurrent = true;
    account.searchProducts(keyword, { limit: LIMIT }).then(
      ({ products }) => isCurrent && setOffered(products.map((product) => fromAdminProduct(product))),
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [keyword]);

  const named = (code: string): PickerProduct | undefined =>
    offered.find((product) => product.code.toLowerCase() === code.trim().toLowerCase());

  return (
    <>
      <input
        data-kind="text"
        list={id}
        autoComplete="off"
        placeholder="款号、拼音"
        value={text}
        aria-invalid={(keyword !== '' && !value) || undefined}
        onChange={(event) => {
          setText(event.target.value);
          onChange(named(event.target.value) ?? null);
        }}
        onBlur={() => {
          const product = named(text) ?? (offered.length === 1 ? offered[0] : undefined);
          if (!product || !keyword) return;
          setText(product.code);
          onChange(product);
        }}
      />
      <datalist id={id}>
        {offered.map(({ businessId, code }) => (
          <option key={businessId} value={code} />
        ))}
      </datalist>
    </>
  );
}
