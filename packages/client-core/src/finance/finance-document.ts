/*
 * Looks up one money row by kind and id and throws the same error whether it is missing, deleted,
 * or outside the tenant or shop.
 */
import type { Database, RowOf } from '@marwinto/object-store';
import { Expense, Payment, Receipt, ValidationError } from '../database/index.ts';

type FinancialRow = RowOf<Receipt> | RowOf<Payment> | RowOf<Expense>;

const FINANCIAL_MODELS = { receipt: Receipt, payment: Payment, expense: Expense } as const;

/** A receipt, payment or expense of the tenant, and of the shop if one is given. */
export function readFinancialDocument(
  database: Database,
  kind: 'receipt' | 'payment' | 'expense',
  id: string,
  tenantId: string,
  shopId?: string,
): FinancialRow {
  // The own-property test keeps a kind such as 'toString' from resolving to something inherited.
  const model = Object.hasOwn(FINANCIAL_MODELS, kind) ? FINANCIAL_MODELS[kind] : undefined;
  const row = model && database.collection<Receipt | Payment | Expense>(model).findOptional(id)?.raw;
  // A row without a shop passes even when shopId is given.
  const isElsewhere = !!shopId && !!row?.shop_id && row.shop_id !== shopId;
  if (!row || row.is_deleted || row.tenant_id !== tenantId || isElsewhere) {
    throw new ValidationError('单据不存在或已删除');
  }
  return row;
}
