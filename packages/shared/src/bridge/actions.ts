/*
 * Describes calls as method signatures, grouped into one interface per family; nothing here runs.
 * A method takes at most one object of named fields, and its return type is the bare answer,
 * without a promise. Many actions answer with a CatalogView, others with a result of their own.
 * Actions on an existing document share the Bill shape and add what else they need, so a change to
 * Bill reaches sales, purchases, stock, finance and tickets alike.
 */
import type { PartnerType } from '../vocabulary/codes.ts';
import type { CatalogView } from './catalog-view.ts';
import type {
  DocKind,
  DocumentPrefill,
  DocumentTicket,
  OperationLogEntry,
  OperationLogOptions,
  PrefillDocKind,
  TicketPrintContext,
  TimelineOptions,
  TimelinePage,
} from './documents.ts';
import type {
  ExpenseInput,
  FinanceReceipt,
  FlowDocument,
  FlowDocumentRequest,
  OpeningBalanceAdjustment,
  PartnerOpeningBalance,
  PaymentInput,
  ReceiptInput,
  ReconciliationPreview,
  ReconciliationResult,
  SettlementPreviewAnswer,
} from './finance.ts';
import type { DayRange, ListOptions } from './lists.ts';
import type { DictionaryType, MasterDataEntry, MasterDataInput, MasterDataUpdate } from './master-data.ts';
import type {
  AdminPartnerItem,
  PartnerListOptions,
  PartnerRef,
  PartnerSaveInput,
  RankingOptions,
} from './partners.ts';
import type { PreorderProduct } from './preorders.ts';
import type {
  AdminProductRecord,
  BarcodeLookup,
  ProductArchiveFilter,
  ProductArchivePage,
  ProductBarcodeMatch,
  ProductBatchInput,
  ProductBatchPage,
  ProductBatchResult,
  ProductCodeConflict,
  ProductSalesQuantity,
  ProductSaveInput,
  ProductSearchOptions,
} from './products.ts';
import type { PurchaseOrderInput, PurchaseReturnInput, RestockRecommendation } from './purchases.ts';
import type { PurchaseImageInput, PurchaseImageMatch } from './recognition.ts';
import type {
  CashSaleInput,
  ConfirmedExchange,
  CustomerPoints,
  ExchangeInput,
  PartnerProductQuote,
  PointsAdjustmentInput,
  ReturnSelection,
  SalesBrowseFilter,
} from './sales.ts';
import type { CheckInput, TransferInput, TransferStockAssessment, TransferStockInput } from './stock.ts';

/**
 * Kept to the number alone so that it can be intersected with further fields, as in `Bill &
 * ConfirmedExchange`.
 */
interface Bill {
  readonly billNo: string;
}

/**
 * The keyword is required even where a caller has nothing to search for; the options may be left
 * out.
 */
interface DocumentList {
  readonly keyword: string;
  readonly options?: ListOptions;
}

interface QuotedPartner {
  /** The partner's id, of a supplier too. */
  readonly customerId: string;
  /**
   * A supplier's id travels in `customerId` too, so this is the field that can tell the two apart.
   */
  readonly partnerType?: PartnerType;
}

/*
 * The worker's actions, by the family that answers them: the fields that go in and the answer that comes out.
 */

export interface CatalogSessionActions {
  sync(): CatalogView;
  upload(): CatalogView;
  recoverRetailPending(): CatalogView;
  /**
   * Takes a single operation, whereas `acknowledgeSyncNotices` takes a list of ids in one call.
   */
  acknowledgeRetailPending(fields: { readonly operationId: string }): CatalogView;
  acknowledgeSyncNotices(fields: { readonly ids: readonly string[] }): CatalogView;
}

export interface SalesActions {
  submit(fields: { readonly input: CashSaleInput }): CatalogView;
  next(fields: { readonly requestId: string }): CatalogView;
  /**
   * The quote may be absent from the answer, so callers must handle undefined.
   */
  quote(fields: QuotedPartner & { readonly productId: string }): { readonly quote?: PartnerProductQuote };
  /**
   * The type ties no quote to a position in `productIds` and does not promise one for every id, so
   * do not pair the two lists by index.
   */
  quoteBatch(fields: QuotedPartner & { readonly productIds: readonly string[] }): {
    readonly quotes: readonly PartnerProductQuote[];
  };
  browse(fields: { readonly filter: SalesBrowseFilter }): CatalogView;
  customerPoints(fields: { readonly customerId: string; readonly limit?: number }): CustomerPoints;
  /**
   * Answers with the balance alone and brings no view along.
   */
  adjustCustomerPoints(fields: PointsAdjustmentInput): { readonly balance: number };

  lookup(fields: Bill): CatalogView;
  void(fields: Bill): CatalogView;
  ticket(fields: Bill): CatalogView;
  /**
   * The preview asks for the quantity only; other fields of the selection belong to `return`.
   */
  previewReturn(fields: Bill & Pick<ReturnSelection, 'quantity'>): CatalogView;
  /** Without a selection all of the sale goes back. */
  return(fields: Bill & Partial<ReturnSelection>): CatalogView;
  /**
   * Needs just the quantity and the product, while `exchange` requires the whole
   * ConfirmedExchange. A preview's fields alone are therefore not its full input.
   */
  previewExchange(fields: Bill & Pick<ConfirmedExchange, 'quantity' | 'productId'>): CatalogView;
  exchange(fields: Bill & ConfirmedExchange): CatalogView;
  /**
   * Both figures are required: collecting 40 on a sale with 100 open means `amount` 40 and
   * `expectedUnpaid` 100.
   */
  collect(fields: Bill & { readonly amount: number; readonly expectedUnpaid: number }): CatalogView;
  /**
   * Needs the bill and the receipt, unlike `voidReceiptDoc` in FinanceActions, which takes one
   * number.
   */
  voidReceipt(fields: Bill & { readonly receiptNo: string }): CatalogView;

  /**
   * Takes a complete input of its own, whereas `exchange` above starts from the number of an
   * existing bill.
   */
  createSalesExchange(fields: { readonly input: ExchangeInput }): CatalogView;
  voidSalesExchange(fields: Bill): CatalogView;
  listSalesExchanges(fields: DocumentList): CatalogView;

  preorderCatalog(fields: { readonly ids: readonly string[] }): readonly PreorderProduct[];
  /**
   * Starts from the same CashSaleInput as `submit`. The answer's `input` is unknown to the type
   * system, so pass it on as it is or narrow it before reading a field.
   */
  preparePreorderCheckout(fields: { readonly input: CashSaleInput; readonly preorderId: string }): {
    /** What the server's checkout takes. */
    readonly input: unknown;
  };
}

export interface MasterDataActions {
  searchProducts(fields: { readonly keyword: string } & ProductSearchOptions): {
    readonly products: readonly AdminProductRecord[];
  };
  lookupBarcode(fields: { readonly rawCode: string; readonly prefix?: string }): BarcodeLookup;
  searchPartners(fields: {
    readonly partnerType: PartnerType;
    readonly keyword: string;
    readonly limit?: number;
  }): { readonly partners: readonly AdminPartnerItem[] };

  /**
   * Answers with a view; `searchProducts` takes a keyword as well but hands back the records
   * themselves.
   */
  listProducts(fields: { readonly keyword: string }): CatalogView;
  saveProduct(fields: { readonly input: ProductSaveInput }): CatalogView;
  deleteProduct(fields: { readonly productBusinessId: string }): CatalogView;
  /**
   * Both records are keyed by shop, and the types do not force them to cover the same shops, so a
   * caller should fill them together.
   */
  deleteProductWithZeroing(fields: {
    readonly productBusinessId: string;
    /** The user's rights in each shop whose stock is set to zero. */
    readonly permissionsByShop: Readonly<Record<string, readonly string[]>>;
    readonly shopNameById: Readonly<Record<string, string>>;
  }): CatalogView;
  archiveProductPage(fields: ProductArchiveFilter): ProductArchivePage;
  /**
   * Shares its filter type with `archiveProductPage`, so one filter can serve both pages.
   */
  batchProductPage(fields: ProductArchiveFilter): ProductBatchPage;
  batchProducts(fields: ProductBatchInput): ProductBatchResult;
  /**
   * Null means that no other product has the code. The barcode check below answers with a list
   * instead, since several products may match, and an empty list means none.
   */
  checkProductCodeConflict(fields: {
    readonly code: string;
    readonly excludeProductBusinessId?: string;
  }): ProductCodeConflict | null;
  checkProductBarcodeConflict(fields: {
    readonly barcode: string;
    readonly excludeProductBusinessId?: string;
  }): readonly ProductBarcodeMatch[];
  productSalesQuantity(fields: { readonly productId: string }): ProductSalesQuantity;
  nameSuggestionContext(fields: { readonly code: string }): readonly string[];

  listMasterData(fields: { readonly dataType: DictionaryType }): {
    readonly items: readonly MasterDataEntry[];
  };
  /**
   * The returned id, together with the `dataType`, is what `deleteMasterData` needs later.
   */
  createMasterData(fields: { readonly input: MasterDataInput }): { readonly id: string };
  /**
   * The answer can only be `ok: true`, so it has no way to report a failure; callers must expect
   * one to arrive outside the answer.
   */
  updateMasterData(fields: { readonly input: MasterDataUpdate }): { readonly ok: true };
  deleteMasterData(fields: { readonly dataType: DictionaryType; readonly id: string }): { readonly ok: true };

  listPartners(
    fields: {
      readonly partnerType: PartnerType;
      readonly keyword: string;
    } & PartnerListOptions,
  ): CatalogView;
  savePartner(fields: { readonly input: PartnerSaveInput }): CatalogView;
  deletePartner(fields: { readonly partnerType: PartnerType; readonly id: string }): CatalogView;
  readPartnerProductRanking(fields: PartnerRef & RankingOptions): CatalogView;
}

/** For bills that were photographed. */
export interface RecognitionActions {
  ocrProducts(fields: { readonly ids: readonly string[] }): readonly AdminProductRecord[];
  matchPurchaseImage(fields: PurchaseImageInput): PurchaseImageMatch;
}

/**
 * Creating takes a full input, voiding just the bill number, and both answer with a view.
 */
export interface InventoryActions {
  listPurchases(fields: DocumentList): CatalogView;
  createPurchaseOrder(fields: { readonly input: PurchaseOrderInput }): CatalogView;
  voidPurchaseOrder(fields: Bill): CatalogView;
  createPurchaseReturn(fields: { readonly input: PurchaseReturnInput }): CatalogView;
  voidPurchaseReturn(fields: Bill): CatalogView;
  purchaseRestockRecommendations(fields: { readonly supplierId: string; readonly limit?: number }): {
    readonly recommendations: readonly RestockRecommendation[];
  };

  listInventory(fields: DocumentList): CatalogView;
  readSkuMovements(fields: { readonly skuBusinessId: string; readonly keyword: string }): CatalogView;
  createInventoryCheck(fields: { readonly input: CheckInput }): CatalogView;
  voidInventoryCheck(fields: Bill): CatalogView;
  /**
   * Takes a TransferStockInput, not the TransferInput of `createInventoryTransfer`, so the two
   * calls need their fields built separately.
   */
  assessTransfer(fields: TransferStockInput): TransferStockAssessment;
  createInventoryTransfer(fields: { readonly input: TransferInput }): CatalogView;
  voidInventoryTransfer(fields: Bill): CatalogView;
}

/**
 * Receipts, payments and expenses share FinanceReceipt as the answer to both creating and voiding,
 * so one handler can take all six.
 */
export interface FinanceActions {
  listFinance(fields: DocumentList): CatalogView;
  /** The keyword narrows the lists of money, not the statement. */
  readPartnerStatement(fields: PartnerRef & DayRange & { readonly keyword: string }): CatalogView;
  flowDocument(fields: FlowDocumentRequest): FlowDocument;
  createReceipt(fields: { readonly input: ReceiptInput }): FinanceReceipt;
  voidReceiptDoc(fields: Bill): FinanceReceipt;
  createPayment(fields: { readonly input: PaymentInput }): FinanceReceipt;
  voidPaymentDoc(fields: Bill): FinanceReceipt;
  createExpense(fields: { readonly input: ExpenseInput }): FinanceReceipt;
  voidExpenseDoc(fields: Bill): FinanceReceipt;

  /**
   * Names the side by `direction` and a bare id, where the reconciliation calls below take a
   * PartnerRef.
   */
  settlementPreview(fields: {
    readonly direction: 'receipt' | 'payment';
    readonly partnerId: string;
  }): SettlementPreviewAnswer;
  /**
   * Takes the same fields as `reconcilePartner`, so a previewed reference can be passed on
   * unchanged.
   */
  reconciliationPreview(fields: PartnerRef): ReconciliationPreview;
  reconcilePartner(fields: PartnerRef): ReconciliationResult;
  readPartnerOpeningBalance(fields: PartnerRef): PartnerOpeningBalance;
  /**
   * Carries the target, not the difference: to go from 100 to 150, pass 150.
   */
  adjustPartnerOpeningBalance(
    fields: PartnerRef & { readonly targetAmount: number },
  ): OpeningBalanceAdjustment;
}

export interface DocumentActions {
  /**
   * Pending changes cannot show up in the answer, whose one value is `ok: true`; a caller must be
   * ready for the call to fail.
   */
  assertNoPendingChanges(): { readonly ok: true };
  documentTicket(
    fields: Bill & {
      readonly docKind: DocKind;
      readonly printContext: TicketPrintContext;
    },
  ): DocumentTicket;
  /**
   * The `target` decides which id is required: a bill number for 'sales_orders', a customer id for
   * 'statement'.
   */
  prepareShare(
    fields:
      | { readonly target: 'sales_orders'; readonly billNo: string }
      | { readonly target: 'statement'; readonly customerId: string },
  ): { readonly ok: true };
  listDocumentTimeline(fields: { readonly options: TimelineOptions }): TimelinePage;
  listOperationLogs(fields: { readonly options: OperationLogOptions }): readonly OperationLogEntry[];
  /**
   * Uses PrefillDocKind, a type apart from the DocKind of `documentTicket`, so a kind valid there
   * need not be accepted here.
   */
  readOrderPrefill(fields: Bill & { readonly docKind: PrefillDocKind }): DocumentPrefill;
}
