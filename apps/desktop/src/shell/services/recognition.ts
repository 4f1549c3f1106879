/*
 * Turns a photographed sales or purchase document into rows of one common form. The input is
 * checked first, then the request runs under the session guard with the permission that belongs to
 * its scene. Sales items come back already matched, and each is mapped on its own. A purchase
 * comes back as a plain table, which the caller's parser splits into usable and left-out rows;
 * both lists are then merged back into the order of the paper. A figure that can't be relied on
 * becomes null, not 0.
 */
import { isV2ClientError } from '@marwinto/client-core/server';
import type { RecognitionInput, RecognizedDocumentRow } from '@marwinto/shared/bridge';
import type { OcrTableData, SalesOrderOcrRecognizedItem } from '@marwinto/shared/ocr';
import { V2_ERROR_CODES } from '@marwinto/shared/server-api';
import { z } from 'zod';
import { runSessionGuardedRequest } from './guarded-requests.ts';
import type { MediaAiHost } from './hosts.ts';

/**
 * Counts the characters of the whole data URL. Base64 carries 3 bytes in 4 characters, so this
 * allows an image of about 21 MB.
 */
const MAX_IMAGE_LENGTH = 28_000_000;

/**
 * The pattern is anchored at both ends, so a plain web address or a picture of another format is
 * refused before a request is made.
 */
const recognitionSchema = z.object({
  scene: z.enum(['sales', 'purchase']),
  image: z
    .string()
    .max(MAX_IMAGE_LENGTH)
    .regex(/^data:image\/(?:jpeg|png|webp);base64,[A-Za-z0-9+/]+={0,2}$/),
});

/** Goods as they stand in the table. */
interface WrittenGoods {
  /**
   * The sort key by which taken and left-out rows get back into one order.
   */
  readonly sourceRowIndex: number;
  readonly productIdentifier: string;
  readonly colorName?: string | undefined;
  readonly sizeName?: string | undefined;
  readonly rawQuantityText?: string | undefined;
}

export interface PurchaseTableRow extends WrittenGoods {
  /**
   * Either this or the issue 'invalid_quantity' empties the quantity of the finished row, whatever
   * number stands in the field quantity.
   */
  readonly quantityMissing?: true | undefined;
  readonly dataIssueType?: 'invalid_quantity' | 'invalid_price' | undefined;
  readonly hasAmountMismatch?: true | undefined;
  readonly quantity: number;
  /**
   * Goes before quantity when it is there. Only null falls back, so a 0 stays 0.
   */
  readonly rawQuantity: number | null;
  readonly rawUnit: string | null;
  readonly unitPrice?: number | undefined;
  readonly rawUnitPrice?: number | undefined;
  readonly rawPriceUnit: string | null;
}

/** A row that isn't taken over, such as returned goods, unreadable figures, or a total that doesn't match. */
export interface LeftOutRow extends WrittenGoods {
  /**
   * Only 'returned' gets a mark of its own in the finished row.
   */
  readonly reason: 'returned' | 'unreadable' | 'total';
  readonly warning?: string | undefined;
}

/** Reads the photographed table of a delivery note. */
export interface PurchaseTableParser<Row extends PurchaseTableRow = PurchaseTableRow> {
  /**
   * Taken off its object and called bare, so an implementation must not rely on "this". A result
   * without success still counts if it has left-out rows.
   */
  readonly parsePurchaseOcrTable: (table: OcrTableData) => {
    readonly success: boolean;
    readonly items: readonly Row[];
    readonly leftOut: readonly LeftOutRow[];
    readonly logs: { readonly errors: readonly string[] };
  };
  readonly getSuspectedReturnIssueMessage: (row: Row) => string | undefined;
}

/** The lines of a photographed document. Those of a sale the server has matched to products already. */
export async function recognizeDocumentInSession<Row extends PurchaseTableRow>(
  host: MediaAiHost,
  input: RecognitionInput,
  parser: PurchaseTableParser<Row>,
): Promise<readonly RecognizedDocumentRow[]> {
  const { scene, image } = recognitionSchema.parse(input);
  // The scene alone decides the permission, so someone who may only sell can't read in a purchase.
  const permission = scene === 'sales' ? 'sales.create' : 'goods.purchase.create';
  return await runSessionGuardedRequest(host, permission, '没有录单权限', '识别单据需要联网', async () => {
    if (scene === 'purchase') {
      const table = await inTime(host.clients.v2Client.command('ocr.recognizePurchaseTable', { image }));
      return readPurchaseTable(table, parser);
    }
    const { items } = await inTime(host.clients.v2Client.command('ocr.recognizeSalesOrder', { image }));
    return items.map(toSalesRow);
  });
}

/** Turns a timeout into a plain error: after such a long wait it would be wrong to blame the connection. */
async function inTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
  try {
    // The await has to stand inside the try; a promise returned bare would reject past the catch.
    return await answer;
  } catch (error) {
    if (isV2ClientError(error) && error.code === V2_ERROR_CODES.TIMEOUT) {
      // The new error no longer passes as a client error with a code, but keeps the first one as
      // its cause.
      throw new Error(error.message, { cause: error });
    }
    throw error;
  }
}

function toSalesRow(item: SalesOrderOcrRecognizedItem): RecognizedDocumentRow {
  // For an ambiguous match the matched id moves to the head of the candidates, and the set drops
  // its second mention: match a with candidates b and a gives a, b.
  const { matchedProductBusinessId: matchedId, candidateBusinessIds } = item;
  // Where several products fit, none is chosen, because the likeliest one may not be what the customer ordered.
  const isCertain = item.matchConfidence !== 'ambiguous';
  // Decides what the number counts when no written quantity was read. With rawQuantity null,
  // quantity 24 and base units, the row gets 24 and no unit, since the written unit would be wrong
  // for it. In another denomination the quantity becomes null.
  const isInBaseUnits = item.quantityDenomination === 'base';
  const isPriceKnown = isInBaseUnits && item.unitConversionStatus !== 'incompatible';
  // The server answers 0 for a quantity that it can't read.
  const quantity = item.rawQuantity ?? (isInBaseUnits ? item.quantity : 0);
  return {
    label: item.rawName,
    code: '',
    productId: isCertain ? matchedId : null,
    candidateIds:
      isCertain || matchedId === null
        ? candidateBusinessIds
        : [...new Set([matchedId, ...candidateBusinessIds])],
    color: item.colorName,
    size: item.sizeName,
    quantity: quantity > 0 ? quantity : null,
    price: item.rawUnitPrice ?? null,
    matchedBasePrice: isPriceKnown ? (item.unitPrice ?? null) : null,
    priceUnit: item.rawPriceUnit,
    unit: item.rawQuantity === null && isInBaseUnits ? null : item.rawUnit,
    rawQuantity: item.rawQuantityText,
  };
}

function readPurchaseTable<Row extends PurchaseTableRow>(
  table: OcrTableData,
  { parsePurchaseOcrTable, getSuspectedReturnIssueMessage }: PurchaseTableParser<Row>,
): RecognizedDocumentRow[] {
  const { success, items, leftOut, logs } = parsePurchaseOcrTable(table);
  // Fails only when there is nothing at all to show. A success without rows gives an empty list.
  if (!success && leftOut.length === 0) throw new Error(logs.errors.join('；') || '没有识别到进货明细');
  // Each finished row travels beside its source, because it has no row index itself.
  const rows = [
    ...items.map((row) => [row, toPurchaseRow(row, getSuspectedReturnIssueMessage(row))] as const),
    ...leftOut.map((row) => [row, toLeftOutRow(row)] as const),
  ];
  // Items at 0 and 2 and a left-out row at 1 come out as 0, 1, 2. The sort is stable, so at equal
  // indexes the item stays ahead.
  return rows.sort(([a], [b]) => a.sourceRowIndex - b.sourceRowIndex).map(([, row]) => row);
}

function toPurchaseRow(
  row: PurchaseTableRow,
  suspectedReturnWarning: string | undefined,
): RecognizedDocumentRow {
  const hasQuantity = !row.quantityMissing && row.dataIssueType !== 'invalid_quantity';
  // The price as written goes first, then the derived one. A price of 0 is kept.
  const price = row.rawUnitPrice ?? row.unitPrice ?? null;
  return {
    ...toGoods(row),
    quantity: hasQuantity ? (row.rawQuantity ?? row.quantity) : null,
    price,
    priceUnit: row.rawPriceUnit,
    unit: row.rawUnit,
    ...(suspectedReturnWarning && { suspectedReturnWarning }),
    // Beside a figure that is missing anyway, the amount says nothing more.
    ...(row.hasAmountMismatch && hasQuantity && price !== null && { hasAmountMismatch: true }),
  };
}

/**
 * Figures stay empty here, so that such a row can't be booked by its numbers. The warning is
 * spread after the goods, because its empty code must replace theirs.
 */
function toLeftOutRow(row: LeftOutRow): RecognizedDocumentRow {
  const isReturned = row.reason === 'returned';
  return {
    ...toGoods(row),
    quantity: null,
    price: null,
    ...(isReturned && { isReturned }),
    ...(row.warning && { openTotal: row.warning, code: '' }),
  };
}

/**
 * The table has one identifier, which serves as both label and code. No product is matched at this
 * stage, so the id is null and there are no candidates.
 */
function toGoods({ productIdentifier, colorName, sizeName, rawQuantityText }: WrittenGoods) {
  return {
    label: productIdentifier,
    code: productIdentifier,
    productId: null,
    candidateIds: [],
    color: colorName,
    size: sizeName,
    rawQuantity: rawQuantityText,
  };
}
