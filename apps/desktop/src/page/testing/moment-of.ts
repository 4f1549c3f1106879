/** When a document was booked, as its number tells: `SO-20261223-092614-h8x`. */
export function momentOf(billNo: string): number {
  const [, ...parts] = /(\d{4})(\d\d)(\d\d)-(\d\d)(\d\d)(\d\d)/.exec(billNo) ?? [];
  const [year = 0, month = 0, day, hours, minutes, seconds] = parts.map(Number);
  return new Date(year, month - 1, day, hours, minutes, seconds).getTime();
}
