/*
 * Does the office work around money and partners: receipts, payments, expenses, points, opening
 * balances, and the customers and suppliers themselves. Duties that need a partner or a bill look
 * for one in the till's tables and do nothing when there is none. Receipts, payments and expenses
 * go through submit, so the diary follows their outcome and a lost answer may lead to a
 * repetition; changes to partners, points and balances are sent once with clerk.do. Voids run
 * through voidBill, and corrected opening balances are noted in the diary by the id of their flow.
 */
import type { Clerk } from '../clerk.ts';
import { submit, voidBill } from './forms.ts';

const partner = (clerk: Clerk, table: 'customers' | 'suppliers') =>
  clerk.pick<{ id: string; name: string }>(`select id, name from ${table} where is_deleted = 0 order by id`);

/** A partner to settle with. A deleted one can still owe something: another till had sold to him, for example. */
const accountHolder = (clerk: Clerk, table: 'customers' | 'suppliers') =>
  clerk.pick<{ id: string }>(
    `select id from ${table} where is_deleted = 0 or id in (
      select partner_id from partner_account_balances where shop_id = ? and balance <> 0
    ) order by is_deleted desc, id`,
    clerk.till.scope.shopId,
  );

export async function receive(clerk: Clerk): Promise<void> {
  const customer = accountHolder(clerk, 'customers');
  if (!customer) return;
  // The upper limit is drawn first, so small sums prevail: half of the receipts stay within 60,
  // the others may reach 300. A retail till books the money as a top-up and never asks for
  // automatic allocation.
  await submit(clerk, 'receipts', 'createReceipt', (remark) => ({
    customerId: customer.id,
    amount: clerk.random.between(1, clerk.random.pick([60, 300])),
    clientRequestId: crypto.randomUUID(),
    remark,
    ...(clerk.till.isRetail ? { isStoredValueTopUp: true } : settling(clerk)),
  }));
}

/** Lets some money pay the oldest bills first, as many as it is enough for. */
const settling = ({ random }: Clerk) => ({ ...(random.chance(0.5) && { allocationMode: 'auto' as const }) });

/** Gives a customer points, or takes some away. */
export async function adjustPoints(clerk: Clerk): Promise<void> {
  const customer = partner(clerk, 'customers');
  if (!customer) return;
  // The remark is a fixed text, not one from the diary, because this action bypasses submit and is
  // not followed as a wanted bill.
  const fields = { customerId: customer.id, delta: clerk.random.pick([20, -10]), remark: '补登' };
  await clerk.do('adjustCustomerPoints', { ...fields, clientRequestId: crypto.randomUUID() });
}

export async function pay(clerk: Clerk): Promise<void> {
  const supplier = accountHolder(clerk, 'suppliers');
  if (!supplier) return;
  await submit(clerk, 'payments', 'createPayment', (remark) => ({
    supplierId: supplier.id,
    amount: clerk.random.between(1, 60),
    clientRequestId: crypto.randomUUID(),
    remark,
    ...settling(clerk),
  }));
}

export async function spend(clerk: Clerk): Promise<void> {
  // An expense carries the diary's remark in its description. When submit repeats the form with a
  // change, the amount becomes 6 instead of 5.
  await submit(clerk, 'expenses', 'createExpense', (description) => ({
    expenseType: 'other',
    amount: 5,
    clientRequestId: crypto.randomUUID(),
    description,
  }));
}

/**
 * The keys must equal the tableName values in the query of voidMoney, which looks up the action by
 * them.
 */
const MONEY_VOIDS = {
  receipts: 'voidReceiptDoc',
  payments: 'voidPaymentDoc',
  expenses: 'voidExpenseDoc',
} as const;

export async function voidMoney(clerk: Clerk): Promise<void> {
  // Receipts and payments lose the first four characters of their number, so RCT-RC-7 becomes
  // RC-7, the same short form that voidBill notes for receipts voided along with a sale. Expenses
  // keep theirs whole.
  const bill = clerk.pick<{ billNo: string; tableName: keyof typeof MONEY_VOIDS }>(
    `select * from (
      select substr(bill_no, 5) as billNo, 'receipts' as tableName, shop_id from receipts where bill_no like 'RCT-RC-%'
      union all select substr(bill_no, 5), 'payments', shop_id from payments where bill_no like 'PMT-PM-%'
      union all select bill_no, 'expenses', shop_id from expenses where amount > 0
    ) where shop_id = ? order by billNo`,
    clerk.till.scope.shopId,
  );
  if (bill) await voidBill(clerk, bill.tableName, MONEY_VOIDS[bill.tableName], bill.billNo);
}

/** Phones that several people enter, each for a customer of his own. */
const PHONES = ['13911110001', '13911110002', '13911110003', '13911110004'];
/**
 * Few enough that partners soon share a name. The last one is also given to the supplier that
 * stockUp creates.
 */
const NAMES = ['王芳', '李雷', '赵敏', '钱多多', '孙厂'];

export async function savePartner(clerk: Clerk): Promise<void> {
  const { random } = clerk;
  const partnerType = random.chance(0.7) ? 'customer' : 'supplier';
  // Stays undefined when the table is empty too, and then a new partner is created instead of an
  // old one changed.
  const known = random.chance(0.4)
    ? partner(clerk, partnerType === 'customer' ? 'customers' : 'suppliers')
    : undefined;
  // Name and phone are drawn afresh even for a known partner, so a change can rename him. Only a
  // new partner can get an opening amount.
  await clerk.do('savePartner', {
    partnerType,
    name: random.pick(NAMES),
    phone: random.pick(PHONES),
    ...(known && { id: known.id }),
    ...(!known && random.chance(0.3) && { openingAmount: 100 }),
  });
}

export async function deletePartner(clerk: Clerk): Promise<void> {
  const partnerType = clerk.random.chance(0.7) ? 'customer' : 'supplier';
  const known = partner(clerk, partnerType === 'customer' ? 'customers' : 'suppliers');
  if (known) await clerk.do('deletePartner', partnerType, known.id);
}

export async function adjustOpeningBalance(clerk: Clerk): Promise<void> {
  const partnerType = clerk.random.chance(0.6) ? 'customer' : 'supplier';
  const known = partner(clerk, partnerType === 'customer' ? 'customers' : 'suppliers');
  if (!known) return;
  const targetAmount = clerk.random.between(0, 5) * 10;
  const attempt = await clerk.do('adjustPartnerOpeningBalance', partnerType, known.id, targetAmount);
  if (attempt.kind !== 'done') return;
  const { name, rows } = clerk.till;
  // The flow's id is looked up, not taken from the answer: the newest correction of this partner
  // by rowid. It has to be read right after the adjustment, before another one for the same
  // partner follows.
  const [flow] = rows<{ id: string }>(
    `select id from partner_ar_flows where partner_id = ? and reference_type = 'opening_balance_correction'
     order by rowid desc limit 1`,
    known.id,
  );
  if (flow) clerk.diary.adjustments.push({ till: name, flowId: flow.id });
}

/** Lets what a partner has paid settle the bills that are open. */
export async function reconcile(clerk: Clerk): Promise<void> {
  // Uses accountHolder, so a deleted partner whose balance is not zero can still be settled.
  const partnerType = clerk.random.chance(0.7) ? 'customer' : 'supplier';
  const known = accountHolder(clerk, partnerType === 'customer' ? 'customers' : 'suppliers');
  if (known) await clerk.do('reconcilePartner', { partnerType, partnerId: known.id });
}
