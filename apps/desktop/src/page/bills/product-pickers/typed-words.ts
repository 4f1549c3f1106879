/** Loaded with the first words that are submitted: their sound is read from tables as large as half of the page. */
export { hasTypedWords } from '@marwinto/shared/product-identity';
