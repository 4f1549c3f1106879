/*
 * Holds customers' orders as the server answers them, each beside the lines expected from it.
 * `answerOf` completes short items to full answers, so a case spells out only what matters to it.
 * The expected lines are in the goods' own units, whereas the answers keep the written figures, so
 * the conversion is left to the code that reads them.
 */
import type { SalesOrderOcrRecognizedItem } from '../sales-order.ts';

/** The server's answer to a photographed order of a customer, and what has to come out of it for `RECORDED_GOODS`. */
export interface RecordedSalesOrder {
  readonly name: string;
  readonly answer: {
    readonly items: readonly SalesOrderOcrRecognizedItem[];
    readonly metadata: {
      readonly source: 'qwen';
      readonly duration: number;
      /**
       * Matches the 11 entries of `RECORDED_GOODS`.
       */
      readonly catalogSize: number;
      readonly strategy: 'single_pass';
    };
  };
  /** The goods of each line with their amounts in the unit of the goods; a question mark stands for the user's part. */
  readonly lines: readonly string[];
}

/**
 * The three raw fields must be given, even if null, because the defaults are derived from them;
 * anything else given replaces its default.
 */
type WrittenItem = Pick<SalesOrderOcrRecognizedItem, 'rawName' | 'rawQuantity' | 'rawUnit'> &
  Partial<SalesOrderOcrRecognizedItem>;

/**
 * The item is spread last so that its own fields win: D905 stays 'ambiguous' with two candidates
 * although its matched id alone would make it 'exact' with one. `quantity` only repeats the raw
 * figure, or 0 for null: 3箱 of S312 carry 3, while 36 are expected.
 */
function answerOf(...items: readonly WrittenItem[]): RecordedSalesOrder['answer'] {
  return {
    items: items.map((item) => ({
      rawQuantityText: `${item.rawQuantity ?? ''}${item.rawUnit ?? ''}`,
      quantity: item.rawQuantity ?? 0,
      matchedProductBusinessId: null,
      matchConfidence: item.matchedProductBusinessId ? 'exact' : 'none',
      candidateBusinessIds: item.matchedProductBusinessId ? [item.matchedProductBusinessId] : [],
      unitConversionStatus: item.rawUnit ? 'exact' : 'none',
      quantityDenomination: 'base',
      inferredNewProductMeasureUnit: null,
      ...item,
    })),
    metadata: { source: 'qwen', duration: 6200, catalogSize: 11, strategy: 'single_pass' },
  };
}

/**
 * A unit beside the price alone counts for the quantity too: 2 at 120 per 箱 are 24 at 10, and 2 at
 * 6 per 斤 are 1 kg at 12. An ambiguous match is expected as a bare "?", even with a matched id.
 */
export const RECORDED_SALES_ORDERS: readonly RecordedSalesOrder[] = [
  {
    name: 'boxes, kilos and a price per another unit',
    answer: answerOf(
      {
        rawName: '纯棉袜',
        rawQuantity: 2,
        rawUnit: null,
        rawUnitPrice: 120,
        rawPriceUnit: '箱',
        matchedProductBusinessId: 'S312',
      },
      { rawName: '袜子', rawQuantity: 3, rawUnit: '箱', matchedProductBusinessId: 'S312' },
      {
        rawName: '纽扣',
        rawQuantity: 2,
        rawUnit: null,
        rawUnitPrice: 6,
        rawPriceUnit: '斤',
        matchedProductBusinessId: 'buttons',
      },
      { rawName: '斜纹布', rawQuantity: 2.5, rawUnit: '米', matchedProductBusinessId: 'B08' },
      { rawName: '围巾', rawQuantity: 1, rawUnit: '打', matchedProductBusinessId: 'W66' },
    ),
    lines: ['S312 24 @ 10', 'S312 36 @ ?', 'buttons 1 @ 12', 'B08 2.5 @ ?', 'W66 ? @ ?'],
  },
  {
    name: 'names without prices, one of which several products fit',
    answer: answerOf(
      {
        rawName: 'M307 藏青 L',
        rawQuantity: 2,
        rawUnit: '件',
        colorName: '藏青色',
        sizeName: 'l',
        matchedProductBusinessId: 'M307',
      },
      {
        rawName: '灯芯绒',
        rawQuantity: 1,
        rawUnit: '件',
        matchConfidence: 'ambiguous',
        matchedProductBusinessId: 'D905',
        candidateBusinessIds: ['D905', 'F590'],
      },
      { rawName: '看不清的一行', rawQuantity: null, rawUnit: null, matchedProductBusinessId: 'T118' },
    ),
    lines: ['M307 2 @ ?', '?', 'T118 ? @ ?'],
  },
  {
    name: 'goods of the pack, ordered with and without a unit',
    answer: answerOf(
      ...(
        [
          ['S312', 30, null, 5],
          ['S312', 30, null],
          ['S312', 1, null, 12],
          ['S312', 24, '件', 12],
          ['S312', 2, '箱', 144],
          ['S312', 2, '香', 144],
          ['S312', 2, '箱(10件)', 120],
          ['S312', 2, '打'],
          ['T118', 50, null, 20],
          ['T118', 5, null, 0],
          ['T118', 3, '手', 100],
          ['T118', 1.5, null, 20],
        ] as const
      ).map(([id, rawQuantity, rawUnit, rawUnitPrice]) => {
        // Rows of three leave the price undefined, hence "30 @ ?". In "箱(10件)" the written size
        // beats the 12 on file: 2 boxes at 120 are 20 at 12.
        const written = { rawQuantity, rawUnit, rawUnitPrice };
        return { rawName: id, matchedProductBusinessId: id, ...written };
      }),
    ),
    lines: [
      'S312 30 @ 5',
      'S312 30 @ ?',
      'S312 1 @ 12',
      'S312 24 @ 12',
      'S312 24 @ 12',
      'S312 24 @ 12',
      'S312 20 @ 12',
      'S312 ? @ ?',
      'T118 50 @ 20',
      'T118 5 @ 0',
      'T118 15 @ 20',
      'T118 ? @ ?',
    ],
  },
  { name: 'a photograph of nothing', answer: answerOf(), lines: [] },
];
