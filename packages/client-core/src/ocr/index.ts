export {
  getSuspectedReturnIssueMessage,
  type PurchaseOcrIssue,
  type PurchaseOcrLeftOutRow,
  type PurchaseOcrParsedRow,
  type PurchaseOcrParseResult,
} from './parse-result.ts';
export { matchPurchaseImage, readOcrProducts } from './purchase-image.ts';
export { parsePurchaseOcrTable } from './table-parser.ts';
