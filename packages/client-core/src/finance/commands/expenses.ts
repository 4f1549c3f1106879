import type { Database } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import { buildExpenseReverseBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { EXPENSE_REVERSE_PREFIX } from '@marwinto/shared/vocabulary';
import { dbWriter, ValidationError } from '../../database/index.ts';
import { drawBillNo } from '../../trading/index.ts';
import { authorizeMoneyWrite } from '../money-access.ts';
import type { MoneyFlowService } from '../money-flow-service.ts';
import { findExpense } from '../reversals/index.ts';
import type { MoneyParams } from '../settlement-params.ts';
import { type FinanceRuntime, type FinanceScope, isPositiveAmount, trimmed, userOf } from './access.ts';
import type { MoneyCommand } from './inputs.ts';

export interface ExpenseCommand extends MoneyCommand {
  readonly expenseType: string;
  readonly payee?: string | undefined;
  readonly description?: string | undefined;
}

export interface ExpenseParams extends MoneyParams {
  readonly expenseType: string;
  readonly payee?: string | undefined;
  readonly description?: string | undefined;
}

export async function createExpenseAdmin(
  database: Database,
  scope: FinanceScope,
  input: ExpenseCommand,
  { money }: Pick<FinanceRuntime, 'money'>,
): Promise<{ readonly billNo: string }> {
  if (!matchesPermission(scope.permissions, 'sales.expense'))
    throw new ValidationError('当前账号无权登记费用');
  const expenseType = trimmed(input.expenseType);
  if (!expenseType) throw new ValidationError('请选择或填写费用类型');
  if (!isPositiveAmount(input.amount)) throw new ValidationError('请填写正数费用金额');

  const billNo = trimmed(input.billNo) ?? drawBillNo(database, scope.tenantId, 'createExpense');
  await createExpense(database, money, {
    ...userOf(scope),
    billNo,
    expenseType,
    amount: input.amount,
    paymentMethod: input.paymentMethod || DEFAULT_PAYMENT_METHOD,
    payee: trimmed(input.payee),
    description: trimmed(input.description),
    billDate: new Date(),
  });
  return { billNo };
}

export async function createExpense(
  database: Database,
  money: MoneyFlowService,
  params: ExpenseParams,
): Promise<void> {
  const permit = await money.offlineWrites.assertOfflineWriteAllowed('finance.expense.create');
  const prepare = () => ({ ops: money.expenseMoneyFlow(params), result: undefined });
  await dbWriter(database, prepare, authorizeMoneyWrite(permit, params));
}

export async function voidExpenseAdmin(
  database: Database,
  scope: FinanceScope,
  billNo: string,
  { money }: Pick<FinanceRuntime, 'money'>,
): Promise<void> {
  const { tenantId, shopId, permissions } = scope;
  if (!matchesPermission(permissions, 'sales.expense')) throw new ValidationError('当前账号无权作废费用单');
  const expense = findExpense(database, tenantId, billNo, shopId);
  if (!expense || billNo.startsWith(EXPENSE_REVERSE_PREFIX) || expense.amount <= 0) {
    throw new ValidationError('本门店未找到该费用单');
  }
  if (findExpense(database, tenantId, buildExpenseReverseBillNo(billNo), shopId)) {
    throw new ValidationError('该费用单已作废');
  }
  if (expense._status !== 'synced') throw new ValidationError('仅支持作废已同步的费用单');
  await money.reverseExpense({ ...userOf(scope), billNo });
}
