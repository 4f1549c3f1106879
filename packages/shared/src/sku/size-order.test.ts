/*
 * Checks the display order of size names, on its own, within colours and under a named axis. The
 * comma-joined lists let a whole order be read as one string.
 */
import { describe, expect, it } from 'vitest';
import {
  compareSizeNamesForDisplay,
  sortSizeQuantitiesForDisplay,
  sortSkusForDisplay,
} from './size-order.ts';

const sorted = (names: string, axisLabel?: string) =>
  sortSizeQuantitiesForDisplay(
    names.split(',').map((sizeName) => ({ sizeName })),
    { axisLabel },
  )
    .map(({ sizeName }) => sizeName)
    .join(',');

describe('display order of sizes', () => {
  // 7XL isn't a listed letter size, so it sorts by its 7 after plain numbers, and XXXXXL, without
  // a digit, goes last. Full-width ＸＬ isn't read as XL. Equal ranks such as XXL and 2XL fall back
  // to the name.
  it.each([
    ['XL,S,M,均码,165/88A,38,L', 'S,M,L,XL,38,165/88A,均码'],
    ['XXL,2XL,XXXL,3XL', '2XL,XXL,3XL,XXXL'],
    ['free  size,F R E E,7XL,100,X L,1 2', 'X L,1 2,100,7XL,F R E E,free  size'],
    ['XXXXXL,7XL,37,36.5,36', '36,36.5,37,7XL,XXXXXL'],
    ['大,中,ＸＬ,小,M', 'M,大,小,中,ＸＬ'],
    ['s,S,s', 's,S,s'],
  ])('%s becomes %s', (names, expected) => {
    expect(sorted(names)).toBe(expected);
  });

  it('keeps the colours together', () => {
    const skus = ['黑/XL', '白/S', '黑/M', '白/2XL', '白/L'].map((name) => {
      const [colorName = '', sizeName = ''] = name.split('/');
      return { colorName, sizeName };
    });
    const names = sortSkusForDisplay(skus).map(({ colorName, sizeName }) => colorName + sizeName);
    expect(names).toEqual(['黑M', '黑XL', '白S', '白L', '白2XL']);
  });

  it('is a consistent order', () => {
    expect(compareSizeNamesForDisplay('S', 'M')).toBeLessThan(0);
    expect(compareSizeNamesForDisplay('均码', '38')).toBeGreaterThan(0);
    expect(compareSizeNamesForDisplay(' s', 'S')).toBe(0);
  });

  // Under 规格, three sizes out of four are enough to sort, while a single S beside 红 isn't. A
  // shoe-size axis or a blank label sorts without counting.
  it.each([
    ['规格', 'S,红,M,L', 'S,M,L,红'],
    ['规格', '大,中,小', '大,中,小'],
    ['规格', '红,均码,S', '红,均码,S'],
    ['规格', '均码,不分码', '均码,不分码'],
    [' 鞋码', '大,中,小', '大,小,中'],
    [' ', 'M,S', 'S,M'],
  ])('on the axis %j %s reads %s', (axisLabel, names, expected) => {
    expect(sorted(names, axisLabel)).toBe(expected);
  });
});
