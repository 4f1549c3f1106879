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
import { nameProducts, readRows } from './match-rows.ts';
import * as rules from './matching.ts';
import { NOTE_LAYOUTS } from './testing/note-layouts.ts';

const GOODS: readonly RecordedGoods[] = [
  ...RECORDED_GOODS,
  { id: 'X520', code: 'X520 马丁靴', cost: 88, colors: ['黑色', '棕色'], sizes: ['41', '42'] },
  { id: 'X530', code: 'X530 单鞋', cost: 60, colors: ['黑色'], sizes: ['41码', '42码'] },
  { id: 'K900', code: 'K900 手套', cost: 8 },
  { id: 'W66 of last year', code: 'W66 旧款围巾', cost: 21, status: 'inactive' },
];

/** A note with one table, and what becomes of each of its rows: a line of the bill, or why somebody has to look at it. */
type WrittenNote = readonly [rows: string, ...lines: readonly string[]];

const RETURN = '单上注明了退货，请确认是否为退货行';

/** The ways in which suppliers write, by the headers of their notes. */
const FORMS: readonly (readonly [form: string, Readonly<Record<string, readonly WrittenNote[]>>])[] = [
  [
    'goods that may have gone back',
    {
      '款号 | 数量 | 单价 | 备注': [
        ['W66 | 2 | 21 | 退', RETURN],
        ['W66 | 2 | 21 | 退2条', RETURN],
        ['W66 | 2 | 21 | 次品已退', RETURN],
        ['W66 | 2 | 21 | 上次退货', '退货'],
        ['W66 | 2 | 21 | 可退货', 'W66 2 @ 21'],
        ['W66 | 2 | 21 | 不退不换', 'W66 2 @ 21'],
      ],
      '类型 | 款号 | 数量 | 单价': [
        ['退 | W66 | 2 | 21\n销 | K900 | 3 | 8', RETURN, 'K900 3 @ 8'],
        ['(退) | W66 | 2 | 21', RETURN],
      ],
      '序号 | 款号 | 数量 | 单价': [
        ['1 | W66 | 2 | 21\n | 退货： | |\n2 | K900 | 3 | 8', 'W66 2 @ 21', RETURN],
        ['退货\n1 | W66 | 2 | 21\n补货\n2 | K900 | 3 | 8', RETURN, 'K900 3 @ 8'],
        [' | 退货 | 2 | 42\n1 | K900 | 3 | 8', '没有匹配的商品', 'K900 3 @ 8'],
        ['二、以下为退货 | < | < | <\n1 | W66 | 2 | 21\n合计 | | 2 | 42', RETURN],
      ],
      '恒泰制衣退货单 | < | <\n款号 | 数量 | 单价': [['W66 | 2 | 21\nK900 | 3 | 8', RETURN, RETURN]],
      '恒泰制衣送货单 | < | <\n退货 | < | <\n款号 | 数量 | 单价': [['W66 | 2 | 21', RETURN]],
      '款号 | 颜色 | M | L | 单价': [
        ['M307 | 藏青 | 2 | | 52\n退货 | | | |\nM307 | 藏青 | | 1 | 52', 'M307 藏青M 2 @ 52', RETURN],
      ],
    },
  ],
  [
    'packs that say what they hold',
    {
      '款号 | 数量 | 单位 | 单价': [
        ['S312 | 2 | 箱(12件) | 120', 'S312 24 @ 10'],
        ['S312 | 2 | 12件/箱 | 120', 'S312 24 @ 10'],
        ['S312 | 2 | 箱（10双） | 100', 'S312 20 @ 10'],
        ['S312 | 24 | 12件/箱 | 10', '单位对不上'],
        ['S312 | 2 | 12件 | 120', '单位对不上'],
        ['W66 | 2 | 每包10条 | 210', 'W66 20 @ 21'],
        ['W66 | 2 | 包/10 | 210', 'W66 20 @ 21'],
        ['W66 | 2 | 包(10kg) | 210', '单位对不上'],
        ['T118 | 3 | 1手=5件 | 82.5', 'T118 15 @ 16.5'],
        ['K900 | 1 | 大箱(100双) | 800', 'K900 100 @ 8'],
        ['B08 | 3 | 卷(50米) | 900', '单位对不上'],
      ],
      '款号 | 数量 | 单位 | 单价 | 金额': [
        ['K900 | 2 | 10双装/盒 | 8/双 | 160', '单价看不清'],
        ['S312 | 2 | 箱(12件) | 10 | 240', '单位对不上'],
      ],
    },
  ],
  [
    'figures without a unit, for goods of the pack',
    {
      '款号 | 数量 | 单价 | 金额': [
        ['T118 | 50 | 16.5 | 825', 'T118 50 @ 16.5'],
        ['T118 | 10 | 82.5 | 825', 'T118 50 @ 16.5'],
        ['T118 | 50 | 18 | 900', 'T118 50 @ 18'],
        ['T118 | 10 | 75 | 750', 'T118 50 @ 15'],
        ['T118 | 10 | 40 | 400', '单位对不上'],
        ['S312 纯棉袜 | 2 | 120 | 240', 'S312 24 @ 10'],
        ['S312 纯棉袜 | 30 | 9.5 | 285', 'S312 30 @ 9.5'],
      ],
      '款号 | 数量 | 单价': [
        ['S312 | 2 | 132', 'S312 24 @ 11'],
        ['S312 | 2 | 35', '单位对不上'],
        ['S312 | 2 | ', '单价看不清'],
        ['S312 | 2箱 | 10', '单位对不上'],
        ['S312 | 24件 | 120', '单位对不上'],
      ],
    },
  ],
  [
    'figures that were ticked off',
    {
      '款号 | 数量 | 单价': [
        ['W66 | 20√ | 21', 'W66 20 @ 21'],
        ['W66 | √20 | 21√', 'W66 20 @ 21'],
        ['W66 | 20、 | 21', 'W66 20 @ 21'],
        ['W66 | 20条 ✓ | 21、', 'W66 20 @ 21'],
        ['W66 | 二十√ | 21。', 'W66 20 @ 21'],
        ['W66 | √ | 21', '数量看不清'],
        ['W66 | 24/22√ | 21', '数量看不清'],
        ['S312 | 2箱√ | 120', 'S312 24 @ 10'],
        ['S312 | 2箱 | 120/箱√', 'S312 24 @ 10'],
        ['B08 | 2米5√ | 18', 'B08 2.5 @ 18'],
      ],
      '款号 | 颜色 | M | L | 单价': [
        ['M307 | 藏青 | 2√ | √3 | 52√', 'M307 藏青M 2 @ 52', 'M307 藏青L 3 @ 52'],
      ],
      '款号 | 数量 | 单位 | 单价 | 金额': [['S312 | 2√ | 箱√ | 120 | 240√', 'S312 24 @ 10']],
    },
  ],
  [
    'packs whose name is misread',
    {
      '款号 | 数量 | 单价': [
        ['S312 | 2香 | 120', 'S312 24 @ 10'],
        ['S312 | 2 香 | 10/件', 'S312 24 @ 10'],
        ['S312 | 2 | 120/香', 'S312 24 @ 10'],
        ['S312 | 24件 | 120/相', 'S312 24 @ 10'],
        ['T118 | 3守 | 82.5', 'T118 15 @ 16.5'],
        ['T118 | 3首 | 82.5', 'T118 15 @ 16.5'],
        ['S312 | 2和 | 120', '单位对不上'],
        ['W66 | 2香 | 210', '单位对不上'],
      ],
      '款号 | 数量 | 单位 | 单价': [
        ['S312 | 2 | 香 | 120', 'S312 24 @ 10'],
        ['S312 | 2 | 香(12件) | 120', 'S312 24 @ 10'],
      ],
      '款号 | 数量(香) | 单价': [['S312 | 2 | 120', 'S312 24 @ 10']],
      '款号 | 数量 | 单价(元/香)': [['S312 | 2 | 120', 'S312 24 @ 10']],
    },
  ],
  [
    'goods that are known by their number',
    {
      '款号 | 数量 | 单价': [
        ['W66 | 3 | 21', 'W66 3 @ 21'],
        ['W66 | 3 | 25', 'W66 3 @ 25'],
        ['K900 | 3 | 12', 'K900 3 @ 12'],
        ['K900 羊皮手套 | 3 | 8', 'K900 3 @ 8'],
        ['K900 羊皮手套 | 3 | 15', '有一款可能对得上，请核对'],
        ['K900 羊皮手套 | 3 | 8/打', '单位对不上'],
        ['K900 手套 | 3 | 8/打', '单位对不上'],
        ['K900 手套 | 3个 | 8/打', '单价看不清'],
        ['K901 | 3 | 8', '没有匹配的商品'],
        ['T118 | 3手 | 90', 'T118 15 @ 18'],
        ['B08 | 3米 | 20', 'B08 3 @ 20'],
        ['B08 | 3码 | 18', '单位对不上'],
      ],
    },
  ],
  [
    'colours and sizes in one cell',
    {
      '款号 | 颜色 | 数量 | 单价': [
        ['X520 | 黑色/41 | 2 | 88', 'X520 黑色41 2 @ 88'],
        ['X520 | 棕 42码 | 2 | 88', 'X520 棕色42 2 @ 88'],
        ['X520 | 黑色41码 | 2 | 88', 'X520 黑色41 2 @ 88'],
        ['X520 | 41/黑色 | 2 | 88', 'X520 黑色41 2 @ 88'],
        ['X520 | 黑色/43 | 2 | 88', '颜色尺码对不上'],
        ['X530 | 黑色(42) | 2 | 60', 'X530 黑色42码 2 @ 60'],
        ['Y613 | 雾蓝均码 | 2 | 74', 'Y613 雾蓝均码 2 @ 74'],
      ],
      '款号 | 规格 | 数量 | 单价': [
        ['X520 | 黑色/41 | 2 | 88', 'X520 黑色41 2 @ 88'],
        ['M307 | 藏青、XL | 2 | 52', 'M307 藏青XL 2 @ 52'],
      ],
      '款号 | 颜色 | 尺码 | 数量 | 单价': [
        ['X520 | 黑色 | 42码 | 2 | 88', 'X520 黑色42 2 @ 88'],
        ['X530 | 黑 | 42 | 2 | 60', 'X530 黑色42码 2 @ 60'],
        ['X520 | 黑色 | 43码 | 2 | 88', '颜色尺码对不上'],
      ],
    },
  ],
];

const OWNER = {
  stored: { ...loginData, user: { ...loginData.user, isSuperAdmin: true }, catalogVerified: true },
};
/** A picture of anything: what is recognised is given. */
const IMAGE = 'data:image/png;base64,AAAA';

it.each(FORMS)('%s are lines of the bill, or somebody is asked', async (_, notesByHeader) => {
  const database = await openRecordedShop(GOODS);
  for (const [header, notes] of Object.entries(notesByHeader)) {
    for (const [rows, ...lines] of notes) {
      const note = `${header}\n${rows}`;
      expect.soft(await readNote(database, note), note).toEqual(lines);
    }
  }
});

it.each(Object.entries(NOTE_LAYOUTS))('%s: each row is right, or somebody is asked', async (_, notes) => {
  const database = await openRecordedShop(GOODS);
  for (const text of notes) {
    const [note = '', lines] = text.split(/\n *=> /);
    expect.soft((await readNote(database, note)).join(', '), note).toBe(lines);
  }
});

const inOrder = (rows: readonly OcrImportRow[]) => rows.toSorted((a, b) => a.place - b.place);

/** The whole way from the cells on the paper. */
async function readNote(database: Database, note: string): Promise<readonly string[]> {
  const { session } = openSession({ 'ocr.recognizePurchaseTable': answered(ocrTableOf(note)) }, OWNER);
  const sources = await recognizeDocumentInSession(session, { scene: 'purchase', image: IMAGE }, reader);
  const match = reader.matchPurchaseImage(database, BUYER, {
    supplierId: '',
    rows: sources.map(({ code, price: unitPrice, quantity: rawQuantity, unit: rawUnit, priceUnit }) => ({
      ...{ code, unitPrice, rawQuantity, rawUnit, rawPriceUnit: priceUnit },
    })),
  });
  const goods = match.products.map((product) => fromAdminProduct(product, 'cost'));
  const rows = readRows(rules, nameProducts(sources, match), goods, 'purchase');
  return inOrder(rows).map((row) => {
    if (row.source.isReturned) return '退货';
    const filled = fillLines([row], indexGoods(goods), 'purchase');
    const doubt = doubtOf(row, 'purchase') || ('problem' in filled && filled.problem);
    const [line] = 'lines' in filled ? filled.lines : [];
    if (doubt || !line) return doubt || '?';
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
    const ids = sources.flatMap(({ productId }) => productId ?? []);
    const goods = reader
      .readOcrProducts(database, BUYER, ids)
      .map((product) => fromAdminProduct(product, 'retail'));
    const read = inOrder(readRows(rules, sources, goods, 'sales')).map(({ productId, quantity, price }) =>
      productId ? `${productId} ${quantity ?? '?'} @ ${quantity === null ? '?' : (price ?? '?')}` : '?',
    );
    expect.soft(read, name).toEqual(lines);
  }
});
