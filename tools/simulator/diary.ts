import type { SimulatedTime } from './time.ts';

/** A document that somebody wanted to write, marked with a remark of its own. */
export interface WantedBill {
  readonly remark: string;
  readonly till: string;
  readonly table: string;
  /** What its user was told last. */
  outcome: 'booked' | 'refused' | 'unknown';
  billNo?: string | undefined;
}

/** What has happened in a business, as its people know it. */
export class Diary {
  readonly bills: WantedBill[] = [];
  /** The sales and other documents that somebody was told are void, with his till. */
  readonly voids: { readonly till: string; readonly table: string; readonly billNo: string }[] = [];
  readonly lines: string[] = [];
  private readonly time: SimulatedTime;

  constructor(time: SimulatedTime) {
    this.time = time;
  }

  note(who: string, what: string): void {
    const at = new Date(this.time.now).toISOString().slice(5, 23).replace('T', ' ');
    this.lines.push(`${at} ${who}: ${what}`);
  }

  want(till: string, table: string): WantedBill {
    const bill: WantedBill = { remark: `第${this.bills.length + 1}张`, till, table, outcome: 'unknown' };
    this.bills.push(bill);
    return bill;
  }
}
