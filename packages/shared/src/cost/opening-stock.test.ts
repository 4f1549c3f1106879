import { expect, it } from 'vitest';
import type { CostMovement } from './moving-average.ts';
import { readOpeningStock, resolveOpeningCost } from './opening-stock.ts';

type Move = readonly [type: string, quantity: number, totalCost?: number];

const OPENING: Move = ['init', 40];

it.each<[string, readonly Move[], number | null, number | null]>([
  ['costs what is on file', [OPENING, ['sale', -1, 0]], 40, 40],
  ['costs what the first delivery did while nothing is on file', [OPENING, ['transfer_in', 2, 96]], null, 48],
  [
    'keeps what it was sold at when a purchase has changed the file',
    [OPENING, ['sale', -1, -400], ['sale', -2, -80], ['purchase', 5, 300], ['sale', -1, -42]],
    60,
    40,
  ],
  [
    'keeps what it was first sold at after a purchase',
    [OPENING, ['purchase', 5, 300], ['sale', -1, -58], ['purchase', 5, 350], ['sale', -1, -59]],
    70,
    57.75,
  ],
  [
    'costs what was typed after a purchase, also when another one has changed the file since',
    [OPENING, ['purchase', 5, 300], ['sale', -1, -42.22], ['sale', -3, -126.67], ['purchase', 9, 630]],
    70,
    40,
  ],
  [
    'tells nothing by a sale for which it was taken for free',
    [OPENING, ['purchase', 5, 300], ['sale', -1, -6.67]],
    40,
    40,
  ],
  [
    'is nothing special with a cost',
    [
      ['init', 40, 1200],
      ['purchase', 5, 300],
    ],
    60,
    null,
  ],
  ['is still unknown', [OPENING], null, null],
])('opening stock %s', (_, moves, onFile, expected) => {
  const movements = moves.map(
    ([type, quantity, totalCost], at): CostMovement => ({
      shopId: 's',
      skuBusinessId: 'k',
      type,
      quantity,
      at,
      ...(totalCost !== undefined && { totalCost }),
    }),
  );
  expect(resolveOpeningCost(movements.toReversed(), onFile)).toBe(expected);
  // Wherever a summary of the older ones ends.
  for (const end of movements.keys()) {
    const known = readOpeningStock(movements.slice(0, end));
    expect(resolveOpeningCost(movements.slice(end), onFile, known)).toBe(expected);
  }
});
