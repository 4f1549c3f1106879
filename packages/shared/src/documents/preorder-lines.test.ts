import { describe, expect, it, vi } from 'vitest';
import {
  buildPreorderLine,
  groupPreorderLines,
  PreorderCatalogMissError,
  resolvePreorderCatalogProduct,
  restorePreorderWithCatalogRetry,
} from './preorder-lines.ts';

const line = {
  productBusinessId: 'p',
  productCode: 'A1',
  skuBusinessId: 'k1',
  specMode: 'multi',
  colorName: '红',
  sizeName: '不分码',
  quantity: 24,
  isPackPrice: true,
  packRatio: 12,
  packUnitName: '箱',
};

it.each([
  ['公斤', line, { isPackPrice: false, packRatio: null, packUnitName: 'kg' }],
  [null, line, { isPackPrice: true, packRatio: 12, packUnitName: '箱' }],
  [undefined, { ...line, isPackPrice: false }, { isPackPrice: false, packRatio: null, packUnitName: null }],
])('sends a line of a product measured in %s', (measureUnit, given, pack) => {
  expect(buildPreorderLine(given, measureUnit)).toEqual({ ...given, ...pack, specLabel: '红' });
});

it('groups the lines by product in the order of the preorder', () => {
  const [a, b, c] = ['x', 'y', 'x'].map((productBusinessId, index) => ({ productBusinessId, index }));
  expect([...groupPreorderLines([a, b, c].filter((each) => each !== undefined))]).toEqual([
    ['x', [a, c]],
    ['y', [b]],
  ]);
});

describe('resolvePreorderCatalogProduct', () => {
  const catalog = { skuIds: new Set(['k1', 'k2']) };
  const resolve = (lines: readonly (typeof line)[], product: object | null = {}) =>
    resolvePreorderCatalogProduct(lines, product, (found) => ({ ...catalog, ...found }));
  const kilos = { ...line, isPackPrice: false, packRatio: 0, packUnitName: 'kg' };

  it('returns the product when every line can be restored', () => {
    const product = { status: 'active' };
    expect(resolve([line, { ...line, skuBusinessId: 'k2' }], product)).toBe(product);
    expect(resolve([kilos], { measureUnit: 'kg' })).toEqual({ measureUnit: 'kg' });
    const single = { ...line, specMode: 'single' };
    expect(resolve([single, { ...single, colorName: '蓝' }])).toEqual({});
  });

  it.each([
    ['未找到或尚未同步，请稍后重试', true, [line], null],
    ['已停用，无法完整还原', false, [{ ...line, skuBusinessId: 'gone' }], { status: 'inactive' }],
    ['的规格已变更或尚未同步，请稍后重试', true, [{ ...line, skuBusinessId: 'gone' }], {}],
    [
      '包含不同计价单位，暂不支持直接开单，请取消后重新开单',
      false,
      [line, { ...line, skuBusinessId: 'k2', isPackPrice: false }],
      {},
    ],
    ['的计量单位已变更，无法完整还原', false, [kilos], {}],
    ['包含重复规格，无法完整还原', false, [line, { ...line, colorName: '蓝' }], {}],
  ])('refuses with "%s"', (text, mayBeLate, lines, product) => {
    let refusal: unknown;
    try {
      resolve(lines, product);
    } catch (error) {
      refusal = error;
    }
    expect(refusal).toMatchObject({ message: `预订单商品「A1」${text}` });
    expect(refusal instanceof PreorderCatalogMissError).toBe(mayBeLate);
  });
});

describe('restorePreorderWithCatalogRetry', () => {
  it('synchronises once for a catalogue that is behind, even in vain', async () => {
    const restore = vi
      .fn<() => Promise<string>>()
      .mockRejectedValueOnce(new PreorderCatalogMissError('late'))
      .mockResolvedValue('restored');
    const synchronise = vi.fn(() => Promise.reject(new Error('offline')));
    expect(await restorePreorderWithCatalogRetry(restore, synchronise)).toBe('restored');
    expect(synchronise).toHaveBeenCalledOnce();
  });

  it('gives up after the second attempt, and at once for any other failure', async () => {
    const synchronise = vi.fn(async () => {});
    const late = vi.fn(() => Promise.reject(new PreorderCatalogMissError('late')));
    await expect(restorePreorderWithCatalogRetry(late, synchronise)).rejects.toThrow('late');
    expect(late).toHaveBeenCalledTimes(2);
    const refused = () => Promise.reject(new Error('refused'));
    await expect(restorePreorderWithCatalogRetry(refused, synchronise)).rejects.toThrow('refused');
    expect(synchronise).toHaveBeenCalledOnce();
  });
});
