/*
 * Times the unit conversions, the pack price and the quantity text, each beside a plain JavaScript
 * version of similar work. Every run goes over the same thousand values, and the results are
 * divided down to the time of one value. Each loop adds up what it computes, so the work has a
 * result that is used.
 */
import { measure, report } from '@marwinto/tools/bench';
import { convertMeasureQuantity, convertMeasureUnitPrice } from './measure-goods.ts';
import { displayUnitPrice } from './pack.ts';
import { formatQuantityNumber } from './quantity-display.ts';

/**
 * Gives the same 1000 distinct values in every run, from 0 up to below 1000 with at most two
 * decimals; index 13, for example, gives 102947 % 100000 / 100 = 29.47.
 */
const values = Array.from({ length: 1000 }, (_, index) => ((index * 7919) % 100_000) / 100);

/** The time of one value. Each measured function holds its own loop, so that the engine compiles it by itself. */
function perValue(overAllValues: () => number) {
  const { median, fastest } = measure(overAllValues);
  // One run covers the whole array, so the limits given as maxMs are per value and not per run.
  return { median: median / values.length, fastest: fastest / values.length };
}

const besidePlain = (overAllValues: () => number) => ({
  name: 'floating point',
  measured: perValue(overAllValues),
});

report(
  'quantity from jin to kg',
  perValue(() => values.reduce((sum, value) => sum + (convertMeasureQuantity(value, 'jin', 'kg') ?? 0), 0)),
  {
    beside: besidePlain(() =>
      values.reduce((sum, value) => sum + Math.round(((value * 500) / 1000) * 1e4) / 1e4, 0),
    ),
    maxMs: 0.001,
  },
);
// A price converts the other way round from a quantity: 3 jin are 1.5 kg, but 3 per jin is 6 per
// kg. The plain version therefore swaps 500 and 1000, and rounds to eight decimals instead of
// four.
report(
  'unit price from jin to kg',
  perValue(() => values.reduce((sum, value) => sum + (convertMeasureUnitPrice(value, 'jin', 'kg') ?? 0), 0)),
  {
    beside: besidePlain(() =>
      values.reduce((sum, value) => sum + Math.round(((value * 1000) / 500) * 1e8) / 1e8, 0),
    ),
    maxMs: 0.001,
  },
);
report(
  'pack price from piece price',
  perValue(() => values.reduce((sum, value) => sum + displayUnitPrice(value, 12), 0)),
  {
    beside: besidePlain(() => values.reduce((sum, value) => sum + Math.round(value * 12 * 100) / 100, 0)),
    maxMs: 0.0005,
  },
);
// Adds up lengths because the results are strings.
report(
  'quantity text',
  perValue(() => values.reduce((length, value) => length + formatQuantityNumber(value).length, 0)),
  {
    beside: besidePlain(() => values.reduce((length, value) => length + String(value).length, 0)),
    maxMs: 0.001,
  },
);
