import type { AiStreamEvent } from '@marwinto/shared/bridge';
import type { AiChatBody, V2EndpointOutput } from '@marwinto/shared/server-api';
import type { RecordedAnswers } from '../index.ts';

type PurchaseTable = V2EndpointOutput<'ocr.recognizePurchaseTable'>;
type OrderLine = V2EndpointOutput<'ocr.recognizeSalesOrder'>['items'][number];

/** The table of a delivery note. Its first row names the columns, such as 款号, 颜色, 尺码, 数量 and 单价. */
export function purchaseTable(rows: readonly (readonly string[])[]): PurchaseTable {
  const confidence = 0.98;
  const cells = rows.flatMap((texts, row) =>
    texts.map((text, column) => ({
      startRow: row,
      endRow: row,
      startCol: column,
      endCol: column,
      text,
      confidence,
    })),
  );
  const cols = Math.max(...rows.map(({ length }) => length));
  return { rows: rows.length, cols, cells, type: 'with_line', metadata: { source: 'recorded', confidence } };
}

/** A line of a customer's order, counted in pieces. Without a product of the catalogue it is left to the user. */
export function orderLine(
  rawName: string,
  quantity: number,
  product?: { readonly businessId: string; readonly price?: number },
): OrderLine {
  return {
    rawName,
    rawQuantityText: `${quantity}件`,
    rawQuantity: quantity,
    rawUnit: '件',
    quantity,
    unitPrice: product?.price ?? null,
    matchedProductBusinessId: product?.businessId ?? null,
    matchConfidence: product ? 'exact' : 'none',
    candidateBusinessIds: product ? [product.businessId] : [],
    unitConversionStatus: 'exact',
    quantityDenomination: 'base',
    inferredNewProductMeasureUnit: null,
  };
}

const PERIODS = { week: '本周', month: '本月' };

/** Asks for the period, and answers the choice with figures. Between two pieces there is time to see the first. */
export async function* analyticsAnswer(
  { messages }: AiChatBody,
  pauseMs = 20,
): AsyncGenerator<AiStreamEvent> {
  for (const event of eventsAfter(messages.at(-1)?.turn, messages.length)) {
    yield event;
    await new Promise((resolve) => setTimeout(resolve, pauseMs));
  }
}

function eventsAfter(turn: AiChatBody['messages'][number]['turn'], place: number): readonly AiStreamEvent[] {
  const card = { kind: 'card', interactionMode: 'non_blocking' } as const;
  if (turn?.type !== 'card_reply_turn') {
    const items = Object.entries(PERIODS).map(([id, label]) => ({ id, label }));
    const question = {
      ...card,
      interactionMode: 'blocking',
      cardType: 'decision',
      // Each question has an id of its own, even if it is asked again.
      cardId: `period-${place}`,
    } as const;
    return [
      { type: 'text_delta', delta: '您想看' },
      { type: 'text_delta', delta: '哪段时间？' },
      { type: 'action', action: { ...question, title: '选择时间', payload: { mode: 'select', items } } },
      { type: 'done' },
    ];
  }
  const metrics = [
    { label: '销售额', value: '¥12,800.00' },
    { label: '销量', value: 96 },
  ];
  const series = [
    { label: '外套', value: 8600 },
    { label: '裤装', value: 4200 },
  ];
  return [
    { type: 'text_delta', delta: `${turn.selectedLabel}卖得最好的是外套。` },
    {
      type: 'action',
      action: { ...card, cardType: 'metrics', cardId: 'sales', title: '销售概况', payload: { metrics } },
    },
    {
      type: 'action',
      action: {
        ...card,
        cardType: 'chart',
        cardId: 'categories',
        title: '分类销售额',
        payload: { kind: 'bar', series },
      },
    },
    { type: 'done' },
  ];
}

/** Answers for a trial in which it doesn't matter what is recognised. */
export const RECORDED_ANSWERS: RecordedAnswers = {
  'ai.chat': (question) => analyticsAnswer(question),
  'ai.suggestProductNames': () => ({ candidates: ['牛仔外套', '牛仔短外套'] }),
  'ocr.recognizePurchaseTable': () =>
    purchaseTable([
      ['款号', '颜色', '尺码', '数量', '单价'],
      ['A1001', '黑色', 'M', '6', '45'],
      ['A1001', '黑色', 'L', '4', '45'],
      ['B2002', '白色', '均码', '12', '28.5'],
    ]),
  'ocr.recognizeSalesOrder': () => ({
    items: [orderLine('A1001 黑色', 3), orderLine('B2002', 5)],
    metadata: { source: 'qwen', duration: 1200, catalogSize: 2, strategy: 'single_pass' },
  }),
};
