/** A scan this soon after a refusal is meant for the next customer's bill: the cashier hasn't seen the refusal yet. */
const REFUSAL_SEEN_MS = 1000;
/** Whoever pays this soon hasn't seen that the words before his last ones were missed. */
const LEFT_SEEN_MS = 1000;

interface Shown {
  get(): { readonly missed: readonly string[] };
  set(change: { readonly missed: readonly string[] }): void;
}

/**
 * The codes that added nothing, until their goods are found or somebody has seen to them. Each belongs to a bill:
 *
 *     in hand     the one that is being written
 *     submitted   the one that is being booked: its codes go with it
 *     early       the next one: they were named while this one was refused, and stay whenever it is paid
 */
export class MissedCodes {
  private readonly shown: Shown;
  private submitted: ReadonlySet<string> = new Set();
  private readonly early = new Set<string>();
  private refusedAt = Number.NEGATIVE_INFINITY;
  private leftAt = Number.NEGATIVE_INFINITY;

  constructor(shown: Shown) {
    this.shown = shown;
  }

  private get codes(): readonly string[] {
    return this.shown.get().missed;
  }

  private set codes(missed: readonly string[]) {
    this.shown.set({ missed });
  }

  /** The bill was refused so recently that the cashier can't have seen it. */
  get isRefusalNew(): boolean {
    return performance.now() - this.refusedAt < REFUSAL_SEEN_MS;
  }

  add(code: string): void {
    this.submitted = new Set([...this.submitted].filter((each) => each !== code));
    if (!this.codes.includes(code)) this.codes = [...this.codes, code];
  }

  /** Somebody has typed on. If he pays at once, it is told beside the next bill. */
  leave(words: string): void {
    this.leftAt = performance.now();
    this.add(words);
  }

  /** The bill takes nothing at present. */
  refuse(code: string): void {
    this.noteRefused();
    this.early.add(code);
    this.codes = [...this.codes, code];
  }

  /** Forgets the codes of goods that are on the bill by now. A scan stands for one piece of them. */
  forgetFound(isFound: (code: string) => boolean, isScan: boolean): void {
    const first = this.codes.findIndex(isFound);
    if (first < 0) return;
    this.codes = this.codes.filter((code, at) => (isScan ? at !== first : !isFound(code)));
    // If one of them is missed again, it belongs to the bill of that moment.
    for (const code of this.early) if (!this.codes.includes(code)) this.early.delete(code);
  }

  /** The user has dealt with the missed codes. */
  forget(): void {
    this.early.clear();
    this.codes = [];
  }

  noteSubmitted(): void {
    const isSeen = performance.now() - this.leftAt >= LEFT_SEEN_MS;
    this.submitted = new Set(isSeen ? this.codes.filter((code) => !this.early.has(code)) : []);
  }

  noteRefused(): void {
    this.refusedAt = performance.now();
  }

  forgetSubmitted(): void {
    this.refusedAt = Number.NEGATIVE_INFINITY;
    this.codes = this.codes.filter((code) => !this.submitted.has(code));
  }
}
