/*
 * Times the moving-average calculation over a million generated movements and reports it beside a
 * plain loop over the same rows. The rows are built once, before any timing, and come from index
 * arithmetic alone, so each run measures the same data.
 */
import { measure, report } from '@marwinto/tools/bench';
import { type CostMovement, calculateMovingAverageCost } from './moving-average.ts';

const MOVEMENTS = 1_000_000;
const SKUS = 100_000;
const TYPES = ['purchase', 'sale', 'sale', 'sale_return', 'sale', 'check_loss', 'sale'];

const movements = Array.from({ length: MOVEMENTS }, (_, index): CostMovement => {
  // The first 100,000 rows are opening stock. As 7919 shares no factor with 100,000, they reach
  // each SKU exactly once, before its first sale.
  const type = index < SKUS ? 'init' : (TYPES[index % TYPES.length] ?? 'sale');
  const isInbound = type === 'init' || type === 'purchase' || type === 'sale_return';
  // Inbound rows bring 20 to 49 units and outbound rows take 1 to 5.
  const magnitude = isInbound ? 20 + (index % 30) : 1 + (index % 5);
  const cost = (magnitude * (900 + (index % 4321))) / 100;
  return {
    id: `movement-${index}`,
    shopId: 'shop-1',
    skuBusinessId: `sku-${(index * 7919) % SKUS}`,
    type,
    quantity: isInbound ? magnitude : -magnitude,
    totalCost: type === 'check_loss' ? null : isInbound ? cost : -cost,
    at: 1_700_000_000_000 + index * 1000,
  };
});

/** The least that reads every row and keeps a balance for each SKU, in floating point. */
function bareLoop(): Map<string, { qty: number; value: number }> {
  const states = new Map<string, { qty: number; value: number }>();
  for (const { shopId, skuBusinessId, quantity, totalCost } of movements) {
    const key = `${shopId}__${skuBusinessId}`;
    let state = states.get(key);
    if (!state) {
      state = { qty: 0, value: 0 };
      states.set(key, state);
    }
    state.qty += quantity;
    state.value += totalCost ?? (state.value / state.qty) * quantity;
  }
  return states;
}

const rounds = { rounds: 5, roundMs: 0 };
/**
 * Measured with the same rounds as the real calculation, so the two times can be compared.
 */
const bare = measure(bareLoop, rounds);
report(
  'moving average, 1,000,000 movements',
  measure(() => calculateMovingAverageCost({ movements }), rounds),
  { beside: { name: 'bare loop', measured: bare }, maxRatio: 4 },
);
