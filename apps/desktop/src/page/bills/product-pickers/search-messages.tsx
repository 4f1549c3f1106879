import { Button, Notice } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { ProductSearch } from './product-search.ts';

/** Codes that added nothing stay named until somebody has seen to them: their goods lie on the counter. */
export function SearchMessages({ search }: { readonly search: ProductSearch }) {
  const { error, missed } = useStore(search.store);
  return (
    <>
      <Notice tone="error">{error}</Notice>
      {missed.length > 0 && (
        <Notice tone="error">
          <p>{`没有加入本单：${[...Map.groupBy(missed, (code) => code)].map(nameOf).join('、')}`}</p>
          <Button size="sm" onClick={() => search.missed.forget()}>
            知道了
          </Button>
        </Notice>
      )}
    </>
  );
}

function nameOf([code, { length }]: readonly [string, readonly string[]]): string {
  return length > 1 ? `${code} ×${length}` : code;
}
