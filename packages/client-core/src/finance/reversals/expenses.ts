/*
 * Cancels an expense by adding a cancel flow built from the stored row. The permit comes first,
 * then one write transaction looks up the expense, refuses what can't be cancelled and writes the
 * flow. The caller supplies the number and the date; amount, type, payee and payment method are
 * read from the row.
 */
import { buildExpenseReverseBillNo } from '@marwinto/shared/documents';
import { EXPENSE_REVERSE_PREFIX } from '@marwinto/shared/vocabulary';
import { dbWriteTransaction, ValidationError } from '../../database/index.ts';
import { ManualOperations } from '../flow-builders/index.ts';
import { authorizeMoneyWrite, type MoneyAccess, type MoneyUser } from '../money-access.ts';
import { assertReverseBillNoAvailable, findExpense } from './guards.ts';

export interface ReverseExpenseParams extends MoneyUser {
  /**
   * Compared with the row's own number as it stands; no prefix is added or removed before the
   * lookup.
   */
  readonly billNo: string;
  readonly billDate?: Date | undefined;
}

export async function reverseExpense(
  { database, offlineWrites }: MoneyAccess,
  params: ReverseExpenseParams,
): Promise<void> {
  const { tenantId, shopId, operatedBy, billNo, billDate } = params;
  const permit = await offlineWrites.assertOfflineWriteAllowed('finance.expense.cancel');
  const reverseBillNo = buildExpenseReverseBillNo(billNo);
  await dbWriteTransaction(database, {
    read: () => {
      const expense = findExpense(database, tenantId, billNo, shopId);
      // The prefix test keeps a reversal from being reversed in turn, even if its amount were
      // positive.
      if (!expense || expense.amount <= 0 || expense.bill_no.startsWith(EXPENSE_REVERSE_PREFIX)) {
        throw new ValidationError('本门店未找到该费用单');
      }
      // Comes before the write so that a second cancel of the same expense stops here.
      assertReverseBillNoAvailable(database, 'expenses', tenantId, reverseBillNo);
      return expense;
    },
    authority: authorizeMoneyWrite(permit, params),
    // The builder gets the original number and the amount as stored, still positive; `action` is
    // what tells it that this is a cancel.
    writeSync: (expense, transaction) =>
      transaction.add(
        new ManualOperations(database).prepareExpenseMoneyFlow({
          tenantId,
          shopId,
          billNo,
          billDate,
          operatedBy,
          expenseType: expense.expense_type,
          amount: expense.amount,
          paymentMethod: expense.payment_method,
          payee: expense.payee,
          description: expense.description,
          action: 'cancel',
        }),
      ),
  });
}
