import { REOPENED_REMARK_START } from '@marwinto/shared/finance';
import { EXPENSE_REVERSE_PREFIX, PAYMENT_PREFIXES, RECEIPT_PREFIXES } from '@marwinto/shared/vocabulary';
import { VOID_BILLS } from './books.ts';
import type { BillApart, Diary, VoidedBill, WantedBill } from './diary.ts';
import type { Till } from './till.ts';

/** The table whose bills a till may give up by itself, when pulled movements don't fit what was counted. */
const GIVEN_UP_HERE = 'inventory_checks';

/** The prefixes of the numbers of money, and of what takes it back. */
const MONEY_PREFIXES = {
  receipts: RECEIPT_PREFIXES,
  payments: PAYMENT_PREFIXES,
  expenses: { create: '', cancel: EXPENSE_REVERSE_PREFIX },
} as const;

const isMoney = (table: string): table is keyof typeof MONEY_PREFIXES => table in MONEY_PREFIXES;

/** Finds bills, voids and adjustments that somebody was told of and that don't stand, unless he was told so. */
export function brokenPromises(tills: readonly Till[], diary: Diary): string[] {
  const tillOf = ({ till }: { readonly till: string }) => tills.find(({ name }) => name === till) as Till;
  return [
    ...diary.bills.flatMap((bill) => faultOfBill(tillOf(bill), bill, diary) ?? []),
    ...diary.voids.flatMap((voided) => faultOfVoid(tillOf(voided), voided, diary) ?? []),
    ...diary.adjustments.flatMap((made) => faultOfAdjustment(tillOf(made), made.flowId) ?? []),
    ...diary.apart.flatMap((bill) => faultOfIdentity(tillOf(bill), bill, diary) ?? []),
    ...tills
      .slice(0, 1)
      .flatMap((till) => [
        ...replacedTwice(till, tills, 'sales_orders'),
        ...replacedTwice(till, tills, 'purchase_orders'),
      ]),
  ];
}

/** Finds voided bills whose place two others have taken, so that their goods are sold or bought twice. */
function replacedTwice(till: Till, tills: readonly Till[], table: string): string[] {
  const found = till.rows<{ mark: string; billNos: string }>(
    `select substr(remark, 1, instr(remark, '）')) as mark, group_concat(bill_no) as billNos from ${table}
     where is_latest = 1 and event_type <> 'cancelled' and remark like ? || '%' group by mark having count(*) > 1`,
    REOPENED_REMARK_START,
  );
  const isTold = ({ billNos }: { readonly billNos: string }) =>
    billNos.split(',').some((billNo) => tills.some((each) => wasTold(each, billNo)));
  return found
    .filter((bills) => !isTold(bills))
    .map(
      ({ mark, billNos }) => `${billNos} of ${table} have both taken a place (${mark}), and nobody was told`,
    );
}

function faultOfBill(till: Till, bill: WantedBill, { refused }: Diary): string | undefined {
  const { remark, table, outcome, billNo } = bill;
  const found = standing(till, bill);
  if (found.length > 1) return `${remark} of ${table} stands ${found.length} times: ${found}`;
  if (found.length === 1) {
    return outcome === 'refused' ? `${remark} of ${table} (${found}) stands, and was refused` : undefined;
  }
  if (outcome !== 'booked') return undefined;
  if (!billNo || !wasTold(till, billNo))
    return `${remark} of ${table} (${billNo}) is gone, and nobody was told`;
  const names = numbersOf(till, billNo);
  const isRefused = refused.some((refusal) => names.some((name) => refusal.billNo.includes(name)));
  if (isRefused || table === GIVEN_UP_HERE) return undefined;
  return `${remark} of ${table} (${names}) is gone, and nobody has refused it`;
}

function faultOfVoid(till: Till, voided: VoidedBill, diary: Diary): string | undefined {
  const { table, billNo } = voided;
  if (isMoney(table)) return faultOfMoneyBack(till, table, voided, diary);
  const state = stateOf(till, table, billNo);
  if (state === 'cancelled' || wasTold(till, billNo)) return undefined;
  return `${billNo} of ${table} is ${state ?? 'gone'} after its void, and nobody was told`;
}

function stateOf(till: Till, table: string, billNo: string): string | undefined {
  const [latest] = till.rows<{ state: string }>(
    `select event_type as state from ${table} where bill_no = ? and is_latest = 1`,
    billNo,
  );
  return latest?.state;
}

/**
 * Finds money in the books that was given back. The server may refuse that, or the void of its sale, or know of another
 * bill that the money has paid meanwhile.
 */
function faultOfMoneyBack(
  till: Till,
  table: keyof typeof MONEY_PREFIXES,
  { billNo, withSale }: VoidedBill,
  { refused }: Diary,
): string | undefined {
  const leftOf = (number: string) =>
    till
      .rows<{ amount: number }>(
        `select amount from ${table} where bill_no in (?, ?)`,
        ...Object.values(MONEY_PREFIXES[table]).map((prefix) => prefix + number),
      )
      .reduce((sum, { amount }) => sum + amount, 0);
  const isRefused = refused.some(
    (refusal) =>
      refusal.code === 'PERMISSION_DENIED' &&
      refusal.billNo.includes(billNo) &&
      refusal.table !== 'settlement_allocations',
  );
  const isSaleRestored = till.readNotices().some(({ label }) => label === `销售单 ${withSale}`);
  // The sale may have been opened anew elsewhere with its money, and voided since.
  const another = withSale ? `order_bill_no <> '${withSale}'` : `order_bill_no not in (${VOID_BILLS})`;
  const hasPaid = till.rows(
    `select 1 from settlement_allocations where source_bill_no = ? and ${another}`,
    billNo,
  );
  const left = Math.min(...numbersOf(till, billNo).map(leftOf));
  if (left === 0 || isRefused || isSaleRestored || (hasPaid.length > 0 && wasTold(till, billNo)))
    return undefined;
  return `${left} of ${billNo} is still in the books, and was given back`;
}

/** Finds an adjustment that is gone. Somebody else may have adjusted the same balance, but the user must be told. */
function faultOfAdjustment(till: Till, flowId: string): string | undefined {
  const isThere = till.rows('select 1 from partner_ar_flows where id = ?', flowId).length > 0;
  const isTold = till.readNotices().some(({ id }) => id === flowId);
  return isThere || isTold ? undefined : `The adjustment ${flowId} is gone, and nobody was told`;
}

/** Whoever gave a number up and whoever got it are two, unless the server has left it with the first. */
function faultOfIdentity(
  till: Till,
  { table, remark, column, otherId }: BillApart,
  { refused }: Diary,
): string | undefined {
  if (refused.some(({ billNo }) => billNo === otherId)) return undefined;
  const lines = table === 'purchase_orders' ? 'purchase_order_details' : table;
  const isOfOther = standing(till, { table, remark }).some(
    (billNo) =>
      till.rows(`select 1 from ${lines} where bill_no = ? and ${column} = ?`, billNo, otherId).length,
  );
  return isOfOther
    ? `${remark} of ${table} has gone over to ${otherId}, whose number was used again`
    : undefined;
}

/** The numbers under which a bill is in the books. One that takes another's place names that one before the remark. */
function standing(till: Till, { table, remark }: Pick<WantedBill, 'table' | 'remark'>): string[] {
  const column = table === 'expenses' ? 'description' : 'remark';
  return till
    .rows<{ billNo: string }>(
      `select distinct bill_no as billNo from ${table} where (${column} = ?1 or ${column} like '%） - ' || ?1)
        and bill_no not like '%-CAN-%' and bill_no not like 'REV-%'`,
      remark,
    )
    .map(({ billNo }) => billNo);
}

function wasTold(till: Till, billNo: string): boolean {
  return till.readNotices().some(({ label, reason }) => label.includes(billNo) || reason.includes(billNo));
}

/** All numbers of a bill. When somebody else had used one first, the user was told the next. */
function numbersOf(till: Till, billNo: string): string[] {
  const numbers = [billNo];
  for (const number of numbers) {
    const renamed = till.readNotices().flatMap(({ reason }) => {
      const [, later] = reason.match(`${number} .*本单已改为 ([\\w-]+)`) ?? [];
      return later && !numbers.includes(later) ? [later] : [];
    });
    numbers.push(...renamed);
  }
  return numbers;
}
