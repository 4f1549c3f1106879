/*
 * Checks how recorded notes and orders are read, from the answer of the recognition to the line on
 * a bill. Each note is written as a table followed by the result it should have; it passes through
 * recognition, matching, reading of rows and filling of lines, and the outcome is put into the
 * same short text for comparison. Where the code has a doubt, the text of that doubt is the
 * result, so a case can also demand that somebody is asked. Sales orders take a shorter way: they
 * are compared as rows, before any lines are filled.
 */
import * as reader from '@marwinto/client-core/ocr';
import { BUYER, openRecordedShop } from '@marwinto/client-core/ocr/testing';
import type { Database } from '@marwinto/object-store';
import {
  ocrTableOf,
  RECORDED_GOODS,
  RECORDED_SALES_ORDERS,
  type RecordedGoods,
} from '@marwinto/shared/ocr/testing';
import { expect, it } from 'vitest';
import { recognizeDocumentInSession } from '../../shell/services/index.ts';
import { answered, loginData, openSession } from '../../shell/session/testing/signed-in.ts';
import { fromAdminProduct } from '../bills/index.ts';
import { fillLines } from './fill-lines.ts';
import { doubtOf, indexGoods, type OcrImportRow } from './import-row.ts';
import { nameProducts, readRows, toImageInput } from './match-rows.ts';
import * as rules from './matching.ts';
import { NOTE_CELLS } from './testing/note-cells.ts';
import { NOTE_LAYOUTS } from './testing/note-layouts.ts';

/**
 * Adds sizes in several forms, such as '41' beside '41码' and '75B', and an inactive product whose
 * id isn't its code. Results name products by id, so the two can be told apart.
 */
const GOODS: readonly RecordedGoods[] = [
  ...RECORDED_GOODS,
  { id: 'X520', code: 'X520 马丁靴', cost: 88, colors: ['黑色', '棕色'], sizes: ['41', '42'] },
  { id: 'X530', code: 'X530 单鞋', cost: 60, colors: ['黑色'], sizes: ['41码', '42码'] },
  { id: 'K900', code: 'K900 手套', cost: 8 },
  { id: 'N75', code: 'N75 文胸', cost: 18, colors: ['肤色', '黑色'], sizes: ['75B', '80B'] },
  { id: 'Q18', code: 'Q18 四件套', cost: 95, colors: ['粉色', '灰色'], sizes: ['1.5米', '1.8米'] },
  { id: 'C110', code: 'C110 童裤', cost: 30, colors: ['黑色'], sizes: ['100', '110'] },
  { id: 'W66 of last year', code: 'W66 旧款围巾', cost: 21, status: 'inactive' },
];

/**
 * The spreads make copies, so the login data that other tests share stays as it is.
 */
const OWNER = {
  stored: { ...loginData, user: { ...loginData.user, isSuperAdmin: true }, catalogVerified: true },
};
/** Any picture will do, because the recognised rows are given. */
const IMAGE = 'data:image/png;base64,AAAA';

it.each(Object.entries({ ...NOTE_CELLS, ...NOTE_LAYOUTS }))(
  '%s: each row is right, or somebody is asked',
  async (_, texts) => {
    const database = await openRecordedShop(GOODS);
    // The notes of one text share a database. The soft expectation lets the loop go on after a
    // mismatch, so one run reports each note that is wrong.
    for (const [note, lines] of texts.flatMap(separateNotes)) {
      expect.soft((await readNote(database, note)).join(', '), note).toBe(lines);
    }
  },
);

/** Several notes may share the first line of a text. */
function separateNotes(text: string): readonly (readonly [note: string, lines: string])[] {
  const [header = ''] = text.split('\n', 1);
  // A note ends at the first ' => ', and the rest of that line is its result. 'H\na => 1\nb => 2'
  // gives 'H\na' with '1' and 'H\nb' with '2': the second match begins with the line break that
  // the first one left, so the header can be put straight in front.
  return Array.from(text.matchAll(/([\s\S]+?)\s=> (.*)/g), ([, rows = '', lines = ''], index) => [
    index === 0 ? rows : header + rows,
    lines,
  ]);
}

const inOrder = (rows: readonly OcrImportRow[]) => rows.toSorted((a, b) => a.place - b.place);

/** Reads a note all the way from the cells on the paper. */
async function readNote(database: Database, note: string): Promise<readonly string[]> {
  const { session } = openSession({ 'ocr.recognizePurchaseTable': answered(ocrTableOf(note)) }, OWNER);
  const sources = await recognizeDocumentInSession(session, { scene: 'purchase', image: IMAGE }, reader);
  const match = reader.matchPurchaseImage(database, BUYER, toImageInput(sources, ''));
  // Purchases take the cost as the price of the goods; the orders below take the retail price.
  const goods = match.products.map((product) => fromAdminProduct(product, 'cost'));
  const rows = readRows(rules, nameProducts(sources, match), goods, 'purchase');
  return inOrder(rows).map((row) => {
    if (row.source.isReturned) return '退货';
    // Each row is filled alone, so its line can't be merged with another row's, and a problem
    // belongs to this row for certain.
    const filled = fillLines([row], indexGoods(goods), 'purchase');
    // A doubt about the row itself goes before a problem in filling it. If there is neither, yet
    // no line came out, the result is a question mark.
    const doubt = doubtOf(row, 'purchase') || ('problem' in filled && filled.problem);
    const [line] = 'lines' in filled ? filled.lines : [];
    if (doubt || !line) return doubt || '?';
    // The line may know many sizes; the one that this row has filled is the one with a quantity.
    const sku = line.skus.find(({ skuBusinessId }) => line.qtyBySku[skuBusinessId]);
    const spec = line.specMode === 'multi' ? ` ${sku?.colorName}${sku?.sizeName}` : '';
    const id = sku?.skuBusinessId ?? '';
    return `${line.productId}${spec} ${line.qtyBySku[id]} @ ${line.priceBySku[id]}`;
  });
}

it('orders come to what the customer has written', async () => {
  const database = await openRecordedShop();
  for (const { name, answer, lines } of RECORDED_SALES_ORDERS) {
    const { session } = openSession({ 'ocr.recognizeSalesOrder': answered(answer) }, OWNER);
    const sources = await recognizeDocumentInSession(session, { scene: 'sales', image: IMAGE }, reader);
    // Rows without a product add no id, so just the recognised products are read from the
    // database.
    const ids = sources.flatMap(({ productId }) => productId ?? []);
    const goods = reader
      .readOcrProducts(database, BUYER, ids)
      .map((product) => fromAdminProduct(product, 'retail'));
    // A row without a product is a bare '?'. Without a quantity the price is hidden as well: a
    // price of 52 then gives '? @ ?', not '? @ 52'.
    const read = inOrder(readRows(rules, sources, goods, 'sales')).map(({ productId, quantity, price }) =>
      productId ? `${productId} ${quantity ?? '?'} @ ${quantity === null ? '?' : (price ?? '?')}` : '?',
    );
    expect.soft(read, name).toEqual(lines);
  }
});
