import * as fc from 'fast-check';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { updateCartLineQuantities } from './bills/index.ts';
import { countGoods, FailingTill, type Outcome, readCounts, type SentBill } from './testing/failing-till.ts';
import { FORMS, type Form, type Open, product, type TypedFields } from './testing/living-forms.ts';

/** Time passes after each step: less than a key takes that is pressed twice, a few seconds, or a day. */
type Step = { readonly pause: number } & (
  | { readonly kind: 'take'; readonly id: string }
  | { readonly kind: 'type'; readonly fields: TypedFields }
  | {
      readonly kind: 'submit';
      readonly outcome: Outcome;
      /** The key is pressed once more, and a product is scanned, before there is an answer. */
      readonly isHasty: boolean;
      /** The till's other requests fail for a while. */
      readonly isDown: boolean;
    }
  | { readonly kind: 'next' | 'restart' | 'record the rest' | 'confirm' | 'reject' }
);

const PAUSES = [0, 0, 600, 8000, 86_400_000];
const LIVES = Number(process.env.LIVES ?? 60);

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] }));
afterEach(() => void vi.useRealTimers());

/** The steps of a life. Only trades can wait for the server. */
function livesOf(goods: readonly string[], isTrade: boolean): fc.Arbitrary<readonly Step[]> {
  const outcomes: readonly Outcome[] = ['booked', 'refused', 'lost', 'booked, but lost', 'killed'];
  const fields: readonly TypedFields[] = [
    { remark: '' },
    { remark: '德邦' },
    ...(isTrade ? ([{ paymentMethod: 'cash' }, { paymentMethod: 'wechat' }] as const) : []),
  ];
  const others = ['restart', 'record the rest'] as const;
  const step = fc.oneof(
    { weight: 5, arbitrary: fc.record({ kind: fc.constant('take'), id: fc.constantFrom(...goods) }) },
    {
      weight: 5,
      arbitrary: fc.record({
        kind: fc.constant('submit'),
        outcome: fc.constantFrom(...outcomes, ...(isTrade ? (['pending'] as const) : [])),
        isHasty: fc.boolean(),
        isDown: fc.boolean(),
      }),
    },
    fc.record({ kind: fc.constant('type'), fields: fc.constantFrom(...fields) }),
    fc.record({
      kind: fc.constantFrom(...others, ...(isTrade ? (['next', 'confirm', 'reject'] as const) : [])),
    }),
  );
  const timed = fc
    .tuple(step, fc.constantFrom(...PAUSES))
    .map(([what, pause]) => ({ ...what, pause }) as Step);
  return fc.array(timed, { minLength: 2, maxLength: 12 });
}

interface End {
  readonly booked: readonly SentBill[];
  /** The bills that were refused after they had left the counter. The window tells of them. */
  readonly refused: readonly SentBill[];
}

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** Lives one life, and then goes on until everything is booked. */
async function live(
  open: Open,
  steps: readonly Step[],
  take: (form: Form, id: string) => Promise<void>,
  isCounter = false,
): Promise<End> {
  const till = new FailingTill(isCounter);
  const refused: SentBill[] = [];
  const begin = async (): Promise<Form> => {
    const form = await open(till.answer, till.answers);
    till.tell = (state) => form.desk.till.replace(state);
    till.tell(till.state);
    return form;
  };
  let form = await begin();

  const submit = async ({ outcome, isHasty, isDown }: Step & { kind: 'submit' }): Promise<void> => {
    Object.assign(till, { outcome, isDown });
    await Promise.all([form.submit(), isHasty && form.submit(), isHasty && take(form, 'W66')]);
    await pass();
    till.isDown = false;
  };
  const restart = async (): Promise<void> => {
    const draft = JSON.parse(JSON.stringify(form.kept.draft));
    form = await begin();
    if (draft) form.kept.resume(draft);
  };
  const reject = (): void => {
    const { requestId } = form.life;
    const isElsewhere = (bill: SentBill) => (bill.requestId ?? bill.clientRequestId) !== requestId;
    refused.push(...till.settle(false).filter(isElsewhere));
  };
  for (const step of steps) {
    if (step.kind === 'take') await take(form, step.id);
    else if (step.kind === 'type') form.change(step.fields);
    else if (step.kind === 'submit') await submit(step);
    else if (step.kind === 'next') await form.next?.();
    else if (step.kind === 'restart') await restart();
    else if (step.kind === 'record the rest') form.desk.store.get().conflict?.onCreateNew();
    else if (step.kind === 'confirm') till.settle(true);
    else reject();
    await pass(step.pause);
  }

  till.outcome = 'booked';
  for (let round = 0; round < 8 && form.bill.lines.length > 0; round++) {
    till.settle(true);
    await pass();
    const { conflict } = form.desk.store.get();
    if (conflict) conflict.onCreateNew();
    else await form.submit();
    await pass();
  }
  till.settle(true);
  expect(form.bill.lines).toEqual([]);
  return { booked: till.booked, refused };
}

const submission = { kind: 'submit', outcome: 'lost', isHasty: false, isDown: true, pause: 0 } as const;

/** Sent once more while the till can't be asked, a bill that the server has is taken for lost, and corrected. */
const SENT_ONCE_MORE: readonly Step[] = [
  { kind: 'take', id: 'W66', pause: 0 },
  { ...submission, outcome: 'pending' },
  submission,
  { kind: 'type', fields: { remark: '德邦' }, pause: 0 },
  { kind: 'take', id: 'W66', pause: 0 },
  { ...submission, isDown: false },
];

const { 'a count': count, ...OTHERS } = FORMS;

it.each(Object.entries(OTHERS))(
  'no piece of %s is lost or booked twice, whatever becomes of it',
  async (name, open) => {
    const isTrade = name === 'a sale' || name === 'an exchange';
    const lives = fc.asyncProperty(livesOf(['W66', 'T118', 'B08'], isTrade), async (steps) => {
      const taken: SentBill[] = [];
      const take = async (form: Form, productId: string) => {
        if (await form.add(productId)) taken.push({ items: [{ productId, quantity: 1 }] });
      };
      const { booked, refused } = await live(open, steps, take, name === 'a sale');
      expect(countGoods([...booked, ...refused])).toEqual(countGoods(taken));
    });
    await fc.assert(lives, { numRuns: LIVES, examples: isTrade ? [[SENT_ONCE_MORE]] : [] });
  },
);

it('a count is booked as it was typed last, size by size, whatever becomes of it', async () => {
  const lives = fc.asyncProperty(livesOf(['W66', 'M307'], false), async (steps) => {
    const typed = new Map<string, number>();
    let pieces = 0;
    const take = async (form: Form, id: string) => {
      if (!(await form.add(id))) return;
      const readTyped = () => form.bill.lines.find(({ productId }) => productId === id)?.qtyBySku ?? {};
      const { skus } = product(id);
      // Counting a style again corrects its first size. The others keep the book stock until they are typed.
      const before = readTyped();
      const counted = skus.filter((sku, place) => place === 0 || before[sku.skuBusinessId] === sku.stock);
      const counts = Object.fromEntries(counted.map(({ skuBusinessId }) => [skuBusinessId, ++pieces]));
      form.bill.edit((lines) => updateCartLineQuantities(lines, id, counts));
      // While a count is being booked, typing has no effect.
      const after = readTyped();
      for (const sku of Object.keys(counts)) typed.set(skus.length > 1 ? sku : id, after[sku] ?? 0);
    };
    const { booked } = await live(count as Open, steps, take);
    expect(readCounts(booked)).toEqual(Object.fromEntries(typed));
  });
  await fc.assert(lives, { numRuns: LIVES });
});
