/*
 * Offers receipts, top-ups, reversals, prepared money flows and balance queries on one object. It
 * holds the database, the offline write policy and the optional online client, and passes itself
 * as `MoneyAccess` to the functions that create and reverse receipts, payments, expenses and
 * deposits. The methods ending in `MoneyFlow` go to builder objects instead and return models at
 * once, without a promise. Balances and settlements are read straight from the database. The class
 * keeps no state beyond what the constructor sets.
 */
import type { Database, Model } from '@marwinto/object-store';
import type { CustomerSettlementTotals, SupplierSettlementTotals } from '@marwinto/shared/finance';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import type { dbWriteTransaction, Receipt } from '../database/index.ts';
import {
  type CashierScope,
  type DomainWriteSpec,
  type OnlineTradeCommandClient,
  requireOnlineTrade,
  resolveDomainTransactionWriter,
} from '../trading/index.ts';
import {
  DepositOperations,
  type ManualOperations,
  type PurchaseFlowOperations,
} from './flow-builders/index.ts';
import type { MoneyAccess } from './money-access.ts';
import { queryCustomerSettlement, querySupplierSettlement, queryWalletBalances } from './partner-funds.ts';
import {
  type ReplayPaymentReversalParams,
  type ReplayReceiptReversalParams,
  type ReverseDepositParams,
  type ReverseExpenseParams,
  type ReversePaymentParams,
  type ReverseReceiptParams,
  reconcileReverseManualPayment,
  reconcileReverseManualReceipt,
  reverseDeposit,
  reverseExpense,
  reverseManualPayment,
  reverseManualReceipt,
  reverseReceiptForSalesVoid,
  type SalesVoidReceiptParams,
} from './reversals/index.ts';
import type { ReceiptParams } from './settlement-params.ts';
import { type AcceptedTopUp, createStandaloneReceipt, type ReceiptIntent } from './standalone-receipts.ts';
import { type ParamsOf, ValidatedFlows } from './validated-flows.ts';

/** All money moves through here. Methods that prepare rows leave the write to the caller; the others have written it. */
export class MoneyFlowService extends ValidatedFlows implements MoneyAccess {
  /**
   * These three fields are public because `MoneyAccess` asks for them: the functions that receive
   * `this` read their services from here.
   */
  readonly database: Database;
  readonly offlineWrites: MoneyAccess['offlineWrites'];
  readonly onlineTrade: MoneyAccess['onlineTrade'];
  /**
   * The deposit builder is created here, while `purchaseOps` and `manualOps`, used further down,
   * come from the base class.
   */
  private readonly depositOps: DepositOperations;

  /**
   * The base class gets only the database; the policy and the online client are kept on this
   * class.
   */
  constructor({ database, offlineWrites, onlineTrade }: MoneyAccess) {
    super(database);
    this.database = database;
    this.offlineWrites = offlineWrites;
    this.onlineTrade = onlineTrade;
    this.depositOps = new DepositOperations(database);
  }

  /**
   * Inside the body the name means the imported function, not this method, so the call doesn't
   * recurse. The return type leaves out undefined, so callers needn't check for an absent client.
   */
  requireOnlineTrade(): OnlineTradeCommandClient {
    return requireOnlineTrade(this);
  }

  /** The local writer, unless the movement is the server's. */
  resolveWriteTransaction(
    spec: DomainWriteSpec,
    scope: CashierScope,
    input?: { readonly billNo?: string | null | undefined },
  ): Promise<typeof dbWriteTransaction> {
    // The result has the type of `dbWriteTransaction` whichever side handles the movement, so
    // callers run their write in the same way. `onlineTrade` may be undefined here, as in a shop
    // that doesn't trade through the server.
    return resolveDomainTransactionWriter({ spec, scope, input, onlineTrade: this.onlineTrade });
  }

  /**
   * The result is either a receipt or an accepted top-up, so callers must tell the two apart
   * before they read receipt fields.
   */
  createStandaloneReceipt(
    params: ReceiptParams & { readonly receiptIntent?: ReceiptIntent | undefined },
  ): Promise<Receipt | AcceptedTopUp> {
    return createStandaloneReceipt(this, params);
  }

  /**
   * The intent comes after the spread, so it wins even if the object passed in happens to carry
   * another one.
   */
  createStoredValueTopUp(params: ReceiptParams): Promise<Receipt | AcceptedTopUp> {
    return this.createStandaloneReceipt({ ...params, receiptIntent: 'stored_value_top_up' });
  }

  reverseManualReceipt(params: ReverseReceiptParams): Promise<void> {
    return reverseManualReceipt(this, params);
  }

  /**
   * The replay variants take parameter types of their own, so they can't simply be swapped with
   * the plain reversals.
   */
  reconcileReverseManualReceipt(params: ReplayReceiptReversalParams): Promise<void> {
    return reconcileReverseManualReceipt(this, params);
  }

  /**
   * Unlike `reverseManualReceipt`, this belongs to the voiding of a sale and takes that
   * operation's parameters.
   */
  reverseReceiptForSalesVoid(params: SalesVoidReceiptParams): Promise<void> {
    return reverseReceiptForSalesVoid(this, params);
  }

  reverseManualPayment(params: ReversePaymentParams): Promise<void> {
    return reverseManualPayment(this, params);
  }

  reconcileReverseManualPayment(params: ReplayPaymentReversalParams): Promise<void> {
    return reconcileReverseManualPayment(this, params);
  }

  reverseExpense(params: ReverseExpenseParams): Promise<void> {
    return reverseExpense(this, params);
  }

  reverseDeposit(params: ReverseDepositParams): Promise<void> {
    return reverseDeposit(this, params);
  }

  /**
   * `ParamsOf` takes the parameter type from the builder's method, so a change there shows up here
   * without a second definition to keep in step. The other flow methods below do the same.
   */
  purchaseReturnMoneyFlow(
    params: ParamsOf<PurchaseFlowOperations['preparePurchaseReturnMoneyFlow']>,
  ): Model[] {
    return this.purchaseOps.preparePurchaseReturnMoneyFlow(params);
  }

  /**
   * This is the only flow method that uses the builder owned by this class.
   */
  depositMoneyFlow(params: ParamsOf<DepositOperations['prepareDepositMoneyFlow']>): Model[] {
    return this.depositOps.prepareDepositMoneyFlow(params);
  }

  balanceConsumeMoneyFlow(params: ParamsOf<ManualOperations['prepareBalanceConsumeMoneyFlow']>): Model[] {
    return this.manualOps.prepareBalanceConsumeMoneyFlow(params);
  }

  balanceRefundMoneyFlow(params: ParamsOf<ManualOperations['prepareBalanceRefundMoneyFlow']>): Model[] {
    return this.manualOps.prepareBalanceRefundMoneyFlow(params);
  }

  /**
   * Like its neighbours it returns an array, because one movement may need several rows. They
   * belong in the same transaction, or the books would hold only part of it.
   */
  balanceAdjustMoneyFlow(params: ParamsOf<ManualOperations['prepareBalanceAdjustMoneyFlow']>): Model[] {
    return this.manualOps.prepareBalanceAdjustMoneyFlow(params);
  }

  /** The partner's balance in yuan, over all shops. */
  getBalance(tenantId: string, partnerId: string, partnerType: PartnerType): number {
    // Asks for a batch of one. A partner who isn't in the resulting map has a balance of 0, not an
    // error.
    return this.getBalances(tenantId, [partnerId], partnerType).get(partnerId) ?? 0;
  }

  /**
   * For a list of partners, call this once instead of `getBalance` in a loop, which would start a
   * query for each. Read a missing entry as 0, as `getBalance` does.
   */
  getBalances(
    tenantId: string,
    partnerIds: readonly string[],
    partnerType: PartnerType,
  ): Map<string, number> {
    return queryWalletBalances(this.database, tenantId, partnerIds, partnerType);
  }

  /**
   * Settlement totals can be narrowed to one shop, which the balances above can't.
   */
  getCustomerSettlement(tenantId: string, customerId: string, shopId?: string): CustomerSettlementTotals {
    return queryCustomerSettlement(this.database, tenantId, customerId, shopId);
  }

  getSupplierSettlement(tenantId: string, supplierId: string, shopId?: string): SupplierSettlementTotals {
    return querySupplierSettlement(this.database, tenantId, supplierId, shopId);
  }
}
