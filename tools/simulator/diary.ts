import type { ActionName } from '@marwinto/shared/bridge';
import type { SyncPushRequest, SyncPushResponse } from '@marwinto/shared/sync';
import type { SimulatedTime } from './time.ts';

export type VoidAction = Extract<ActionName, `void${string}`>;

/** A document that somebody was told is void. */
export interface VoidedBill {
  readonly till: string;
  readonly table: string;
  readonly billNo: string;
  /** The action by which the user has voided it. */
  readonly action: VoidAction;
  /** The sale with which a receipt was taken back. */
  readonly withSale?: string;
}

/** A bill of somebody or something new that has the former number, name or code of another. */
export interface BillApart {
  readonly till: string;
  readonly table: string;
  readonly remark: string;
  /** The column that must never name the other one. */
  readonly column: string;
  readonly otherId: string;
}

/** A document that somebody wanted to write, marked with a remark of its own. */
export interface WantedBill {
  readonly remark: string;
  readonly till: string;
  readonly table: string;
  /** The answer that its user got. "uncertain": the program ended, or the server did not answer. */
  outcome: 'booked' | 'refused' | 'uncertain' | undefined;
  billNo?: string | undefined;
}

const NAMES_OF_CONFLICTS =
  /"type":"(\w+_(?:conflict|mutation|merge))"|"reason":"((?:duplicate|missing)_\w+)"|"(errorDetails)"/g;

function countOne(counts: Map<string, number>, key: string): void {
  counts.set(key, (counts.get(key) ?? 0) + 1);
}

/** The events of a business, as its people know them. */
export class Diary {
  readonly bills: WantedBill[] = [];
  readonly voids: VoidedBill[] = [];
  readonly apart: BillApart[] = [];
  /** Things that somebody has noticed and that must not be. */
  readonly faults: string[] = [];
  /** Adjustments of what a partner had owed before the books. */
  readonly adjustments: { readonly till: string; readonly flowId: string }[] = [];
  /** The numbers that rows named which the server has refused, and why. Partners and goods are named by their ids. */
  readonly refused: {
    readonly table: string;
    readonly billNo: string;
    readonly code?: string | undefined;
  }[] = [];
  /** The push that has brought a movement of goods, by its id. */
  readonly pushOf = new Map<unknown, number>();
  private pushes = 0;
  /** Whether the server was set back: somebody may meet waiting bills before their goods are entered again. */
  hasLostServer = false;
  /** How often the server has refused what, by the type of the conflict. */
  readonly conflicts = new Map<string, number>();
  /** How often the tills have settled a conflict in which way. */
  readonly decisions = new Map<string, number>();
  readonly lines: string[] = [];
  private readonly time: SimulatedTime;
  /** A query whose answer is noted whenever it has changed on a till. */
  private readonly watched: string | undefined;
  private readonly seen = new Map<string, string>();

  constructor(time: SimulatedTime, watched?: string) {
    this.time = time;
    this.watched = watched;
  }

  watch({ name, rows }: { readonly name: string; readonly rows: (sql: string) => readonly object[] }): void {
    if (!this.watched) return;
    const found = rows(this.watched)
      .map((row) => JSON.stringify(row))
      .join('\n');
    if (found !== this.seen.get(name)) this.note(name, `has\n${found}`);
    this.seen.set(name, found);
  }

  note(who: string, what: string): void {
    const at = new Date(this.time.now).toISOString().slice(5, 23).replace('T', ' ');
    this.lines.push(`${at} ${who}: ${what}`);
  }

  /** Forgets what the server has lost. Promises that still wait to be sent are kept. */
  forget(isWaiting: (promise: { readonly till: string; readonly name: string }) => boolean): void {
    for (const bill of this.bills) {
      const { till, remark } = bill;
      if (bill.outcome === 'booked' && !isWaiting({ till, name: remark })) bill.outcome = 'uncertain';
    }
    const keep = <Made>(list: Made[], nameOf: (made: Made) => { till: string; name: string }) =>
      list.splice(0, list.length, ...list.filter((made) => isWaiting(nameOf(made))));
    keep(this.voids, ({ till, billNo }) => ({ till, name: billNo }));
    keep(this.adjustments, ({ till, flowId }) => ({ till, name: flowId }));
    this.pushOf.clear();
    this.hasLostServer = true;
  }

  want(till: string, table: string): WantedBill {
    const bill: WantedBill = { remark: `第${this.bills.length + 1}张`, till, table, outcome: undefined };
    this.bills.push(bill);
    return bill;
  }

  noteDiagnostic(event: string, { action, reason }: Readonly<Record<string, unknown>>): void {
    if (event === 'sync.conflict_decision') countOne(this.decisions, `${action}: ${reason}`);
  }

  /** Reads what the server has answered to a push. */
  notePush(sent: string, answered: string): void {
    for (const match of answered.matchAll(NAMES_OF_CONFLICTS)) {
      countOne(this.conflicts, match.slice(1).find(Boolean) ?? '');
    }
    const request: SyncPushRequest = JSON.parse(sent);
    if (answered.includes('"success":true')) {
      this.pushes++;
      for (const { id } of request.changes.stock_movements?.created ?? []) {
        if (!this.pushOf.has(id)) this.pushOf.set(id, this.pushes);
      }
    }
    if (!answered.includes('"success":false')) return;
    this.lines.push(answered.slice(0, 20_000));
    this.refused.push(...refusalsIn(request, JSON.parse(answered)));
  }
}

/** The refused rows. A number that somebody else has used first is no refusal. */
function refusalsIn({ changes }: SyncPushRequest, answer: SyncPushResponse): Diary['refused'] {
  const { conflicts = [], errorDetails = {} } = answer;
  const refusals = conflicts.filter(
    (conflict) =>
      conflict.type !== 'init_conflict' &&
      !(conflict.type === 'sequence_conflict' && conflict.localSequence === 1),
  );
  const codes = new Map(
    [...refusals, ...Object.values(errorDetails)].map((refusal) => [
      'recordId' in refusal ? refusal.recordId : undefined,
      'code' in refusal ? refusal.code : undefined,
    ]),
  );
  return Object.entries(changes).flatMap(([table, { created, updated }]) =>
    [...created, ...updated]
      .filter(({ id }) => codes.has(String(id)))
      .flatMap(({ id, businessId, billNo, referenceNo, orderBillNo, sourceBillNo }) =>
        [businessId ?? id, billNo, referenceNo, orderBillNo, sourceBillNo]
          .filter((name) => typeof name === 'string')
          .map((name) => ({ table, billNo: name, code: codes.get(String(id)) })),
      ),
  );
}
