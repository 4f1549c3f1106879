import type { Database } from '@marwinto/object-store';
import type { FinanceReceipt } from '@marwinto/shared/bridge';
import { ValidationError } from '../../database/index.ts';
import { executeCommandAttempt, type IsExternallyPending } from '../../trading/index.ts';
import { type FinanceRuntime, type FinanceScope, trimmed } from './access.ts';
import { createExpenseAdmin, type ExpenseCommand, voidExpenseAdmin } from './expenses.ts';
import { createPaymentAdmin, type PaymentCommand, voidPaymentAdmin } from './payments.ts';
import { createReceiptAdmin, type ReceiptCommand, voidReceiptAdmin } from './receipts.ts';

export type FinanceWriteAction =
  | { readonly kind: 'createReceipt'; readonly input: ReceiptCommand }
  | { readonly kind: 'createPayment'; readonly input: PaymentCommand }
  | { readonly kind: 'createExpense'; readonly input: ExpenseCommand }
  | { readonly kind: 'voidReceiptDoc' | 'voidPaymentDoc' | 'voidExpenseDoc'; readonly billNo: string };

type CreateAction = Extract<FinanceWriteAction, { readonly input: unknown }>;
type VoidAction = Exclude<FinanceWriteAction, CreateAction>;

interface Desk {
  readonly database: Database;
  readonly scope: FinanceScope;
  readonly runtime: FinanceRuntime;
  readonly isExternallyPending?: IsExternallyPending | undefined;
}

/** Runs a command of the finance desk. What a form sends twice is booked once. */
export async function executeFinanceWriteCommand(
  database: Database,
  scope: FinanceScope,
  action: FinanceWriteAction,
  runtime: FinanceRuntime,
  options: Pick<Desk, 'isExternallyPending'> = {},
): Promise<FinanceReceipt> {
  const desk = { ...options, database, scope, runtime };
  const { kind } = action;
  if (!('input' in action)) {
    await voidDocument(desk, action);
    return { action: kind, billNo: action.billNo, committedAt: Date.now() };
  }
  const { billNo } = await createDocument(desk, action);
  const clientRequestId = trimmed(action.input.clientRequestId);
  return {
    action: kind,
    billNo,
    ...(clientRequestId !== undefined && { clientRequestId }),
    committedAt: Date.now(),
  };
}

function createDocument(desk: Desk, action: CreateAction): Promise<{ readonly billNo: string }> {
  const { database, scope, runtime, isExternallyPending } = desk;
  switch (action.kind) {
    case 'createReceipt': {
      const { input } = action;
      const create = async (billNo: string) => {
        if (input.linkedOrders?.length) throw new ValidationError('请使用自动核销，或在单据详情收款');
        const isAutomatic = !input.documentTarget && !input.isStoredValueTopUp;
        const command = { ...input, billNo, ...(isAutomatic && { allocationMode: 'auto' as const }) };
        return createReceiptAdmin(database, scope, command, runtime);
      };
      return executeCommandAttempt(database, scope, action.kind, input, create, { isExternallyPending });
    }
    case 'createPayment': {
      const { input } = action;
      const create = async (billNo: string) => {
        if (input.linkedOrders?.length) throw new ValidationError('请使用自动核销，或在单据详情付款');
        const command = {
          ...input,
          billNo,
          ...(!input.documentTarget && { allocationMode: 'auto' as const }),
        };
        return createPaymentAdmin(database, scope, command, runtime);
      };
      return executeCommandAttempt(database, scope, action.kind, input, create);
    }
    case 'createExpense': {
      const { input } = action;
      const create = (billNo: string) => createExpenseAdmin(database, scope, { ...input, billNo }, runtime);
      return executeCommandAttempt(database, scope, action.kind, input, create);
    }
  }
}

function voidDocument({ database, scope, runtime }: Desk, { kind, billNo }: VoidAction): Promise<void> {
  switch (kind) {
    case 'voidReceiptDoc':
      return voidReceiptAdmin(database, scope, billNo, runtime);
    case 'voidPaymentDoc':
      return voidPaymentAdmin(database, scope, billNo, runtime);
    case 'voidExpenseDoc':
      return voidExpenseAdmin(database, scope, billNo, runtime);
  }
}
