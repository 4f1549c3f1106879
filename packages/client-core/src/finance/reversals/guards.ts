/*
 * Finds money documents by number and refuses a second reversal of the same one. The finders for
 * receipts, payments and expenses share `findMoneyRow`, and the guards build on it too: they look
 * for a row that already carries the reverse number and throw if there is one. They only read, so
 * they have to run before the reversal is added.
 */
import {
  type AnyRow,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type RowOf,
  take,
} from '@marwinto/object-store';
import { buildPaymentBillNo, buildReceiptBillNo } from '@marwinto/shared/documents';
import { type PartnerType, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { Expense, PartnerWalletFlow, Payment, Receipt, ValidationError } from '../../database/index.ts';

/**
 * The columns that `findMoneyRow` filters by; a model needs all of them to be searched this way.
 */
type MoneyRow = AnyRow & { tenant_id: string; shop_id: string; bill_no: string; is_deleted: boolean };

const MONEY_MODELS = { receipts: Receipt, payments: Payment, expenses: Expense } as const;

/**
 * Expects the number without its prefix and adds the prefix itself. Without a `shopId` it searches
 * the whole tenant.
 */
export function findReceiptBySourceBillNo(
  database: Database,
  tenantId: string,
  sourceBillNo: string,
  shopId?: string,
): RowOf<Receipt> | null {
  return findMoneyRow(database, Receipt, tenantId, buildReceiptBillNo(sourceBillNo), shopId);
}

export function findPaymentBySourceBillNo(
  database: Database,
  tenantId: string,
  sourceBillNo: string,
  shopId?: string,
): RowOf<Payment> | null {
  return findMoneyRow(database, Payment, tenantId, buildPaymentBillNo(sourceBillNo), shopId);
}

export function findExpense(
  database: Database,
  tenantId: string,
  billNo: string,
  shopId: string,
): RowOf<Expense> | null {
  return findMoneyRow(database, Expense, tenantId, billNo, shopId);
}

/** `billNo` is the number of the row itself, with its prefix. */
export function findMoneyRow<M extends Model<MoneyRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  billNo: string,
  shopId?: string,
): RowOf<M> | null {
  // Rows marked as deleted don't count, neither as a document to reverse nor as a reversal that
  // takes up its number.
  return database
    .collection(model)
    .query(
      eq('tenant_id', tenantId),
      eq('bill_no', billNo),
      eq('is_deleted', false),
      ...(shopId ? [eq('shop_id', shopId)] : []),
      take(1),
    )
    .firstRow();
}

/** Every device gives the reversal of a document the same number, so a taken number means that it is done. */
export function assertReverseBillNoAvailable(
  database: Database,
  table: keyof typeof MONEY_MODELS,
  tenantId: string,
  reverseBillNo: string,
): void {
  // No shop is passed, so a reversal that was booked in another shop of the tenant also counts as
  // taken.
  if (findMoneyRow<Receipt | Payment | Expense>(database, MONEY_MODELS[table], tenantId, reverseBillNo)) {
    throw new ValidationError(`该单据已作废：${reverseBillNo}`);
  }
}

/**
 * Checks two traces of a cancel, since a deposit that was only credited leaves no receipt or
 * payment. For that one the bill number stays free after the cancel, and the wallet flow is the
 * only sign of it.
 */
export function assertDepositCancelAvailable({
  database,
  tenantId,
  partnerType,
  partnerId,
  billNo,
  reverseBillNo,
}: {
  readonly database: Database;
  readonly tenantId: string;
  readonly partnerType: PartnerType;
  readonly partnerId: string;
  readonly billNo: string;
  readonly reverseBillNo: string;
}): void {
  const table = partnerType === 'customer' ? 'receipts' : 'payments';
  assertReverseBillNoAvailable(database, table, tenantId, reverseBillNo);
  // The cancelling flow keeps the deposit's own number in `reference_no` and differs by its
  // reference type, hence the search by `billNo` and not by `reverseBillNo`.
  const cancelled = database
    .collection(PartnerWalletFlow)
    .query(
      eq('tenant_id', tenantId),
      eq('partner_id', partnerId),
      eq('reference_no', billNo),
      eq('reference_type', REFERENCE_TYPES.DEPOSIT_CANCELLATION),
      eq('is_deleted', false),
      take(1),
    )
    .firstRow();
  if (cancelled) throw new ValidationError(`该储值已作废：${billNo}`);
}
