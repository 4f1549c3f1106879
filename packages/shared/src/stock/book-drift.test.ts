import { expect, it } from 'vitest';
import {
  detectSkuSnapshotDriftsFromRows,
  getInventoryCheckSnapshotDriftAlert,
  type InventoryCheckDriftLine,
  inventoryBookReviewKey,
  reviewInventoryBookSnapshot,
} from './book-drift.ts';

const drift = (snapshotBookQuantity: number, currentBookQuantity: number, colorName = '', sizeName = '') => ({
  colorName,
  sizeName,
  snapshotBookQuantity,
  currentBookQuantity,
});

it('finds the rows whose book quantity moved by as much as stock counts', () => {
  const rows = [drift(3, 3.00004), drift(3, 3.00005), drift(1, 1), drift(-1, 1)];
  expect(detectSkuSnapshotDriftsFromRows(rows)).toEqual([rows[1], rows[3]]);
});

it('lists the drifts with the unit of each product', () => {
  const lines: InventoryCheckDriftLine[] = [
    { productCode: 'A1', skuSnapshotDrifts: [drift(5, 3, '红', 'M'), drift(-1, 2, '红')] },
    { productCode: 'B2', skuSnapshotDrifts: [drift(1.5, 1.25)], measureUnit: '公斤' },
    {
      productCode: 'C3',
      skuSnapshotDrifts: [drift(24, 36)],
      measure: { kind: 'pack', unitName: '箱', ratio: 12, displayAsPack: true },
    },
  ];
  expect(getInventoryCheckSnapshotDriftAlert('recount', lines)).toEqual({
    title: '盘点期间库存有变动',
    message: [
      '以下商品在盘点期间有新开单或进货，系统里的库存变了：',
      '',
      'A1',
      '  红 M：5 → 3（−2）',
      '  账面：-1 → 2（+3）',
      '',
      'B2',
      '  账面：1.5kg → 1.25kg（−0.25kg）',
      '',
      'C3',
      '  账面：24 → 36（+12）',
      '',
      '您刚才填的数量可能已经不准了，请先回去核对一下再提交。',
    ].join('\n'),
  });
});

it('lets a confirmation cover only the drifts that the user saw', () => {
  const seen = [
    { lineId: 'l1', productCode: 'A1', skuSnapshotDrifts: [drift(5, 3)] },
    { lineId: null, productCode: 'B2', skuSnapshotDrifts: [drift(1, 2)] },
  ];
  const confirmed = inventoryBookReviewKey(seen);
  expect(confirmed).toBe(
    '[["l1",[{"colorName":"","sizeName":"","snapshotBookQuantity":5,"currentBookQuantity":3}]],' +
      '["B2",[{"colorName":"","sizeName":"","snapshotBookQuantity":1,"currentBookQuantity":2}]]]',
  );
  expect(reviewInventoryBookSnapshot(null, confirmed)).toBe('review');
  expect(reviewInventoryBookSnapshot(confirmed, inventoryBookReviewKey(seen))).toBe('rebase');
  expect(reviewInventoryBookSnapshot(confirmed, inventoryBookReviewKey(seen.toReversed()))).toBe('review');
  expect(reviewInventoryBookSnapshot(confirmed, inventoryBookReviewKey([]))).toBe('submit');
});
