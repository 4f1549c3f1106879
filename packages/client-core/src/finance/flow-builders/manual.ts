/*
 * Prepares the rows of expenses and of movements on a partner's wallet. An expense is one row
 * without a flow, and an adjustment is one wallet flow without a receipt or payment. Paying from
 * the wallet and refunding into it share a private method, which pairs a receipt or payment with a
 * wallet flow of the opposite sign.
 */
import type { Model } from '@marwinto/object-store';
import { buildExpenseReverseBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD, resolveReversibleWalletFlow, withCancel } from '@marwinto/shared/finance';
import { STORED_VALUE_METHOD } from '@marwinto/shared/retail';
import { Expense } from '../../database/index.ts';
import { prepareNewRow } from '../../documents/index.ts';
import { BaseFlowOperations } from './base.ts';
import type { With } from './params.ts';

type WalletMovement = With<'partnerType' | 'partnerId' | 'amount' | 'referenceType'>;

export class ManualOperations extends BaseFlowOperations {
  prepareExpenseMoneyFlow(params: With<'expenseType' | 'amount'>): Model[] {
    const { action, occurredAt } = this.eventOf(params);
    // A cancellation is a row of its own with a reversed bill number: an expense of 9 under B-1 is
    // taken back by -9 under REV-B-1.
    const expense = prepareNewRow(this.database, Expense, {
      tenantId: params.tenantId,
      shopId: params.shopId,
      billNo: action === 'cancel' ? buildExpenseReverseBillNo(params.billNo) : params.billNo,
      expenseDate: occurredAt,
      expenseType: params.expenseType,
      amount: withCancel(params.amount, action),
      paymentMethod: params.paymentMethod || DEFAULT_PAYMENT_METHOD,
      payee: params.payee ?? '',
      description: params.description ?? '',
    });
    return [expense];
  }

  /** Pays a document from the partner's wallet. */
  prepareBalanceConsumeMoneyFlow(params: WalletMovement): Model[] {
    // Paying 40 gives a settlement of 40 and a wallet flow of -40.
    return this.prepareWalletMovement(params, {
      flowType: 'consume',
      sign: 1,
      settlementRemark: params.partnerType === 'customer' ? '余额消费' : '余额抵扣',
      walletRemark: '余额消费',
    });
  }

  /** Puts the partner's refund into his wallet. */
  prepareBalanceRefundMoneyFlow(params: WalletMovement): Model[] {
    // Refunding 40 gives a settlement of -40 and a wallet flow of 40.
    return this.prepareWalletMovement(params, {
      flowType: 'refund_in',
      sign: -1,
      settlementRemark: params.partnerType === 'customer' ? '退款转储值' : '退款转预付',
      walletRemark: '退款转入余额',
    });
  }

  /**
   * The caller's sign gives the direction, and a cancellation flips it: 15 becomes -15. The
   * reference type stays as the caller gave it.
   */
  prepareBalanceAdjustMoneyFlow(params: WalletMovement): Model[] {
    const { partnerType, partnerId, referenceType } = params;
    const event = this.eventOf(params);
    const flow = this.walletFlowOf(
      params,
      event,
      { partnerType, partnerId },
      {
        flowType: 'adjust',
        amount: withCancel(params.amount, event.action),
        referenceType,
        remark: params.remark || '余额调整',
      },
    );
    return [flow];
  }

  private prepareWalletMovement(
    params: WalletMovement,
    movement: {
      readonly flowType: 'consume' | 'refund_in';
      /** The sign of the amount on the receipt or payment. */
      readonly sign: 1 | -1;
      readonly settlementRemark: string;
      readonly walletRemark: string;
    },
  ): Model[] {
    const { partnerType, partnerId, referenceType } = params;
    const event = this.eventOf(params);
    // The movement's sign applies first and the cancellation second, so a cancelled refund of 40
    // goes from -40 back to 40. The stored value method replaces whatever method the params name.
    const settlement = this.partnerSettlementOf(params, event, {
      paidAmount: withCancel(params.amount * movement.sign, event.action),
      remark: params.remark || movement.settlementRemark,
      partnerName: partnerType === 'customer' ? params.customerName : params.supplierName,
      paymentMethod: STORED_VALUE_METHOD,
    });
    // Gets the amount without the movement's sign, because resolveReversibleWalletFlow derives
    // type and sign from the movement and the action.
    const wallet = this.walletFlowOf(
      params,
      event,
      { partnerType, partnerId },
      {
        ...resolveReversibleWalletFlow(movement.flowType, event.action, params.amount),
        referenceType,
        remark: params.remark || movement.walletRemark,
      },
    );
    return [settlement, wallet];
  }
}
