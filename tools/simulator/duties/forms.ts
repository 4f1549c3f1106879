import type { ActionAnswer, ActionArguments, ActionName } from '@marwinto/shared/bridge';
import { RECEIPT_PREFIXES } from '@marwinto/shared/vocabulary';
import type { Attempt, Clerk } from '../clerk.ts';
import type { VoidAction, WantedBill } from '../diary.ts';

const MOST_TRIES = 3;

/**
 * Submits a form. When nobody knows whether it was booked the same form is sent again, or with a change, or given up: in any
 * case it may be booked once at most.
 */
export function submit<Name extends ActionName>(
  clerk: Clerk,
  table: string,
  name: Name,
  fill: (remark: string) => ActionArguments<Name>[0],
): Promise<ActionAnswer<Name> | undefined> {
  return submitBy(clerk, table, fill, (form) => clerk.do(name, ...([form] as ActionArguments<Name>)));
}

export async function submitBy<Form, Answer>(
  clerk: Clerk,
  table: string,
  fill: (remark: string) => Form,
  send: (form: Form) => Promise<Attempt<Answer>>,
): Promise<Answer | undefined> {
  const { random } = clerk;
  const bill = clerk.diary.want(clerk.till.name, table);
  const form = fill(bill.remark);
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const isChanged = tries > 0 && random.chance(0.3);
    const attempt = await send(isChanged ? changed(form) : form);
    bill.outcome = outcomeOf(attempt, bill);
    if (attempt.kind === 'done') {
      bill.billNo = billNoOf(clerk, bill) ?? (attempt.answer as { readonly billNo?: string }).billNo;
      return attempt.answer;
    }
    // A user who has seen no answer sends the form again, unless a killed program has lost it.
    if (bill.outcome === 'refused' || (attempt.kind === 'killed' && random.chance(0.3))) return undefined;
  }
  return undefined;
}

/** The form as a user changes it who has seen no answer: without a line, or with another amount. */
function changed<Form>(form: Form): Form {
  const { items, amount } = form as { readonly items?: readonly object[]; readonly amount?: number };
  return { ...form, ...(items && { items: items.slice(1) }), ...(amount && { amount: amount + 1 }) };
}

/** The number that the application remembers for a form, even if the bill has given way meanwhile. */
function billNoOf({ till }: Clerk, { remark }: WantedBill): string | undefined {
  const [attempt] = till.rows<{ value: string }>(
    `select value from local_storage where value like '%"billNo"%' and value like '%' || ? || '%'`,
    remark,
  );
  return attempt && JSON.parse(attempt.value).billNo;
}

function outcomeOf(attempt: Attempt<unknown>, { outcome }: WantedBill): WantedBill['outcome'] {
  if (attempt.kind === 'done') return 'booked';
  // A form that was cut off may have been booked, whatever its repetition is told.
  return isRefused(attempt) && !outcome ? 'refused' : 'uncertain';
}

export function isRefused(attempt: Attempt<unknown>): boolean {
  return attempt.kind === 'refused' && !attempt.message.includes('待确认');
}

export async function voidBill(
  clerk: Clerk,
  table: string,
  action: VoidAction,
  billNo: string,
  ...more: readonly [isReopened?: true]
): Promise<Attempt<unknown>> {
  const { till, diary } = clerk;
  const attempt = await clerk.do(action, ...([billNo, ...more] as ActionArguments<VoidAction>));
  if (attempt.kind !== 'done') return attempt;
  diary.voids.push({ till: till.name, table, billNo, action });
  // The receipts that were voided with the sale, because the customer gets the money back at once.
  const [, receiptNos = ''] = /收款单 ([\w、-]+) 一并作废/.exec(JSON.stringify(attempt.answer ?? '')) ?? [];
  for (const receiptNo of receiptNos.split('、').filter(Boolean)) {
    const source = receiptNo.slice(RECEIPT_PREFIXES.create.length);
    const receipt = { table: 'receipts', billNo: source, action: 'voidReceiptDoc' } as const;
    diary.voids.push({ till: till.name, ...receipt, withSale: billNo });
  }
  return attempt;
}

/** Voids a document that somebody else has voided, as when two people hear of the same mistake. */
export async function voidWhatOthersVoid(clerk: Clerk): Promise<void> {
  const others = clerk.diary.voids.filter(({ till }) => till !== clerk.till.name);
  if (others.length === 0) return;
  const { table, action, billNo } = clerk.random.pickLate(others);
  await voidBill(clerk, table, action, billNo);
}
