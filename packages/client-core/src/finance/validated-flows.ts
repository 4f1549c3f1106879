import type { Database, Model } from '@marwinto/object-store';
import { retailSettlementAmounts } from '@marwinto/shared/retail';
import {
  assertExpenseForPersistence,
  assertPaymentForPersistence,
  assertReceiptForPersistence,
} from '@marwinto/shared/validation';
import {
  ManualOperations,
  type MoneyFlowParams,
  PurchaseFlowOperations,
  SalesFlowOperations,
} from './flow-builders/index.ts';

/** Prepares the rows of money movements, and throws on invalid values before any row exists. */
export class ValidatedFlows {
  protected readonly salesOps: SalesFlowOperations;
  protected readonly purchaseOps: PurchaseFlowOperations;
  protected readonly manualOps: ManualOperations;

  constructor(database: Database) {
    this.salesOps = new SalesFlowOperations(database);
    this.purchaseOps = new PurchaseFlowOperations(database);
    this.manualOps = new ManualOperations(database);
  }

  purchaseMoneyFlow(params: ParamsOf<PurchaseFlowOperations['preparePurchaseMoneyFlow']>): Model[] {
    const { paidAmount: amount = 0 } = params;
    if (amount > 0) assertPaymentForPersistence({ ...params, amount });
    return this.purchaseOps.preparePurchaseMoneyFlow(params);
  }

  saleMoneyFlow(params: ParamsOf<SalesFlowOperations['prepareSaleMoneyFlow']>): Model[] {
    return this.salesOps.prepareSaleMoneyFlow(withExternalPayment(params, params.finalAmount));
  }

  salesExchangeMoneyFlow(params: ParamsOf<SalesFlowOperations['prepareSalesExchangeMoneyFlow']>): Model[] {
    return this.salesOps.prepareSalesExchangeMoneyFlow(withExternalPayment(params, params.netAmount));
  }

  manualReceiptMoneyFlow(params: ParamsOf<SalesFlowOperations['prepareManualReceiptMoneyFlow']>): Model[] {
    assertReceiptForPersistence(params);
    return this.salesOps.prepareManualReceiptMoneyFlow(params);
  }

  manualPaymentMoneyFlow(params: ParamsOf<PurchaseFlowOperations['prepareManualPaymentMoneyFlow']>): Model[] {
    assertPaymentForPersistence(params);
    return this.purchaseOps.prepareManualPaymentMoneyFlow(params);
  }

  prepareLinkedReceiptFinancialOps(
    params: ParamsOf<SalesFlowOperations['prepareLinkedReceiptFinancialOps']>,
  ): Model[] {
    assertReceiptForPersistence(params);
    return this.salesOps.prepareLinkedReceiptFinancialOps(params);
  }

  prepareLinkedPaymentFinancialOps(
    params: ParamsOf<PurchaseFlowOperations['prepareLinkedPaymentFinancialOps']>,
  ): Model[] {
    assertPaymentForPersistence(params);
    return this.purchaseOps.prepareLinkedPaymentFinancialOps(params);
  }

  expenseMoneyFlow(params: ParamsOf<ManualOperations['prepareExpenseMoneyFlow']>): Model[] {
    assertExpenseForPersistence(params);
    return this.manualOps.prepareExpenseMoneyFlow(params);
  }
}

export type ParamsOf<Operation extends (params: never) => unknown> = Parameters<Operation>[0];

/** Stored value pays without money, so only the rest is received. */
function withExternalPayment<Params extends MoneyFlowParams>(params: Params, total: number): Params {
  const { paidAmount = 0, paymentMethod } = params;
  const { externalAmount: amount } = retailSettlementAmounts(total, paidAmount, paymentMethod);
  if (amount > 0) assertReceiptForPersistence({ ...params, amount });
  return { ...params, paidAmount: amount };
}
