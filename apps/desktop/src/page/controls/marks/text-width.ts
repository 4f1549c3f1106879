/** The width of a text in ems, a little more than it takes, so that a field of this width never cuts it off. */
export function textWidth(text: string): number {
  const wide = text.match(/[^\x20-\x7f¥−·]/g)?.length ?? 0;
  const narrow = text.match(/[,. ·]/g)?.length ?? 0;
  return wide + narrow * 0.3 + (text.length - wide - narrow) * 0.62;
}
