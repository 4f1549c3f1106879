/*
 * Generates random steps in the life of a shop and carries them out on a TradingShop. Steps hold
 * no row ids but a position, which is resolved against the rows that exist when the step's turn
 * comes, so any sequence can be played and shortened. take carries out all kinds but restart,
 * which has a function of its own because it ends the given shop and answers with a new one.
 */
import { setImmediate } from 'node:timers/promises';
import { eq, generateId, type Model, type ModelClass } from '@marwinto/object-store';
import * as fc from 'fast-check';
import { Product, ProductSku } from '../../database/schema/catalogue.ts';
import { PartnerArFlow, StockMovement } from '../../database/schema/ledgers.ts';
import { pauseProjectionRebuilds } from '../engine/index.ts';
import type { TradingShop } from './trading-shop.ts';

const SHOPS = ['shop-1', 'shop-2'];
export const SKUS = ['sku-1', 'sku-2', 'sku-3', 'sku-4'];
export const PRODUCTS = ['product-1', 'product-2', 'product-3'];

/** There are so few goods and partners that most steps meet some which others have left behind. */
const movement = fc.record({
  shop_id: fc.constantFrom(...SHOPS),
  sku_business_id: fc.constantFrom(...SKUS),
  quantity: fc.integer({ min: -30_000, max: 30_000 }).map((ticks) => ticks / 10_000),
  type: fc.constantFrom('purchase' as const, 'sale' as const, 'purchase_return' as const),
  reference_type: fc.constantFrom('sale', 'sales_cancellation', 'sales_exchange_in', 'purchase_return', ''),
});
/**
 * Amounts are whole cents from -10 to 10, with 0 among them, and their sign doesn't depend on the
 * type of partner.
 */
const flow = fc.record({
  shop_id: fc.constantFrom(...SHOPS),
  partner_type: fc.constantFrom('customer' as const, 'supplier' as const),
  partner_id: fc.constantFrom('partner-1', 'partner-2'),
  amount: fc.integer({ min: -1000, max: 1000 }).map((cents) => cents / 100),
});
/**
 * Shared by trades and restarts. Both lists can be empty, so a trade may write nothing at all.
 */
const trade = { movements: fc.array(movement, { maxLength: 3 }), flows: fc.array(flow, { maxLength: 2 }) };
/** The place of one of the rows that exist by then. */
const nth = fc.nat(30);

/**
 * A trade has weight 5 and the nine other kinds 1 each, so about 5 of 14 steps are trades and
 * later steps find rows to work on.
 */
export const step = fc.oneof(
  { weight: 5, arbitrary: fc.record({ kind: fc.constant('trade' as const), ...trade }) },
  fc.record({ kind: fc.constant('void' as const), nth }),
  fc.record({ kind: fc.constant('correct' as const), nth, movement, flow, isDeleted: fc.boolean() }),
  fc.record({ kind: fc.constant('destroy' as const), nth }),
  fc.record({ kind: fc.constant('pull' as const), nth, movement, flow, isDeleted: fc.boolean() }),
  fc.record({
    kind: fc.constant('change SKU' as const),
    sku: fc.constantFrom(...SKUS),
    product: fc.constantFrom(...PRODUCTS),
    isDeleted: fc.boolean(),
  }),
  fc.record({
    kind: fc.constant('change product' as const),
    product: fc.constantFrom(...PRODUCTS),
    code: fc.constantFrom('A', 'B'),
    isDeleted: fc.boolean(),
  }),
  fc.record({ kind: fc.constant('ensure' as const) }),
  fc.record({ kind: fc.constant('rebuild' as const) }),
  fc.record({ kind: fc.constant('restart' as const), ...trade, areHintsSaved: fc.boolean() }),
);
export type Step = typeof step extends fc.Arbitrary<infer S> ? S : never;

/**
 * Wraps around, so that a position fits however many rows there are: with 3 items, 7 gives the one
 * at index 1. Without items the answer is empty, and the step leaves that table alone.
 */
function pick<Item>(items: readonly Item[], nth: number): Item[] {
  return items.length === 0 ? [] : [items[nth % items.length] as Item];
}

/**
 * Sets no condition on is_deleted, so rows marked as deleted can be picked too, and a later step
 * can bring them back.
 */
function modelsOf<M extends Model<Model['raw'] & { tenant_id: string }>>(
  shop: TradingShop,
  model: ModelClass<M>,
) {
  return shop.database.collection(model).query(eq('tenant_id', shop.tenantId)).models();
}

export async function take(shop: TradingShop, step: Exclude<Step, { kind: 'restart' }>): Promise<unknown> {
  switch (step.kind) {
    case 'trade':
      return shop.write(() => [
        ...step.movements.map((row) => shop.prepareCreate(StockMovement, row)),
        ...step.flows.map((row) => shop.prepareCreate(PartnerArFlow, row)),
      ]);
    case 'void':
      // The original stays, and a copy under a new id cancels it out: 2.5 pieces are followed by
      // -2.5 in the same shop and for the same SKU. Without the new id the copy would clash with
      // its original.
      return shop.write(() => [
        ...pick(modelsOf(shop, StockMovement), step.nth).map(({ raw }) =>
          shop.prepareCreate(StockMovement, {
            ...raw,
            id: generateId(),
            quantity: -raw.quantity,
            reference_type: 'sales_cancellation',
          }),
        ),
        ...pick(modelsOf(shop, PartnerArFlow), step.nth).map(({ raw }) =>
          shop.prepareCreate(PartnerArFlow, { ...raw, id: generateId(), amount: -raw.amount }),
        ),
      ]);
    case 'correct':
      // The quantity stays while shop and SKU may change, so one update can affect two balances:
      // the one the movement leaves and the one it joins.
      return shop.write(() => [
        ...pick(modelsOf(shop, StockMovement), step.nth).map((model) =>
          model.prepareUpdate((row) => {
            row.shopId = step.movement.shop_id;
            row.skuBusinessId = step.movement.sku_business_id;
            // Can mark a row as deleted or undo that, depending on what it was before.
            row.isDeleted = step.isDeleted;
          }),
        ),
        ...pick(modelsOf(shop, PartnerArFlow), step.nth).map((model) =>
          model.prepareUpdate((row) => {
            row.partnerId = step.flow.partner_id;
            row.amount = step.flow.amount;
          }),
        ),
      ]);
    case 'destroy':
      // The rows vanish altogether instead of being marked, so nothing is left to tell where they
      // once counted.
      return shop.write(() =>
        [
          ...pick(modelsOf(shop, StockMovement), step.nth),
          ...pick(modelsOf(shop, PartnerArFlow), step.nth),
        ].map((model) => model.prepareDestroyPermanently()),
      );
    case 'pull':
      return pull(shop, step);
    case 'change SKU':
      // Moves the SKU to another product without touching any movement, though the totals of both
      // products depend on it.
      return shop.write(() =>
        modelsOf(shop, ProductSku)
          .filter(({ businessId }) => businessId === step.sku)
          .map((model) =>
            model.prepareUpdate((row) => {
              row.productBusinessId = step.product;
              row.isDeleted = step.isDeleted;
            }),
          ),
      );
    case 'change product':
      return shop.write(() =>
        modelsOf(shop, Product)
          .filter(({ businessId }) => businessId === step.product)
          .map((model) =>
            model.prepareUpdate((row) => {
              row.code = step.code;
              row.isDeleted = step.isDeleted;
            }),
          ),
      );
    case 'ensure':
      return shop.ensureReady();
    case 'rebuild':
      // Both builds are started together, whether or not anything is out of date.
      return Promise.all([
        shop.inventory.initialBuildForTenant(shop.tenantId),
        shop.accounts.initialBuildForTenant(shop.tenantId),
      ]);
  }
}

/** The server changes a row, sends a new one and has deleted a third. */
async function pull(shop: TradingShop, { nth, movement, flow, isDeleted }: Extract<Step, { kind: 'pull' }>) {
  const common = { tenant_id: shop.tenantId, is_deleted: isDeleted };
  // Both lists are read before the first pull, so the flows are picked from the state before the
  // step.
  const [movements, flows] = [modelsOf(shop, StockMovement), modelsOf(shop, PartnerArFlow)];
  const idsOf = (models: readonly Model[], nth: number) => pick(models, nth).map(({ id }) => id);
  // Of 3 movements with nth 5, the one at index 2 is overwritten and the one at index 0 deleted.
  // The new row and the overwritten one get the same values. If there are none yet, only the new
  // row arrives.
  await shop.pull(
    'stock_movements',
    [generateId(), ...idsOf(movements, nth)].map((id) => ({ id, ...common, ...movement })),
    idsOf(movements, nth + 1),
  );
  await shop.pull(
    'partner_ar_flows',
    [generateId(), ...idsOf(flows, nth)].map((id) => ({ id, ...common, ...flow })),
    idsOf(flows, nth + 1),
  );
}

/** Breaks off before a last trade has been added up, as a crash would. */
export async function restart(
  shop: TradingShop,
  { areHintsSaved, ...trade }: Extract<Step, { kind: 'restart' }>,
): Promise<TradingShop> {
  // The function for resuming is dropped on purpose of the step: rebuilds stay paused on this
  // database until it is closed, so the trade below is still pending at the next start.
  await pauseProjectionRebuilds(shop.database);
  await take(shop, { ...trade, kind: 'trade' });
  // Without this, the next start has to cope without the hints of the last trade.
  if (areHintsSaved) shop.stop();
  // Lets callbacks that are already due run before the storage is closed under them.
  await setImmediate();
  // The given shop can't be used any more; the caller has to go on with the one returned.
  return shop.reopen();
}
