/*
 * Declares what the page can ask for, as families of asynchronous signatures with no behaviour of
 * their own. Many operations answer a `CatalogView`, which joins the till's state with the lists
 * that the run has read; a caller takes its result from an optional field there and must not read
 * an absent field as an empty list. The others answer a narrow type of their own, and after such a
 * write the lists that are already shown have to be read again. News that no request has asked for
 * travels separately, as the `AccountEvents`.
 */
import type { SpecAxisLabels } from '../sku/spec-axis-labels.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import type {
  ArrivalFeedFilter,
  ArrivalFeedPage,
  ArrivalInput,
  ArrivalPost,
  ArrivalSettings,
} from './arrivals.ts';
import type { CatalogView } from './catalog-view.ts';
import type {
  DocKind,
  DocumentPrefill,
  DocumentTicket,
  OperationLogEntry,
  OperationLogOptions,
  PrefillDocKind,
  StatementShareInput,
  StatementShareLink,
  TicketShareInput,
  TicketShareLink,
  TimelineOptions,
  TimelinePage,
} from './documents.ts';
import type {
  ExpenseInput,
  FinanceReceipt,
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
import type { ImageUploadInput, MediaAsset } from './media.ts';
import type {
  AccountServices,
  AddedStaff,
  ChangedShops,
  Invitation,
  InvitationAnswer,
  OrgAdminData,
  OrgRoleInput,
  ShopRole,
  StaffInput,
  WechatBinding,
  WechatBindingInput,
} from './organisation.ts';
import type {
  AdminPartnerItem,
  PartnerListOptions,
  PartnerRef,
  PartnerSaveInput,
  RankingOptions,
} from './partners.ts';
import type {
  ConfirmedPreorderSale,
  PreorderBody,
  PreorderDetail,
  PreorderListFilter,
  PreorderListPage,
  PreorderProduct,
} from './preorders.ts';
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
import type {
  PurchaseImageInput,
  PurchaseImageMatch,
  RecognitionInput,
  RecognizedDocumentRow,
} from './recognition.ts';
import type {
  ConfirmedExchange,
  CustomerPoints,
  ExchangeInput,
  PartnerProductQuote,
  PointsAdjustmentInput,
  SaleInput,
  SalesBrowseFilter,
} from './sales.ts';
import type { SessionSnapshot } from './session.ts';
import type {
  BaseUnitInput,
  BusinessOptionsInput,
  BusinessSettings,
  DevicePreferences,
  PrinterPreferences,
  PurchasePricingInput,
  SettingsView,
  SwitchSettings,
  SystemPrintSettings,
} from './settings.ts';
import type { CheckInput, TransferInput, TransferStockAssessment, TransferStockInput } from './stock.ts';

/*
 * What the page can ask of the shell, by family. Each operation answers a promise; a failure carries the
 * sentence that the user reads.
 */

export interface SessionOperations {
  /** The account that is signed in, if any. */
  currentSession(): Promise<SessionSnapshot | null>;
  /**
   * Answers nothing, so the code must come from the user, who then gives it to `login` with the
   * same phone number.
   */
  sendCode(phone: string): Promise<void>;
  login(phone: string, code: string): Promise<SessionSnapshot>;
  /**
   * The answer can be null, as with `currentSession`, so the caller must be ready to find nobody
   * signed in.
   */
  setupInitialPassword(input: { readonly password: string }): Promise<SessionSnapshot | null>;
  /** Uploads what it can, and fails when something stays behind: asked before signing out or changing the shop. */
  assertNoPendingChanges(): Promise<{ readonly ok: true }>;
  logout(): Promise<void>;
  switchShop(shopId: string): Promise<SessionSnapshot>;
  /** Null before anything was sent. */
  getConnectivityState(): Promise<boolean | null>;
  copyText(text: string): Promise<boolean>;
  /** False when the user chose no file. */
  exportMigrationDiagnostic(): Promise<boolean>;
}

/** What a form of the signed-in user holds while nobody has submitted it, as the form's own text; empty for nothing. */
export interface DraftOperations {
  /**
   * Shop and form together select the text, so the same form has a separate draft in each shop.
   */
  readDraft(shopId: string, form: string): Promise<string>;
  /** A continued text is added to what was kept before. */
  keepDraft(shopId: string, form: string, text: string, isContinued: boolean): Promise<void>;
}

export interface CounterOperations {
  catalog(keyword: string): Promise<CatalogView>;
  /**
   * The sale comes back in the view's `receipt`. Other answers leave that field out, so take what
   * is needed from this one.
   */
  submit(input: SaleInput): Promise<CatalogView>;
  next(requestId: string): Promise<CatalogView>;
  /**
   * An answer without `quote` means that there is none for this pair; it is not a failure.
   */
  quote(
    partnerId: string,
    productId: string,
    partnerType?: PartnerType,
  ): Promise<{ readonly quote?: PartnerProductQuote }>;
  /**
   * The type promises neither a quote for each id nor the order of the ids: three products may
   * bring two quotes, so don't pair them by index.
   */
  quoteBatch(
    partnerId: string,
    productIds: readonly string[],
    partnerType?: PartnerType,
  ): Promise<{ readonly quotes: readonly PartnerProductQuote[] }>;
  searchProducts(
    keyword: string,
    options?: ProductSearchOptions,
  ): Promise<{ readonly products: readonly AdminProductRecord[] }>;
  lookupBarcode(rawCode: string, prefix?: string): Promise<BarcodeLookup>;
  searchPartners(
    partnerType: PartnerType,
    keyword: string,
    options?: { readonly limit?: number },
  ): Promise<{ readonly partners: readonly AdminPartnerItem[] }>;
  browse(filter: SalesBrowseFilter): Promise<CatalogView>;
  recoverRetailPending(): Promise<CatalogView>;
  /**
   * Of the view's `acknowledgedRetail` only the operation id is sure to be there; the other fields
   * of the settled checkout may be missing.
   */
  acknowledgeRetailPending(operationId: string): Promise<CatalogView>;
  /**
   * What still waits afterwards is told by the view's five pending counts, one each for sales,
   * master data, purchases, inventory and finance.
   */
  upload(): Promise<CatalogView>;
  /**
   * Takes the ids of the view's `syncNotices`, so several notices can be acknowledged in one
   * request.
   */
  acknowledgeSyncNotices(input: { readonly ids: readonly string[] }): Promise<CatalogView>;
  customerPoints(input: { readonly customerId: string; readonly limit?: number }): Promise<CustomerPoints>;
  /**
   * Only the new balance comes back; an earlier answer of `customerPoints` is out of date from
   * then on.
   */
  adjustCustomerPoints(input: PointsAdjustmentInput): Promise<{ readonly balance: number }>;
}

/** On one past sale, named by its bill number. */
export interface PastSaleOperations {
  lookup(billNo: string): Promise<CatalogView>;
  voidSale(billNo: string): Promise<CatalogView>;
  /**
   * The quantity is required here, although `returnSale` can do without one.
   */
  previewReturn(billNo: string, quantity: number): Promise<CatalogView>;
  /** Without a quantity all of the sale goes back. */
  returnSale(billNo: string, quantity?: number, expectedRemaining?: number): Promise<CatalogView>;
  /**
   * Needs just two fields of a `ConfirmedExchange`, so it can run before the rest of the exchange
   * is settled.
   */
  previewExchange(
    billNo: string,
    selection: Pick<ConfirmedExchange, 'quantity' | 'productId'>,
  ): Promise<CatalogView>;
  exchange(billNo: string, exchange: ConfirmedExchange): Promise<CatalogView>;
  /**
   * Beside the sum to collect, the caller must state the unpaid sum that it counts on; both should
   * come from the same reading of the sale.
   */
  collect(
    billNo: string,
    collection: { readonly amount: number; readonly expectedUnpaid: number },
  ): Promise<CatalogView>;
  /**
   * Takes two numbers, that of the sale and that of the receipt, whereas `voidReceiptDoc` is given
   * a single one.
   */
  voidReceipt(billNo: string, receiptNo: string): Promise<CatalogView>;
}

/**
 * These exchanges are documents with bill numbers of their own, unlike `exchange`, which starts
 * from the number of a past sale. Their list arrives in the view's `salesExchanges`.
 */
export interface ExchangeOperations {
  createSalesExchange(input: ExchangeInput): Promise<CatalogView>;
  voidSalesExchange(billNo: string): Promise<CatalogView>;
  listSalesExchanges(keyword: string, options?: ListOptions): Promise<CatalogView>;
}

/**
 * `CatalogView` has no field for preorders, so these operations answer types of their own.
 * Cancelling answers nothing at all: the list and the count must be asked for again.
 */
export interface PreorderOperations {
  preorderCount(): Promise<number>;
  listPreorders(filter: PreorderListFilter): Promise<PreorderListPage>;
  getPreorderDetail(requestId: string): Promise<PreorderDetail>;
  cancelPreorder(requestId: string): Promise<void>;
  printPreorder(requestId: string): Promise<void>;
  preorderCatalog(productIds: readonly string[]): Promise<readonly PreorderProduct[]>;
  savePreorder(input: { readonly body: PreorderBody }): Promise<PreorderDetail>;
  /**
   * The sale is passed in full, as for `submit`; the id only adds which preorder it belongs to.
   */
  confirmPreorderSale(input: SaleInput, preorderId: string): Promise<ConfirmedPreorderSale>;
}

export interface PurchaseOperations {
  /**
   * Orders and returns have separate lists and separate page positions in the view, while the
   * options hold a single offset. Continue each list from its own `nextOffset`.
   */
  listPurchases(keyword: string, options?: ListOptions): Promise<CatalogView>;
  createPurchaseOrder(input: PurchaseOrderInput): Promise<CatalogView>;
  voidPurchaseOrder(billNo: string): Promise<CatalogView>;
  createPurchaseReturn(input: PurchaseReturnInput): Promise<CatalogView>;
  voidPurchaseReturn(billNo: string): Promise<CatalogView>;
  purchaseRestockRecommendations(
    supplierId: string,
    limit?: number,
  ): Promise<{ readonly recommendations: readonly RestockRecommendation[] }>;
}

export interface StockOperations {
  /**
   * In the view, checks and transfers carry a page position; `inventoryStock` has none.
   */
  listInventory(keyword: string, options?: ListOptions): Promise<CatalogView>;
  readSkuMovements(skuBusinessId: string, keyword: string): Promise<CatalogView>;
  createInventoryCheck(input: CheckInput): Promise<CatalogView>;
  voidInventoryCheck(billNo: string): Promise<CatalogView>;
  /**
   * Answers an assessment and no view. Stock can change between this call and
   * `createInventoryTransfer`, so a good result is no promise for the transfer.
   */
  assessTransfer(input: TransferStockInput): Promise<TransferStockAssessment>;
  createInventoryTransfer(input: TransferInput): Promise<CatalogView>;
  voidInventoryTransfer(billNo: string): Promise<CatalogView>;
}

/**
 * `FinanceReceipt` acknowledges each write here, payments and expenses included; its `action`
 * tells which one it was. It brings no lists, so call `listFinance` after a write.
 */
export interface FinanceOperations {
  listFinance(keyword: string, options?: ListOptions): Promise<CatalogView>;
  /**
   * The bill number in the answer lacks the prefix of the list row, so comparing the two as they
   * stand finds no match.
   */
  createReceipt(input: ReceiptInput): Promise<FinanceReceipt>;
  createPayment(input: PaymentInput): Promise<FinanceReceipt>;
  createExpense(input: ExpenseInput): Promise<FinanceReceipt>;
  voidReceiptDoc(billNo: string): Promise<FinanceReceipt>;
  voidPaymentDoc(billNo: string): Promise<FinanceReceipt>;
  voidExpenseDoc(billNo: string): Promise<FinanceReceipt>;
  /**
   * The direction decides whose id is meant: a customer's for a receipt, a supplier's for a
   * payment.
   */
  settlementPreview(direction: 'receipt' | 'payment', partnerId: string): Promise<SettlementPreviewAnswer>;
}

export interface DocumentOperations {
  /**
   * Rows mix day headings with documents: two bills of one day make three rows. Continue from
   * `nextOffset`, not from the number of rows.
   */
  listDocumentTimeline(options: TimelineOptions): Promise<TimelinePage>;
  listOperationLogs(options: OperationLogOptions): Promise<readonly OperationLogEntry[]>;
  readOrderPrefill(docKind: PrefillDocKind, billNo: string): Promise<DocumentPrefill>;
  /**
   * The prefill counts `paidLater` only once the document is void, so a prefill that was read
   * before this call may state another sum than one read after it.
   */
  voidForReopen(docKind: PrefillDocKind, billNo: string): Promise<CatalogView>;
  /**
   * The commands are of unknown type to the page, which should show the text in `ticket` instead.
   */
  documentTicket(docKind: DocKind, billNo: string): Promise<DocumentTicket>;
  /**
   * Serves sales alone, as `table` admits one value. The answer holds a `path`, where a
   * statement's link has a `shareUrl`, so the two can't be handled alike.
   */
  createDocumentTicketShareLink(input: TicketShareInput): Promise<TicketShareLink>;
  createCustomerStatementShareLink(input: StatementShareInput): Promise<StatementShareLink>;
}

export interface PrintOperations {
  /**
   * Takes no printer preferences, unlike the test page, so unsaved ones have no effect on it.
   */
  printDocumentTicket(docKind: DocKind, billNo: string): Promise<{ readonly title: string }>;
  /** Prints with the given preferences, saved or not. */
  printTestPage(input: { readonly printer: PrinterPreferences }): Promise<{ readonly title: string }>;
}

export interface ProductOperations {
  listProducts(keyword: string): Promise<CatalogView>;
  /**
   * The stored record is in the view's `savedProduct`, which no other answer fills.
   */
  saveProduct(input: ProductSaveInput): Promise<CatalogView>;
  deleteProduct(productBusinessId: string): Promise<CatalogView>;
  /** Sets the stock of all shops to zero first. */
  deleteProductWithZeroing(productBusinessId: string): Promise<CatalogView>;
  archiveProductPage(filter: ProductArchiveFilter): Promise<ProductArchivePage>;
  /**
   * Shares its filter type with `archiveProductPage`, so one filter can serve both pages.
   */
  batchProductPage(filter: ProductArchiveFilter): Promise<ProductBatchPage>;
  batchProducts(input: ProductBatchInput): Promise<ProductBatchResult>;
  /**
   * Null means that the code is free. When editing a product, exclude its own id, or its present
   * code could count as a conflict.
   */
  checkProductCodeConflict(input: {
    readonly code: string;
    readonly excludeProductBusinessId?: string;
  }): Promise<ProductCodeConflict | null>;
  /**
   * Several products can match, so the answer is a list; an empty one means no conflict.
   */
  checkProductBarcodeConflict(input: {
    readonly barcode: string;
    readonly excludeProductBusinessId?: string;
  }): Promise<readonly ProductBarcodeMatch[]>;
  productSalesQuantity(productId: string): Promise<ProductSalesQuantity>;
  suggestProductNames(code: string): Promise<readonly string[]>;
}

export interface MasterDataOperations {
  listMasterData(type: DictionaryType): Promise<{ readonly items: readonly MasterDataEntry[] }>;
  createMasterData(input: MasterDataInput): Promise<{ readonly id: string }>;
  /**
   * Not a partial update: type and name are required even if just the sort order changes.
   */
  updateMasterData(input: MasterDataUpdate): Promise<{ readonly ok: true }>;
  /**
   * The type must accompany the id. Entries with `isSystemSeed` can't be changed, so don't offer
   * this for them.
   */
  deleteMasterData(type: DictionaryType, id: string): Promise<{ readonly ok: true }>;
}

export interface ImageOperations {
  signImages(ids: readonly string[]): Promise<readonly MediaAsset[]>;
  /**
   * The image travels as base64 text, which is a third larger than the file: 3 MB become about 4
   * MB.
   */
  uploadImage(input: ImageUploadInput): Promise<MediaAsset>;
}

/** Bills that were photographed. */
export interface RecognitionOperations {
  recognizeDocument(input: RecognitionInput): Promise<readonly RecognizedDocumentRow[]>;
  matchPurchaseImage(input: PurchaseImageInput): Promise<PurchaseImageMatch>;
  ocrProducts(input: { readonly ids: readonly string[] }): Promise<readonly AdminProductRecord[]>;
}

export interface ArrivalOperations {
  arrivalFeed(filter: ArrivalFeedFilter): Promise<ArrivalFeedPage>;
  /**
   * Continues by a cursor instead of an offset; leave it out for the first page.
   */
  myArrivals(cursor?: string): Promise<ArrivalFeedPage>;
  arrivalDetail(id: string): Promise<ArrivalPost>;
  saveArrival(input: ArrivalInput): Promise<ArrivalPost>;
  deleteArrival(id: string): Promise<void>;
  arrivalSettings(): Promise<ArrivalSettings>;
  setArrivalVisibility(visibleToPeers: boolean): Promise<ArrivalSettings>;
}

export interface PartnerOperations {
  /**
   * Customers and suppliers arrive in different fields, `adminCustomers` and `adminSuppliers`, so
   * read the one that fits the type.
   */
  listPartners(partnerType: PartnerType, keyword: string, options?: PartnerListOptions): Promise<CatalogView>;
  savePartner(input: PartnerSaveInput): Promise<CatalogView>;
  deletePartner(partnerType: PartnerType, id: string): Promise<CatalogView>;
  /** The keyword narrows the lists of money that come with it, not the statement. */
  readPartnerStatement(
    partnerType: PartnerType,
    partnerId: string,
    keyword: string,
    range?: DayRange,
  ): Promise<CatalogView>;
  readPartnerProductRanking(
    partnerType: PartnerType,
    partnerId: string,
    options: RankingOptions,
  ): Promise<CatalogView>;
  /**
   * Look at `pendingId` and `hasUnsyncedSources` before adjusting: they tell that work on this
   * balance has not reached the server yet.
   */
  readPartnerOpeningBalance(partnerType: PartnerType, partnerId: string): Promise<PartnerOpeningBalance>;
  /**
   * Takes the balance to arrive at, not the difference: to go from 500 to 800, pass 800.
   */
  adjustPartnerOpeningBalance(
    partnerType: PartnerType,
    partnerId: string,
    targetAmount: number,
  ): Promise<OpeningBalanceAdjustment>;
  reconciliationPreview(partner: PartnerRef): Promise<ReconciliationPreview>;
  /**
   * Is given the partner and not the plan, so what it allocates can differ from an earlier preview
   * if documents have changed since. Ask `reconciliationPreview` first, whose `canExecute` tells
   * whether it can run.
   */
  reconcilePartner(partner: PartnerRef): Promise<ReconciliationResult>;
  customerWechatBinding(input: WechatBindingInput): Promise<WechatBinding>;
}

export interface SettingsOperations {
  readSettings(): Promise<SettingsView>;
  /** Of this computer, so it doesn't wait for the server. */
  readDevicePreferences(): Promise<DevicePreferences>;
  /**
   * Answers the whole `SettingsView`, although `readDevicePreferences` answers the preferences
   * alone.
   */
  saveDevicePreferences(preferences: DevicePreferences): Promise<SettingsView>;
  updateTenantPrintSettings(settings: SystemPrintSettings): Promise<SettingsView>;
  updateTenantBaseUnitSettings(settings: BaseUnitInput): Promise<SettingsView>;
  updateTenantPackUnitSettings(settings: SwitchSettings): Promise<SettingsView>;
  updateShopPurchasePricingSettings(settings: PurchasePricingInput): Promise<SettingsView>;
  updateTenantSpecAxisLabelsSettings(labels: SpecAxisLabels): Promise<SettingsView>;
  /**
   * Answers the `BusinessSettings` that the event "settings-updated" also carries, not a
   * `SettingsView` like the other updates here.
   */
  updateBusinessOptions(input: BusinessOptionsInput): Promise<BusinessSettings>;
}

/**
 * Changes to staff and roles mostly answer the whole `OrgAdminData`, which can replace what is
 * shown. Adding a member and changing shops answer types of their own.
 */
export interface OrganisationOperations {
  readOrgAdmin(): Promise<OrgAdminData>;
  addStaffMember(input: StaffInput): Promise<AddedStaff>;
  updateStaffMember(input: { readonly id: string; readonly name: string }): Promise<OrgAdminData>;
  deleteStaffMember(id: string): Promise<OrgAdminData>;
  updateStaffShopRoles(input: {
    readonly id: string;
    readonly shopRoles: readonly ShopRole[];
  }): Promise<OrgAdminData>;
  createOrgRole(input: OrgRoleInput): Promise<OrgAdminData>;
  updateOrgRole(input: OrgRoleInput & { readonly id: string }): Promise<OrgAdminData>;
  deleteOrgRole(id: string): Promise<OrgAdminData>;
  createOrgShop(input: { readonly name: string }): Promise<ChangedShops>;
  updateOrgShop(input: { readonly id: string; readonly name: string }): Promise<ChangedShops>;
  readAccountServices(): Promise<AccountServices>;
  /** Accepting ends the session. */
  respondInvitation(answer: InvitationAnswer): Promise<readonly Invitation[]>;
}
