interface Shown {
  get(): { readonly missed: readonly string[] };
  set(change: { readonly missed: readonly string[] }): void;
}

/**
 * What was named for a bill and isn't on it, until its goods are found or somebody has seen to it. It goes with the bill
 * that is paid next, but where nobody can have read of it by then, or it was meant for another bill, with the one after.
 */
export class MissedCodes {
  private readonly shown: Shown;
  /** What stood there when the bill was submitted. */
  private submitted = new Set<string>();
  /** What stays when the next bill is paid. */
  private readonly kept = new Set<string>();

  constructor(shown: Shown) {
    this.shown = shown;
  }

  private get codes(): readonly string[] {
    return this.shown.get().missed;
  }

  private set codes(missed: readonly string[]) {
    this.shown.set({ missed });
  }

  add(code: string): void {
    this.submitted.delete(code);
    if (!this.codes.includes(code)) this.codes = [...this.codes, code];
  }

  /** The user has typed on without having seen it. */
  leave(code: string): void {
    this.add(code);
    this.kept.add(code);
  }

  /** It was meant for the next bill. One stands there for each piece. */
  keep(...codes: readonly string[]): void {
    for (const code of codes) {
      this.submitted.delete(code);
      this.kept.add(code);
    }
    this.codes = [...this.codes, ...codes];
  }

  /** Forgets as many codes of goods that are on the bill by now. Those that were missed first go first. */
  forgetFound(isFound: (code: string) => boolean, count: number): void {
    if (count === 0) return;
    let left = count;
    this.codes = this.codes.filter((code) => !isFound(code) || left-- <= 0);
    // If one of them is missed again, it belongs to the bill of that moment.
    for (const code of this.kept) if (!this.codes.includes(code)) this.kept.delete(code);
  }

  /** The user has dealt with the missed codes. */
  forget(): void {
    this.kept.clear();
    this.codes = [];
  }

  noteSubmitted(): void {
    this.submitted = new Set(this.codes);
  }

  /** The bill that was submitted is off the counter. */
  forgetSubmitted(): void {
    this.codes = this.codes.filter((code) => !this.submitted.has(code) || this.kept.has(code));
    for (const code of this.submitted) this.kept.delete(code);
    this.submitted.clear();
  }
}
