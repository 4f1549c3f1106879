/*
 * Times the money helpers over a fixed set of lines and reports each beside the same sum done with
 * plain `Math.round` arithmetic.
 */
import { measure, report } from '@marwinto/tools/bench';
import { lineAmount, toCents } from './amount.ts';
import { addQuantities } from './quantity.ts';

/**
 * The data is the same on every run, which keeps timings comparable. Prices lie between 0 and
 * 999.99 and quantities between 0 and 499.99, both with at most two decimals.
 */
const lines = Array.from({ length: 1000 }, (_, line) => ({
  price: ((line * 7919) % 100_000) / 100,
  quantity: ((line * 104_729) % 50_000) / 100,
}));

/** The time of one line. Each measured function holds its own loop, so that the engine compiles it by itself. */
function perLine(overAllLines: () => number) {
  // `measure` times a whole pass over the lines, so its figures are divided by the number of
  // lines.
  const { median, fastest } = measure(overAllLines);
  return { median: median / lines.length, fastest: fastest / lines.length };
}

/**
 * The plain version goes through the same `perLine`, so both sides carry the same cost for looping
 * and summing.
 */
const besidePlain = (overAllLines: () => number) => ({
  name: 'floating point',
  measured: perLine(overAllLines),
});

report(
  'lineAmount',
  perLine(() => lines.reduce((sum, { price, quantity }) => sum + lineAmount(price, quantity), 0)),
  {
    beside: besidePlain(() =>
      lines.reduce((sum, { price, quantity }) => sum + Math.round(price * quantity * 100) / 100, 0),
    ),
    maxMs: 0.0004,
  },
);
report(
  'toCents',
  perLine(() => lines.reduce((sum, { price }) => sum + toCents(price), 0)),
  {
    beside: besidePlain(() => lines.reduce((sum, { price }) => sum + Math.round(price * 100), 0)),
    maxMs: 0.0001,
  },
);
report(
  'addQuantities',
  perLine(() => lines.reduce((sum, { price, quantity }) => sum + addQuantities(price, quantity), 0)),
  {
    beside: besidePlain(() =>
      lines.reduce((sum, { price, quantity }) => sum + Math.round((price + quantity) * 10_000) / 10_000, 0),
    ),
    maxMs: 0.0003,
  },
);
