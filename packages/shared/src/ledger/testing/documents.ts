import type { LedgerLineItem } from '../detail-rows.ts';
import type { ExchangeLedgerInput } from '../exchange.ts';
import type { CompiledLedger } from '../rows.ts';
import type { SaleLedgerInput } from '../sale.ts';

export const pointsRules = {
  earnYuan: 1,
  earnPoints: 1,
  redeemPoints: 100,
  redeemYuan: 1,
  maxRedeemPercent: 20,
};

export function line(fields: Partial<LedgerLineItem> = {}): LedgerLineItem {
  return {
    productBusinessId: 'p1',
    productCode: 'A1',
    skuBusinessId: 's1',
    quantity: 1,
    unitPrice: 100,
    costPrice: 60,
    ...fields,
  };
}

const event = {
  tenantId: 't1',
  shopId: 'shop1',
  customerId: 'c1',
  customerName: '张三',
  billDate: new Date('2024-03-05T08:00:00Z'),
  operatedBy: 'u1',
  walkIn: false,
  retailEnabled: false,
  storedValueBalance: 0,
};

/** A wholesale sale of one piece for 100 yuan, on account. */
export function sale(fields: Partial<SaleLedgerInput> = {}): SaleLedgerInput {
  return {
    ...event,
    billNo: 'SO-1',
    paymentMethod: 'cash',
    items: [line()],
    effectivePointsEnabled: false,
    pointsSettings: pointsRules,
    availablePointsBefore: 0,
    ...fields,
  };
}

/** An exchange of nothing yet, under wholesale rules. */
export function exchange(fields: Partial<ExchangeLedgerInput> = {}): ExchangeLedgerInput {
  return {
    ...event,
    billNo: 'EX-1',
    paidAmount: 0,
    discountAmount: 0,
    returnItems: [],
    outItems: [],
    storedValueEverEnabled: false,
    hasOriginalOrder: true,
    pointsRefunded: 0,
    pointsClawback: 0,
    pointsEarned: 0,
    returnCreditAllocations: [],
    ...fields,
  };
}

/** The account rows and receipts of a ledger, reduced to the fields that the tests compare. */
export function bookedMoney({ arFlows, receipts }: Pick<CompiledLedger, 'arFlows' | 'receipts'>) {
  return {
    ar: arFlows.map(({ flowType, amount, referenceType, remark }) => [
      flowType,
      amount,
      referenceType,
      remark,
    ]),
    receipts: receipts.map(({ billNo, amount, referenceType, remark }) => [
      billNo,
      amount,
      referenceType,
      remark,
    ]),
  };
}
