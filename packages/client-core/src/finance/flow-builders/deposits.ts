/*
 * Books a deposit of a partner as a wallet flow over paid amount plus bonus, preceded by a receipt
 * or payment over the paid amount alone.
 */
import type { Model } from '@marwinto/object-store';
import { cancelAwareRefType, resolveReversibleWalletFlow, withCancel } from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { BaseFlowOperations } from './base.ts';
import type { With } from './params.ts';

export class DepositOperations extends BaseFlowOperations {
  /** The wallet grows by the paid amount and the bonus together. */
  prepareDepositMoneyFlow(params: With<'partnerType' | 'partnerId'>): Model[] {
    const { partnerType, partnerId, depositAmount = 0, creditAmount = 0 } = params;
    const event = this.eventOf(params);
    const referenceType = cancelAwareRefType(REFERENCE_TYPES.DEPOSIT, event.action);
    const paidAmount = withCancel(depositAmount, event.action);
    // Cancelling 100 paid with 20 bonus gives an adjust flow of -120, whose parts are -100 and
    // -20.
    const wallet = this.walletFlowOf(
      params,
      event,
      { partnerType, partnerId },
      {
        ...resolveReversibleWalletFlow('deposit', event.action, safeAdd(depositAmount, creditAmount)),
        depositAmount: paidAmount,
        creditAmount: withCancel(creditAmount, event.action),
        referenceType,
        remark: params.remark || (partnerType === 'customer' ? '客户充值' : '供应商预付'),
      },
    );
    // A deposit that consists only of a bonus moves no money, so it gets no receipt or payment.
    if (depositAmount === 0) return [wallet];
    // The default remark goes to the wallet flow only; the settlement keeps the user's remark or
    // none.
    const settlement = this.partnerSettlementOf({ ...params, referenceType }, event, {
      paidAmount,
      remark: params.remark ?? '',
      partnerName: params.partnerName,
    });
    return [settlement, wallet];
  }
}
