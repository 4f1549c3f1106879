import type { PickerProduct } from '../lines/index.ts';

/** The products that have all the words: a search finds names that are only similar, too. */
export async function findNamedProducts<Product extends Pick<PickerProduct, 'code' | 'barcode'>>(
  products: readonly Product[],
  words: string,
): Promise<readonly Product[]> {
  const { hasTypedWords } = await import('./typed-words.ts');
  return products.filter((product) => hasTypedWords(product, words));
}
