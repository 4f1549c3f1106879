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
          <p>{`没有加上：${countRuns(missed).join('、')}`}</p>
          <Button size="sm" onClick={() => search.missed.forget()}>
            知道了
          </Button>
        </Notice>
      )}
    </>
  );
}

/** In the order in which they are to be typed again; only what stands side by side is counted. */
function countRuns(codes: readonly string[]): readonly string[] {
  const starts = codes.flatMap((code, place) => (code === codes[place - 1] ? [] : place));
  return starts.map((start, run) => {
    const count = (starts[run + 1] ?? codes.length) - start;
    return count > 1 ? `${codes[start]} ×${count}` : `${codes[start]}`;
  });
}
