type Texts = readonly string[];

export interface Footnotes {
  /** The footnotes that each row refers to by its marks. */
  readonly texts: readonly string[];
  /** Whether a row is itself a footnote, and only explains a mark. */
  readonly isNote: (index: number) => boolean;
}

/** "*缺货", "注：带★的为退货" and "※ 9折", but no name of starred goods. */
const FOOTNOTE =
  /^(?:\p{L}{1,2}[:：]\s*)?[带打有标]?([*＊★☆※◆◇△▲])\s*([号的者]?(?:[为是表:：=]|.*(?:[退折缺未没欠换赠]|下[次批周月])).*)$/u;
const MAX_CELLS = 2;

export function readFootnotes(rows: readonly Texts[]): Footnotes {
  const notes = rows.map((row) => {
    const cells = row.filter(Boolean);
    return cells.length <= MAX_CELLS ? FOOTNOTE.exec(cells.join(' ')) : null;
  });
  const textOf = (row: Texts): string =>
    notes
      .flatMap((note) => (note && row.some((text) => text.includes(note[1] ?? '')) ? (note[2] ?? '') : []))
      .join(' ');
  return {
    texts: rows.map((row, index) => (notes[index] ? '' : textOf(row))),
    isNote: (index) => Boolean(notes[index]),
  };
}
