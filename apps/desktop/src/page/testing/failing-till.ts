import type {
  BookedDocument,
  CashSaleInput,
  PendingRetailCheckout,
  TillState,
} from '@marwinto/shared/bridge';
import { ATTEMPT_OPEN, formatCommandAttemptConflictMessage } from '@marwinto/shared/documents';
import { CUT_OFF } from '@marwinto/shared/errors';
import type { Answers } from './scene.ts';
import { TILL_STATE } from './till.ts';

/** The outcome of a bill that is sent. */
export type Outcome = 'booked' | 'refused' | 'lost' | 'booked, but lost' | 'killed' | 'pending';

interface Attempt {
  readonly input: SentBill;
  readonly text: string;
  readonly billNo: string;
  readonly state: 'stored' | 'pending' | 'booked';
}

export interface SentBill {
  readonly requestId?: string;
  readonly clientRequestId?: string;
  readonly items?: readonly SentItem[];
  readonly returnItems?: readonly SentItem[];
}

interface SentItem {
  readonly productId?: string;
  readonly productBusinessId?: string;
  readonly quantity?: number;
  readonly actualQuantity?: number;
  readonly allocations?: readonly { readonly skuBusinessId: string; readonly actualQuantity: number }[];
}

const AWAITS_OUTCOME = '本单待确认，请联网后继续确认。';

/** Books each request once, as the application does, with everything that can go wrong on the way there and back. */
export class FailingTill {
  readonly booked: SentBill[] = [];
  outcome: Outcome = 'booked';
  /** While true, the till's other requests fail. */
  isDown = false;
  /** Called with the new state of the till. */
  tell: (till: TillState) => void = () => undefined;
  private readonly attempts = new Map<string, Attempt>();
  private shown: string | undefined;
  private readonly isCounter: boolean;

  constructor(isCounter: boolean) {
    this.isCounter = isCounter;
  }

  readonly answer = async (sent: unknown): Promise<BookedDocument> => {
    const input = sent as SentBill;
    const requestId = input.requestId ?? input.clientRequestId ?? '';
    const { outcome } = this;
    // The page goes on while the bill is on its way.
    await Promise.resolve();
    if (outcome === 'lost') throw new Error(CUT_OFF);
    const text = JSON.stringify(input);
    const earlier = this.attempts.get(requestId);
    const isSame = earlier?.text === text;
    if (earlier && !isSame && earlier.state !== 'stored') this.refuseOther(earlier);
    const attempt = isSame ? earlier : { input, text, billNo: `B-${this.attempts.size + 1}` };
    if (outcome === 'killed' && !isSame) {
      this.attempts.set(requestId, { ...attempt, state: 'stored' });
      if (this.isCounter) this.shown = requestId;
      throw new Error(CUT_OFF);
    }
    if (earlier?.state !== 'booked') {
      if (outcome === 'refused') {
        this.attempts.delete(requestId);
        throw new Error('库存不足');
      }
      if (outcome === 'pending') {
        this.attempts.set(requestId, { ...attempt, state: 'pending' });
        throw new Error(AWAITS_OUTCOME);
      }
      this.book(requestId, attempt);
    }
    if (outcome !== 'booked' && outcome !== 'refused' && outcome !== 'pending') throw new Error(CUT_OFF);
    this.tell(this.state);
    return { billNo: attempt.billNo };
  };

  /** The answers to a form's other requests. */
  readonly answers: Answers = {
    readTill: async () => {
      if (this.isDown) throw new Error(CUT_OFF);
      return this.state;
    },
    recoverRetailPending: async () => {
      this.tell(this.state);
      return { pendingList: [], recoveredRetail: { confirmed: [], rejected: [] } } as never;
    },
    next: async (requestId) => {
      if (this.isDown) throw new Error(CUT_OFF);
      if (requestId !== this.shown) throw new Error('请先确认当前单据成交结果');
      if (this.attempts.get(requestId)?.state === 'stored') this.attempts.delete(requestId);
      this.shown = undefined;
      this.tell(this.state);
      return undefined as never;
    },
  };

  get state(): TillState {
    const pending = [...this.attempts].filter(([, { state }]) => state === 'pending');
    const shown = this.shown === undefined ? undefined : this.attempts.get(this.shown);
    return {
      ...TILL_STATE,
      pendingRetailList: pending.map(([id, attempt]) => referenceOf(id, attempt)),
      attempt: shown
        ? { input: shown.input as CashSaleInput, billNo: shown.billNo, completed: shown.state === 'booked' }
        : null,
    };
  }

  /** The booked bills by their numbers. */
  get documents(): ReadonlyMap<string, SentBill> {
    const booked = [...this.attempts.values()].filter(({ state }) => state === 'booked');
    return new Map(booked.map(({ billNo, input }) => [billNo, input]));
  }

  /** Lets the server confirm or refuse the bills that wait for it, and returns them. */
  settle(isConfirmed: boolean): readonly SentBill[] {
    const bills = [...this.attempts.values()].filter(({ state }) => state === 'pending');
    const trades = this.state.pendingRetailList;
    for (const { clientRequestId = '' } of trades) {
      const attempt = this.attempts.get(clientRequestId);
      const { shown } = this;
      if (attempt && isConfirmed) this.book(clientRequestId, attempt);
      else this.attempts.delete(clientRequestId);
      this.shown = shown ?? this.shown;
    }
    const refused = trades.map((trade) => ({ ...trade, message: '库存不足' }));
    const recoveredRetail = isConfirmed
      ? { confirmed: trades, rejected: [] }
      : { confirmed: [], rejected: refused };
    this.tell({ ...this.state, recoveredRetail });
    return bills.map(({ input }) => input);
  }

  private book(requestId: string, attempt: Omit<Attempt, 'state'>): void {
    this.attempts.set(requestId, { ...attempt, state: 'booked' });
    this.booked.push(attempt.input);
    if (this.isCounter) this.shown = requestId;
  }

  private refuseOther({ billNo, state }: Attempt): never {
    if (state === 'pending') throw new Error(`刚才那笔单据（单号 ${billNo}）${ATTEMPT_OPEN}，请先点页面`);
    if (this.isCounter) throw new Error(`刚才那笔单据（单号 ${billNo}）已经记好了，请不要再收一次款`);
    const conflict = { billNo, originalSummary: '单据', currentSummary: '单据' };
    throw new Error(formatCommandAttemptConflictMessage(conflict));
  }
}

function referenceOf(clientRequestId: string, { billNo }: Attempt): PendingRetailCheckout {
  return { operationId: clientRequestId, table: '', billNo, clientRequestId, confirmed: false };
}

/** How much of each product bills name. */
export function countGoods(bills: readonly SentBill[]): Readonly<Record<string, number>> {
  const sums: Record<string, number> = {};
  for (const { items = [], returnItems = [] } of bills) {
    for (const { productId, productBusinessId, quantity, actualQuantity } of [...items, ...returnItems]) {
      const id = productId ?? productBusinessId ?? '';
      sums[id] = (sums[id] ?? 0) + (quantity ?? actualQuantity ?? 0);
    }
  }
  return sums;
}

/** The last counts, by size, or by style where there are no sizes. */
export function readCounts(bills: readonly SentBill[]): Readonly<Record<string, number>> {
  const items = bills.flatMap((bill) => bill.items ?? []);
  const counts = items.flatMap(({ productBusinessId = '', actualQuantity = 0, allocations }) =>
    allocations
      ? allocations.map((each) => [each.skuBusinessId, each.actualQuantity] as const)
      : [[productBusinessId, actualQuantity] as const],
  );
  return Object.fromEntries(counts);
}
