export interface PurchaseOcrCorrection {
  readonly type: 'column_split' | 'header' | 'business_field';
  readonly original: string;
  readonly corrected: string;
  readonly location: string;
  readonly reason?: string | undefined;
  readonly sourceRowIndex?: number | undefined;
  readonly sourceColumnIndex?: number | undefined;
}

export const SUSPECTED_RETURN_ISSUE_CODE = 'SUSPECTED_RETURN_PREFIX';

export interface PurchaseOcrIssue {
  readonly code:
    | typeof SUSPECTED_RETURN_ISSUE_CODE
    | 'AMOUNT_MISMATCH'
    | 'INVALID_QUANTITY'
    | 'INVALID_PRICE';
  readonly message: string;
  readonly sourceRowIndex: number;
}

export interface PurchaseOcrParsedRow {
  /** Counted in the prepared table. */
  readonly sourceRowIndex: number;
  /** The paper has no quantity here, or none that can be read. */
  readonly quantityMissing?: true | undefined;
  /** The text by which the goods are looked up. */
  readonly productIdentifier: string;
  /** The JSON text of the fields that name the goods. */
  readonly productFields: string;
  readonly quantity: number;
  readonly unitPrice?: number | undefined;
  readonly amount: number;
  readonly rawQuantity: number | null;
  readonly rawQuantityText?: string | undefined;
  readonly rawUnit: string | null;
  readonly rawPriceUnit: string | null;
  readonly rawUnitPrice?: number | undefined;
  readonly issues?: readonly PurchaseOcrIssue[] | undefined;
  readonly hasAmountMismatch?: true | undefined;
  readonly hasDataIssue?: true | undefined;
  readonly dataIssueType?: 'invalid_quantity' | 'invalid_price' | undefined;
  readonly colorName?: string | undefined;
  readonly sizeName?: string | undefined;
}

/** A row that stands on the paper, but isn't among the items. */
export interface PurchaseOcrLeftOutRow
  extends Pick<
    PurchaseOcrParsedRow,
    'sourceRowIndex' | 'productIdentifier' | 'colorName' | 'sizeName' | 'rawQuantityText'
  > {
  /** Goods went back to the supplier, neither quantity nor price can be read, or the total is another than the items'. */
  readonly reason: 'returned' | 'unreadable' | 'total';
  readonly warning?: string | undefined;
}

export interface PurchaseOcrParseResult {
  readonly success: boolean;
  readonly items: readonly PurchaseOcrParsedRow[];
  readonly leftOut: readonly PurchaseOcrLeftOutRow[];
  readonly stats: {
    readonly totalRows: number;
    readonly validRows: number;
    readonly skippedRows: number;
    readonly totalAmount: number;
  };
  readonly logs: {
    readonly corrections: readonly PurchaseOcrCorrection[];
    readonly issues: readonly PurchaseOcrIssue[];
    readonly warnings: readonly string[];
    /** The reasons why nothing could be read. */
    readonly errors: readonly string[];
  };
}

export function getSuspectedReturnIssueMessage({ issues }: PurchaseOcrParsedRow): string | undefined {
  return issues?.find(({ code }) => code === SUSPECTED_RETURN_ISSUE_CODE)?.message;
}
