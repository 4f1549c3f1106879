import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { describe, expect, it } from 'vitest';
import type { Answers } from '../testing/scene.ts';
import { connectScene } from '../testing/show-scene.tsx';
import { readDocumentDetail } from './read-document-detail.ts';
import { ANSWERS, ROWS, SALE } from './testing/documents.ts';

const offer = (answers: Answers = {}) =>
  connectScene({ render: () => null, answers: { ...ANSWERS, ...answers } });

function rowOf(type: DocumentCenterType) {
  const row = ROWS.find(({ documentType }) => documentType === type);
  if (!row) throw new Error(type);
  return row;
}

describe('the detail of a document', () => {
  it.each<readonly [DocumentCenterType, readonly string[], object]>([
    ['purchase', ['M307  / L 20 件 52', 'M307 藏青 / L 30 件 52'], { paid: 600, unpaid: 2000 }],
    ['salesReturn', ['M307 藏青 / L −20 件 52', 'M307 黑色 / L 10 件 52'], { amount: -520 }],
    ['purchaseReturn', ['M307 藏青 / L 10 件 52'], { amount: 520 }],
    ['inventoryCheck', ['M307 加绒连帽卫衣加厚款 藏青 / L 9 件 undefined'], { difference: -3 }],
    ['inventoryTransfer', ['M307 加绒连帽卫衣加厚款 藏青 / L 120 件 undefined'], {}],
    ['receipt', [], { allocations: [{ orderBillNo: 'SO-20261203-110518-w2e', amount: 12_000 }] }],
    ['payment', [], { allocations: [] }],
    ['expense', [], { remark: '一月房租' }],
  ])('of the kind %s is that of its very number', async (type, lines, fields) => {
    offer();
    const row = rowOf(type);
    const detail = await readDocumentDetail(row);
    expect(detail).toMatchObject({ billNo: row.billNo, cancelled: false, ...fields });
    expect(
      detail.lines.map((line) => `${line.code} ${line.specText} ${line.quantityText} ${line.unitPrice}`),
    ).toEqual(lines);
  });

  it('names what a sold thing has of colour and size', async () => {
    const [line] = SALE.lines;
    const lines = ['M', ''].map((sizeName) => ({ ...line, colorName: '', sizeName }));
    offer({
      lookup: async (billNo) => ({ ...SALE, billNo, lines }) as typeof SALE,
    });
    const detail = await readDocumentDetail(rowOf('sales'));
    expect(detail.lines.map(({ specText }) => specText)).toEqual(['M', '']);
  });

  it('fails when another document answers', async () => {
    offer({
      lookup: async () => SALE,
      listPurchaseOrders: async () => ({ items: [], hasMore: false, nextOffset: 0 }),
    });
    const message = '未找到这张单据，请刷新列表后重试';
    await expect(readDocumentDetail(rowOf('sales'))).rejects.toThrow(message);
    await expect(readDocumentDetail(rowOf('purchase'))).rejects.toThrow(message);
  });

  it('is settled with the target that it came with, without the customer in it', async () => {
    const { calls } = offer();
    const sale = ROWS.find(({ billNo }) => billNo === SALE.billNo) ?? rowOf('sales');
    const { settlement } = await readDocumentDetail(sale);
    await settlement?.submit({ amount: 100, paymentMethod: 'wechat' }, 'request-1');
    const { customerId, ...documentTarget } = SALE.settlementTarget ?? {};
    const money = { amount: 100, clientRequestId: 'request-1', paymentMethod: 'wechat' };
    expect(calls.at(-1)).toEqual({ name: 'createReceipt', args: [{ customerId, ...money, documentTarget }] });
  });
});
