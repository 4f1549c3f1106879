/** A unit that says what it holds, as "箱(12件)" and "12件/箱" do. */
export interface WrittenPack {
  readonly name: string;
  readonly ratio: number;
  /** Empty where only the number is written, as in "箱(12)". */
  readonly pieceUnit: string;
}

const FORMS = [
  /^[每一1]?(?<name>\p{L}+?)\s*[([/=:×x*]\s*(?<ratio>\d+)\s*(?<pieceUnit>\p{L}*?)装?[)\]]?$/u,
  /^[每一1]?(?<name>\p{L}+?)\s*(?<ratio>\d+)\s*(?<pieceUnit>\p{L}+?)装?$/u,
  /^(?<ratio>\d+)\s*(?<pieceUnit>\p{L}*?)装?\s*[/每一1]\s*(?<name>\p{L}+)$/u,
];

export function readWrittenPack(unit: string): WrittenPack | undefined {
  const text = unit.normalize('NFKC');
  const found = FORMS.map((form) => form.exec(text)?.groups).find(Boolean);
  if (!found) return undefined;
  const { name = '', ratio, pieceUnit = '' } = found;
  return { name, ratio: Number(ratio), pieceUnit };
}
