import { expect, it } from 'vitest';
import { formatRetailOrInventoryError, formatRetailRecoveryNotice } from './messages.ts';

it.each([
  [
    '本单待确认，请联网后继续确认。详情',
    '该笔待确认交易正在核实，不影响为其他客户开单，可点击上方提示条查一下进度',
  ],
  [
    '交易正在确认 inventory snapshot conflict',
    '该笔待确认交易正在核实，不影响为其他客户开单，可点击上方提示条查一下进度',
  ],
  ['Inventory SNAPSHOT conflict for check C1', '库存已变动，请刷新库存后重新核对盘点'],
  ['conflict inventory snapshot', 'conflict inventory snapshot'],
  ['单据待确认', '单据待确认'],
])('shows "%s" as "%s"', (message, shown) => {
  expect(formatRetailOrInventoryError(message)).toBe(shown);
});

it('tells in one line what became of each pending trade', () => {
  const confirmed = [
    { billNo: 'B1', table: 'sales_orders' },
    { billNo: '', table: 'customer_asset_flows' },
  ];
  expect(formatRetailRecoveryNotice({ confirmed, remainingCount: 2 })).toBe(
    '已确认入账：B1、积分调整；仍有 2 笔待确认，请检查网络后重试',
  );
  const rejected = [{ billNo: 'B3', message: '库存不足' }];
  const needsReview = [{ billNo: 'B4' }];
  expect(
    formatRetailRecoveryNotice({ rejected, needsReview, separator: ' | ', rejectedPrefix: '已拒绝' }),
  ).toBe('已拒绝：B3（库存不足） | 请核对历史流水/单据，切勿直接重录：B4（）');
  expect(formatRetailRecoveryNotice({ remainingCount: 0, emptyMessage: '已处理' })).toBe('已处理');
  expect(formatRetailRecoveryNotice({})).toBe('');
});
