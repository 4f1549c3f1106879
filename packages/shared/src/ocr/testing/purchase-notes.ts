/*
 * Holds delivery notes as a recogniser would return them, each beside the lines expected from it.
 * The tables are drawn as text and turned into cells by `ocrTableOf`, so a merged title or header
 * is written with "<" and "^" in the places it covers. The expected amounts rest on the costs,
 * packs and units of `RECORDED_GOODS`, so the drawings, the expected lines and that catalogue have
 * to change together. Total rows, signatures and titles are part of the drawings but yield no
 * expected line.
 */
import type { OcrTableData } from '../table.ts';
import { ocrTableOf } from './table-text.ts';

/** The server's answer to a photographed delivery note, and what has to come out of it for `RECORDED_GOODS`. */
export interface RecordedPurchaseNote {
  /**
   * Tells what is special about the paper. It is unique only within this list, as the sales orders
   * also have 'a photograph of nothing'.
   */
  readonly name: string;
  /**
   * Drawn tables all get the type 'with_line' and a confidence of 0.97. In the size matrix, M307
   * starts in row 2 and has "^" in the two rows below, so its cell ends in row 4. The empty answer
   * is written out by hand, because `ocrTableOf('')` would give one row with one blank cell
   * instead of no cells. A "|" at the end of a row adds a blank cell, which keeps rows as wide as
   * their header.
   */
  readonly answer: OcrTableData;
  /**
   * A line as it is read, then the goods that it means and its amounts in their unit: "M307__卫衣 | 藏青 L | 2箱 @ 120 |
   * M307 24 @ 10". A question mark stands for what the user has to fill in.
   */
  readonly lines: readonly string[];
  /** The messages to the user when nothing could be read. */
  readonly errors?: readonly string[];
}

/**
 * Packs become pieces: 10手 at 82.5 are 50 at 16.5. A figure that can't be settled stays open:
 * "24/22" is expected as a question mark although 22 × 46 gives the written 1012. A price that
 * contradicts the amount is kept with a message, as with 4300, while "43。00" is read as 43. Rows
 * remarked as returns or with a negative quantity give no line, but "退D905" gives one with a
 * question to the user. F596 isn't in the catalogue, so its goods are "?". In the side-by-side
 * form the left half comes first, so D905 precedes T118.
 */
export const RECORDED_PURCHASE_NOTES: readonly RecordedPurchaseNote[] = [
  {
    name: 'a printed note with a corrected figure and a new style',
    answer: ocrTableOf(`
      石狮恒泰制衣 送货单 | < | < | < | < | < | < | < | <
      客户：四季青一店 | < | < | < | 2026年12月23日 | < | < | No.0048213 | <
      序号 | 款号 | 品名 | 颜色 | 尺码 | 数量 | 单位 | 单价 | 金额
      1 | M307 | 连帽卫衣 | 藏青 | L | 20 | 件 | 52 | 1040
      2 | M307 | 连帽卫衣 | 酒红 | XL | 12 | 件 | 52 | 624
      3 | T118 | 圆领T恤 | | 均码 | 10 | 手 | 82.5 | 825
      4 | F590 | 灯芯绒阔腿裤 | 咖色 | M | 24 | 条 | 46 | 1104
      5 | F590 | 灯芯绒阔腿裤 | 黑色 | L | 24/22 | 条 | 46 | 1012
      6 | F596 | 短外套 | 奶咖 | M | 20 | 件 | 96 | 1920
      合 计 | < | | | | 98 | | | ￥6525
      送货人：郑国辉 | < | < | < | < | 收货人：林晓燕 | < | < | <`),
    lines: [
      'M307__连帽卫衣 | 藏青 L | 20件 @ 52 | M307 20 @ 52',
      'M307__连帽卫衣 | 酒红 XL | 12件 @ 52 | M307 12 @ 52',
      'T118__圆领T恤 | 均码 | 10手 @ 82.5 | T118 50 @ 16.5',
      'F590__灯芯绒阔腿裤 | 咖色 M | 24条 @ 46 | F590 24 @ 46',
      'F590__灯芯绒阔腿裤 | 黑色 L | ?条 @ 46 金额对不上 | F590 ? @ ?',
      'F596__短外套 | 奶咖 M | 20件 @ 96 | ?',
    ],
  },
  {
    name: 'packs and pieces, with the units beside the figures',
    answer: ocrTableOf(`
      货号 | 数量 | 单价(元) | 金额(元)
      S312 纯棉袜 | 2箱 | 120 | 240
      S312 纯棉袜 | 2箱 | 10/件 | 240
      S312 纯棉袜 | 24件 | 120/箱 | 240
      S312 纯棉袜 | 2 | 120 | 240
      S312 纯棉袜 | 2 | 120／箱 | 240`),
    lines: [
      'S312 纯棉袜 | 2箱 @ 120 | S312 24 @ 10',
      'S312 纯棉袜 | 2箱 @ 10/件 | S312 24 @ 10',
      'S312 纯棉袜 | 24件 @ 120/箱 | S312 24 @ 10',
      'S312 纯棉袜 | 2 @ 120 | S312 24 @ 10',
      'S312 纯棉袜 | 2 @ 120/箱 | S312 24 @ 10',
    ],
  },
  {
    name: 'a size matrix with a return and a remark',
    answer: ocrTableOf(`
      锦绣针织 销售单 | < | < | < | < | < | < | < | <
      货号 | 品名 | 颜色 | M | L | XL | 单价(元) | 小计 | 备注
      M307 | 加绒连帽卫衣 | 藏青 | 2 | 三 | ５ | 52 | 520 | 注：缺2XL
      ^ | ^ | 酒红 | 2+3=5 | — | 10/8 | 52 | | 金额已付
      ^ | ^ | 米白 | 1 | 0 | | 52 | 52 | 退货
      合计 | | | 8 | 3 | 13 | | 1248 |`),
    lines: [
      'M307__加绒连帽卫衣 | 藏青 M | 2 @ 52 | M307 2 @ 52',
      'M307__加绒连帽卫衣 | 藏青 L | 3 @ 52 | M307 3 @ 52',
      'M307__加绒连帽卫衣 | 藏青 XL | 5 @ 52 | M307 5 @ 52',
      'M307__加绒连帽卫衣 | 酒红 M | 5 @ 52 | M307 5 @ 52',
      'M307__加绒连帽卫衣 | 酒红 XL | ? @ 52 | M307 ? @ ?',
    ],
  },
  {
    name: 'sizes in a second header row',
    answer: ocrTableOf(`
      款 号 | 颜 色 | 尺 码 | < | < | 单 价 | 金 额
      ^ | ^ | S | M | L | ^ | ^
      Q210 高腰A字半身裙 | 黑色 | 6 | 12 | | 57 | 1026
      Q210 高腰A字半身裙 | 咖 | | 4 | | 57 | 228`),
    lines: [
      'Q210__高腰A字半身裙 | 黑色 S | 6 @ 57 | Q210 6 @ 57',
      'Q210__高腰A字半身裙 | 黑色 M | 12 @ 57 | Q210 12 @ 57',
      'Q210__高腰A字半身裙 | 咖 M | 4 @ 57 | Q210 4 @ 57',
    ],
  },
  {
    name: 'handwriting with a misread decimal',
    answer: ocrTableOf(`
      款号 | 数量 | 单价 | 金额
      W66 羊绒围巾 | 十二条 | 21 | 252
      D905 灯芯绒衬衫 | 6 | 4300 | 258
      D905 灯芯绒衬衫 | 6件 | 43。00 | 258
      B08 全棉斜纹面料 | 2米5 | 18 | 45
      T118 纯棉圆领T恤 | 一 | 82·5 | 82.5`),
    lines: [
      'W66 羊绒围巾 | 12条 @ 21 | W66 12 @ 21',
      'D905 灯芯绒衬衫 | 6 @ 4300 金额对不上 | D905 6 @ 4300',
      'D905 灯芯绒衬衫 | 6件 @ 43 | D905 6 @ 43',
      'B08 全棉斜纹面料 | 2.5米 @ 18 | B08 2.5 @ 18',
      'T118 纯棉圆领T恤 | ? @ 82.5 金额对不上 | T118 ? @ ?',
    ],
  },
  {
    name: 'a layout with glued headers and the style written once',
    answer: ocrTableOf(`
      货号颜色 | 数量 | 进价 | 吊牌价 | 条码
      D905 焦糖 | 15 | 43 | 168 | 6900000000019
      墨绿 | 3 | 43 | 168 | 6900000000026
      Y613 雾蓝 | 24 | 74 | 398 | 6900000000033`),
    lines: [
      'D905 | 焦糖 | 15 @ 43 | D905 15 @ 43',
      'D905 | 墨绿 | 3 @ 43 | D905 3 @ 43',
      'Y613 | 雾蓝 | 24 @ 74 | Y613 24 @ 74',
    ],
  },
  {
    name: 'a colour to a row, under a merged style',
    answer: ocrTableOf(`
      款号 | 名称 | 颜色 | 尺码 | 件数 | 重量(kg) | 批发价 | 合计
      Y613 | 仿貂绒开衫 | 雾蓝 | 均码 | 24 | 12.5 | 74 | 1776
      ^ | 仿貂绒开衫 | 奶白 | 均码 | 24 | 12.5 | 74 | 1776
      〃 | 〃 | 雾蓝 | 均码 | 1 | 0.5 | 74 | 74
      | 防水围裙 | | | 10 | 3 | 9.5 | 95
      | | 黑色 | | 5 | 1.5 | 9.5 | 47.5`),
    lines: [
      'Y613__仿貂绒开衫 | 雾蓝 均码 | 24 @ 74 | Y613 24 @ 74',
      'Y613__仿貂绒开衫 | 奶白 均码 | 24 @ 74 | Y613 24 @ 74',
      'Y613__仿貂绒开衫 | 雾蓝 均码 | 1 @ 74 | Y613 1 @ 74',
      '防水围裙 | 10 @ 9.5 | apron 10 @ 9.5',
      '防水围裙 | 黑色 | 5 @ 9.5 | apron 5 @ 9.5',
    ],
  },
  {
    name: 'names alone',
    answer: ocrTableOf(`
      品名 | 数量 | 单价
      防水围裙 | 10 | 9.5
      产品说明书 | 200 | 0.1
      合计 | 210 |`),
    lines: ['防水围裙 | 10 @ 9.5 | apron 10 @ 9.5', '产品说明书 | 200 @ 0.1 | ?'],
  },
  {
    name: 'goods by weight, priced by another unit',
    answer: ocrTableOf(`
      品名 | 重量(kg) | 单价(元/斤) | 金额
      散装纽扣 | 2.5 | 6 | 30
      散装纽扣 | 5斤半 | 6 | 33`),
    lines: ['散装纽扣 | 2.5kg @ 6/斤 | buttons 2.5 @ 12', '散装纽扣 | 5.5斤 @ 6/斤 | buttons 2.75 @ 12'],
  },
  {
    name: 'returned goods between the others',
    answer: ocrTableOf(`
      款号 | 颜色 | 尺码 | 数量 | 单价 | 备注
      D905 灯芯绒衬衫 | 焦糖 | L | 15 | 43 | 
      D905 灯芯绒衬衫 | 焦糖 | M | 3 | 43 | 上次退货
      D905 灯芯绒衬衫 | 米白 | M | -2 | 43 | 
      退D905 | 墨绿 | M | 4 | 43 | `),
    lines: [
      'D905 灯芯绒衬衫 | 焦糖 L | 15 @ 43 | D905 15 @ 43',
      'D905 | 墨绿 M | 4 @ 43 款号含退货标记，请确认是否为退货行 | D905 4 @ 43',
    ],
  },
  {
    name: 'an order form that prints all goods, twice side by side',
    answer: ocrTableOf(`
      款号 | 单价 | 数量 | 金额 | 款号 | 单价 | 数量 | 金额
      M307 | 52 | | | T118 | 82.5 | 2 | 165
      D905 | 43 | 5 | 215 | W66 | 21 | — | `),
    lines: ['D905 | 5 @ 43 | D905 5 @ 43', 'T118 | 2 @ 82.5 | T118 10 @ 16.5'],
  },
  {
    name: 'a photograph of nothing',
    answer: { rows: 0, cols: 0, cells: [], metadata: { source: 'recorded', confidence: 0 } },
    lines: [],
    errors: [],
  },
  {
    name: 'a photograph of something else',
    answer: ocrTableOf(`
      今日特价 | 满300减50
      数量有限 | 先到先得`),
    lines: [],
    errors: ['缺少必需列: 数量', '缺少必需列: 单价'],
  },
];
