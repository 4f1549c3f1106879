/** A part of a picture that goes on a sheet of its own. */
export interface Sheet {
  readonly top: number;
  readonly height: number;
}

/** Fills sheet after sheet, each down to the last break that it holds. */
export function cutIntoSheets(height: number, sheetHeight: number, breaks: readonly number[]): Sheet[] {
  const sheets: Sheet[] = [];
  for (let top = 0; top < height; ) {
    const end = top + Math.max(1, sheetHeight);
    const fitting = breaks.filter((y) => y > top && y <= end);
    const bottom = end >= height ? height : Math.max(...(fitting.length > 0 ? fitting : [end]));
    sheets.push({ top, height: bottom - top });
    top = bottom;
  }
  return sheets;
}
