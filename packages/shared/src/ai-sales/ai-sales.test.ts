/*
 * Checks the path of a sale from the model's tool input to the sales screen. It covers which
 * inputs the guard accepts with and without measured units, how chosen products and payment
 * details become prefill values, how a resolver card is made ready for the client, and how the
 * user's answer is merged into the next input.
 */
import { describe, expect, it } from 'vitest';
import type { CardReplyTurn } from '../server-api/ai-sales-requests.ts';
import {
  applySalesDecisionReplyToToolInput,
  mapDecisionResolveRepliesToSalesInitialItems,
  mapSalesResolveSettlementToInitialParams,
  workflowCardOutputToClientAction,
} from './decision-cards.ts';
import { isSalesResolveToolInput } from './tool-input.ts';

describe('the input of the sales tool', () => {
  const line = (fields: object) => ({ lines: [{ itemId: '1', keyword: 'A12', ...fields }] });
  const reply = (fields: object) => ({
    resolutionReplies: [{ itemId: '1', selectedOptionId: 'p', quantity: 1, ...fields }],
  });

  // The two modes are not nested. A price of 100,000,000,000 or a reply quantity of 0 passes only
  // by the piece, while a quantity of 2.5 or a price unit passes only with measured units. Unknown
  // keys and blank colours are accepted in both.
  it.each([
    [{}, true, true],
    [[], false, false],
    [line({ color: ' ', unit: null, extra: 1 }), true, true],
    [line({ quantity: 2.5 }), true, false],
    [line({ priceUnit: '斤' }), true, false],
    [line({ quantity: 0 }), false, false],
    [line({ quantity: 100_000_000_000 }), false, false],
    [line({ unit: ' ' }), false, false],
    [line({ keyword: ' ' }), false, false],
    [line({ unitPrice: 100_000_000_000 }), false, true],
    [line({ unitPrice: -1 }), false, false],
    [reply({ quantity: 0 }), false, true],
    [reply({ quantity: undefined }), false, false],
    [{ settlement: { paymentMethod: 'balance' } }, false, false],
    [{ matchLimit: 2.5 }, false, false],
    [{ followUp: ' ' }, false, false],
  ])('%j: with measured units %s, by the piece %s', (input, measured, byThePiece) => {
    expect([isSalesResolveToolInput(input), isSalesResolveToolInput(input, false)]).toEqual([
      measured,
      byThePiece,
    ]);
  });
});

it('hands over the products that were chosen, and the codes of new ones', () => {
  const choose = (selectedOptionId: string, selectedLabel?: string) => ({
    itemId: '1',
    selectedOptionId,
    selectedLabel,
    quantity: 2,
  });
  // Five replies give three items. The prefix is cut only at the very start, so the label with a
  // leading space keeps it; a label that is nothing but the prefix leaves no code and is dropped,
  // as is the reply that matched nothing.
  expect(
    mapDecisionResolveRepliesToSalesInitialItems([
      { ...choose('p'), color: '红', size: '', unitPrice: 9 },
      choose('__ai_create_new__', '新建 A12'),
      choose('__ai_create_new__', ' 新建A12'),
      choose('__ai_create_new__', '新建'),
      choose('__ai_none_match__'),
    ]),
  ).toEqual([
    { productBusinessId: 'p', quantity: 2, colorName: '红', unitPrice: 9 },
    { pendingProductCode: 'A12', quantity: 2 },
    { pendingProductCode: '新建A12', quantity: 2 },
  ]);
  // A discount of 0 is a real value and is kept, while a blank remark is left out.
  expect(mapSalesResolveSettlementToInitialParams({ remark: ' ', discount: 0 })).toEqual({
    initialDiscount: 0,
  });
});

it('shows a card without its inner fields', () => {
  const card = { action: 'card', cardType: 'decision', cardId: 'c', title: '选客户', items: [], _inner: 1 };
  expect(workflowCardOutputToClientAction(card)).toEqual({
    kind: 'card',
    cardType: 'decision',
    cardId: 'c',
    title: '选客户',
    interactionMode: 'blocking',
    payload: { items: [] },
  });
  expect(workflowCardOutputToClientAction({ ...card, title: undefined })).toBeNull();
});

it('puts the answers to the cards into the next run', () => {
  const input = { buyer: { keyword: '王姐' }, followUp: '…' };
  // The card id defaults to the customer card, and the cases below vary mainly the decision mode.
  const answer = (fields: Partial<CardReplyTurn>) =>
    applySalesDecisionReplyToToolInput(input, {
      type: 'card_reply_turn',
      cardId: 'resolver_sales_customer',
      cardType: 'decision',
      replyType: 'decision',
      ...fields,
    });

  // The chosen customer replaces the whole buyer, so the spoken keyword is gone and cannot start
  // another search.
  expect(answer({ decisionMode: 'select', selectedId: 'c', selectedLabel: '王' })).toEqual({
    followUp: '…',
    buyer: { selectedId: 'c', selectedLabel: '王' },
  });
  expect(answer({ decisionMode: 'select', intent: 'no_match' })).toEqual({ followUp: '…' });
  const resolvedItems = [{ itemId: '1', selectedOptionId: 'p', quantity: 1 }];
  expect(answer({ decisionMode: 'resolve', resolvedItems })).toEqual({
    ...input,
    resolutionReplies: resolvedItems,
  });
  // toBe checks identity: an answer that changes nothing returns the same input object, not a
  // copy.
  expect(answer({ decisionMode: 'confirm' })).toBe(input);
  expect(answer({ cardId: 'other', decisionMode: 'select', selectedId: 'c' })).toBe(input);
});
