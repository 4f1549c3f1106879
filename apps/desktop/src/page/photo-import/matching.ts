/** Loaded with the first photograph: names are compared by their sound, whose tables are as large as half of the page. */
export { matchOcrSku, proposeOcrSkus, reviewOcrAmounts, salesOcrProductIds } from '@marwinto/shared/ocr';
