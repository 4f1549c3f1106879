import { Business, type ShopEvent, type ShopIdentity, type ShopSize } from './business.ts';
import { exchange } from './exchanges.ts';
import { checkStock, transferStock } from './inventory.ts';
import { giveAwayPoints, topUp } from './members.ts';
import { fileStyles, openBusiness } from './opening.ts';
import { buyNewStyles, restock, returnPurchase } from './purchases.ts';
import { sell } from './sales.ts';
import { collectReceipt, paySupplier, spend } from './settlements.ts';
import { voidDocument } from './voids.ts';

/** A business from its first day. It can be gone through more than once, and is the same each time. */
export interface GeneratedShop extends ShopIdentity {
  readonly size: Required<ShopSize>;
  readonly events: () => Generator<ShopEvent>;
}

type Step = (business: Business) => ShopEvent | undefined;

/** How often each thing is done besides buying. */
const DAILY_WORK: readonly (readonly [weight: number, step: Step])[] = [
  [70, sell],
  [6, exchange],
  [14, collectReceipt],
  [4, paySupplier],
  [2, topUp],
  [1, giveAwayPoints],
  [2, spend],
  [1, returnPurchase],
  [1, checkStock],
  [2, transferStock],
  [3, voidDocument],
];
const WORK = DAILY_WORK.flatMap(([weight, step]) => Array.from({ length: weight }, () => step));

/** The share of the goods that is there when the books are opened. */
const OPENING_SHARE = 0.3;
/** The stock per SKU below which the shops buy more of what they have. */
const UNITS_PER_SKU = 8;

const STYLES_AT_ONCE = 20;

export function generateShop(size: ShopSize): GeneratedShop {
  const business = new Business(size);
  return { ...business.identity, size: business.size, events: () => run(new Business(size)) };
}

function* run(business: Business): Generator<ShopEvent> {
  const { books, catalogue, clock, size } = business;
  const record = (event: ShopEvent) => {
    books.post(event.rows);
    clock.advance(business.progress);
    return event;
  };
  yield record(openBusiness(business));
  while (catalogue.skus.size < size.skus * OPENING_SHARE) yield record(fileStyles(business, 1));
  while (business.progress < 1) {
    const event = nextStep(business)(business);
    if (event) yield record(event);
  }
  // A business with fewer movements than goods has some that it never bought.
  while (catalogue.skus.size < size.skus) yield record(fileStyles(business, STYLES_AT_ONCE));
}

function nextStep(business: Business): Step {
  const { books, catalogue, random, size, progress } = business;
  const due = size.skus * (OPENING_SHARE + (1 - OPENING_SHARE) * progress);
  if (catalogue.skus.size < Math.min(due, size.skus)) return buyNewStyles;
  if (books.stockQuantity < catalogue.skus.size * UNITS_PER_SKU) return restock;
  return random.pick(WORK);
}
