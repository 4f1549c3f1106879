import type { Database } from '@marwinto/object-store';
import { reviewOcrAmounts } from '@marwinto/shared/ocr';
import { RECORDED_PURCHASE_NOTES } from '@marwinto/shared/ocr/testing';
import { expect, it } from 'vitest';
import {
  getSuspectedReturnIssueMessage,
  matchPurchaseImage,
  type PurchaseOcrParsedRow,
  parsePurchaseOcrTable,
} from './index.ts';
import { BUYER, openRecordedShop } from './testing/index.ts';

it('reads the recorded delivery notes as a stock keeper does', async () => {
  const database = await openRecordedShop();
  for (const { name, answer, lines, errors = [] } of RECORDED_PURCHASE_NOTES) {
    const { items, logs } = parsePurchaseOcrTable(answer);
    expect.soft(describeLines(database, items), name).toEqual(lines);
    expect.soft(logs.errors, name).toEqual(errors);
  }
});

/** Describes lines in the form of the recorded ones. */
function describeLines(database: Database, rows: readonly PurchaseOcrParsedRow[]): readonly string[] {
  const { products, matches } = matchPurchaseImage(database, BUYER, {
    supplierId: '',
    rows: rows.map(({ productIdentifier: code, unitPrice = null, rawQuantity, rawUnit, rawPriceUnit }) => ({
      code,
      unitPrice,
      rawQuantity,
      rawUnit,
      rawPriceUnit,
    })),
  });
  return rows.map((row, index) => {
    const { rawQuantity: quantity, rawUnit: unit, unitPrice: price = null, rawPriceUnit: priceUnit } = row;
    const product = products.find(({ businessId }) => businessId === matches[index]);
    const base = reviewOcrAmounts({ quantity, unit, price, priceUnit }, product);
    const written = `${quantity ?? '?'}${unit ?? ''} @ ${price ?? '?'}${priceUnit ? `/${priceUnit}` : ''}`;
    const doubts = [row.hasAmountMismatch && '金额对不上', getSuspectedReturnIssueMessage(row)];
    return [
      row.productIdentifier,
      joined(row.colorName, row.sizeName),
      joined(written, ...doubts),
      product ? `${product.businessId} ${base.quantity || '?'} @ ${base.price || '?'}` : '?',
    ]
      .filter(Boolean)
      .join(' | ');
  });
}

function joined(...texts: readonly (string | false | undefined)[]): string {
  return texts.filter(Boolean).join(' ');
}
