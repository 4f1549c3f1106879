const LINE_END = '\n';

/** One text of each item, laid end to end: looking through one long text costs a fraction of asking every item. */
export class SearchableText {
  private readonly text: string;
  /** The place where each item's text begins. */
  private readonly starts: Uint32Array;

  constructor(texts: readonly string[]) {
    this.starts = new Uint32Array(texts.length);
    let start = 0;
    for (let index = 0; index < texts.length; index++) {
      this.starts[index] = start;
      start += (texts[index]?.length ?? 0) + 1;
    }
    this.text = texts.join(LINE_END);
  }

  /** The places of the items whose text contains the probe, in order. */
  *containing(probe: string): Generator<number> {
    if (probe === '' || probe.includes(LINE_END)) return;
    let found = this.text.indexOf(probe);
    while (found !== -1) {
      const index = this.itemAt(found);
      yield index;
      const next = this.starts[index + 1];
      if (next === undefined) return;
      found = this.text.indexOf(probe, next);
    }
  }

  private itemAt(position: number): number {
    let low = 0;
    let high = this.starts.length - 1;
    while (low < high) {
      const middle = (low + high + 1) >> 1;
      if ((this.starts[middle] ?? 0) <= position) low = middle;
      else high = middle - 1;
    }
    return low;
  }
}
