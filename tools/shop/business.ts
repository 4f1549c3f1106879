import { type Bill, RowWriter, type ShopRow } from '@marwinto/local-server/books';
import { isValidBusinessCalendarDay } from '@marwinto/shared/calendar';
import { BillNumberGenerator } from '@marwinto/shared/documents';
import type { LedgerDetailRow, SaleLedgerTotals } from '@marwinto/shared/ledger';
import { Books } from './books.ts';
import { Catalogue } from './catalogue.ts';
import { Clock, wallClock } from './clock.ts';
import type { Customer, Supplier } from './partners.ts';
import { Random } from './random.ts';

export interface ShopSize {
  readonly skus: number;
  /** The fewest stock movements: the last document is not cut short. */
  readonly movements: number;
  /** Another seed makes another business. */
  readonly seed?: number;
  /** The day of the last documents, like `2026-01-31`. */
  readonly lastDay?: string;
}

export type ShopEventKind =
  | 'opening'
  | 'products'
  | 'sale'
  | 'exchange'
  | 'purchase'
  | 'purchaseReturn'
  | 'check'
  | 'transfer'
  | 'receipt'
  | 'payment'
  | 'expense'
  | 'topUp'
  | 'pointsAdjustment'
  | 'void';

/** The rows that one write stores and changes. */
export interface ShopEvent {
  readonly kind: ShopEventKind;
  /** The new rows, in the order in which they are stored. */
  readonly rows: readonly ShopRow[];
  /** The changes of rows that were stored before: their ids and new values. */
  readonly changes?: readonly ShopRow[];
}

/** The ids of the business, its shops and its first people, who are there before the first document. */
export interface ShopIdentity {
  readonly tenantId: string;
  /** The first is the main shop. */
  readonly shopIds: readonly string[];
  /** A user with every right, in every shop. */
  readonly ownerId: string;
  readonly walkInCustomerId: string;
}

/** A recent document that nothing else has been made of yet. */
export interface RecentDocument {
  readonly bill: Bill;
  readonly rows: readonly ShopRow[];
  /** The ledger rows that undo it. */
  readonly reverse: (cancellation: Bill) => readonly ShopRow[];
  /** Set on sales, whose goods can come back. */
  readonly sale?: Sale;
}

export interface Sale {
  readonly customer: Customer;
  readonly isRetail: boolean;
  readonly paymentMethod: string;
  readonly orderId: string;
  readonly totals: SaleLedgerTotals;
  readonly lines: readonly SoldLine[];
}

export interface SoldLine {
  readonly id: string;
  readonly lineBusinessId: string;
  readonly detail: LedgerDetailRow;
}

const DEFAULT_SEED = 1;
const DEFAULT_LAST_DAY = '2026-01-31';
const MOVEMENTS_PER_DAY = 500;
const [FEWEST_DAYS, MOST_DAYS] = [30, 730];
/** A smaller business has two shops, between which goods are transferred. */
const MOVEMENTS_OF_THREE_SHOPS = 100_000;
/** The share of its time in which the business sold to consumers, who have stored value and points. */
const RETAIL_SHARE = 0.2;
const DOCUMENTS_REMEMBERED = 100;

/** The business as it stands, with all that the next document needs. */
export class Business {
  readonly size: Required<ShopSize>;
  readonly random: Random;
  readonly identity: ShopIdentity;
  readonly write: RowWriter;
  readonly clock: Clock;
  readonly catalogue: Catalogue;
  readonly books: Books;
  /** The users of each shop by its id. */
  readonly staff = new Map<string, readonly string[]>();
  customers: readonly Customer[] = [];
  suppliers: readonly Supplier[] = [];
  private readonly recent: RecentDocument[] = [];

  constructor({ seed = DEFAULT_SEED, lastDay = DEFAULT_LAST_DAY, ...counts }: ShopSize) {
    const numbers = [counts.skus, counts.movements, seed];
    if (!numbers.every((number) => Number.isSafeInteger(number) && number >= 0) || counts.skus === 0) {
      throw new Error('A shop has whole numbers of SKUs and movements, and at least one SKU');
    }
    if (!isValidBusinessCalendarDay(lastDay)) throw new Error(`${lastDay} is not a day like 2026-01-31`);
    this.size = { ...counts, seed, lastDay };
    this.random = new Random(seed);
    this.identity = this.drawIdentity();
    this.write = new RowWriter(this.random);
    const days = Math.ceil(counts.movements / MOVEMENTS_PER_DAY);
    this.clock = new Clock(lastDay, Math.min(Math.max(days, FEWEST_DAYS), MOST_DAYS));
    this.catalogue = new Catalogue(this.random, this.write);
    this.books = new Books(this.catalogue.skus);
  }

  /** How much of the business has been written: from 0 to 1. */
  get progress(): number {
    const { movements } = this.size;
    return movements > 0 ? Math.min(1, this.books.movementCount / movements) : 1;
  }

  /** Retail sales are paid at once; wholesale customers may owe. */
  get isRetail(): boolean {
    return this.progress < RETAIL_SHARE;
  }

  /** The main shop does most of the business. */
  pickShop(): string {
    return this.random.pickEarly(this.identity.shopIds);
  }

  /** Begins a document of its own number, at this moment. */
  bill(prefix: string, shopId = this.pickShop()): Bill {
    const billNo = BillNumberGenerator.generate(prefix, wallClock(this.clock.now), () =>
      this.random.fraction(),
    );
    return this.entry(billNo, shopId);
  }

  /** The common values of rows that somebody writes now about a document. */
  entry(billNo: string, shopId: string): Bill {
    return {
      tenantId: this.identity.tenantId,
      shopId,
      billNo,
      billDate: new Date(this.clock.now),
      operatedBy: this.random.pick(this.staff.get(shopId) ?? [this.identity.ownerId]),
    };
  }

  remember(document: RecentDocument): void {
    this.recent.push(document);
    if (this.recent.length > DOCUMENTS_REMEMBERED) this.recent.shift();
  }

  /** Takes a recent document out of the memory, because only one thing can be made of it. */
  recall(suits: (document: RecentDocument) => boolean): RecentDocument | undefined {
    const index = this.random.between(0, this.recent.length - 1);
    const document = this.recent[index];
    if (!document || !suits(document)) return undefined;
    this.recent.splice(index, 1);
    return document;
  }

  private drawIdentity(): ShopIdentity {
    const count = this.size.movements < MOVEMENTS_OF_THREE_SHOPS ? 2 : 3;
    return {
      tenantId: this.random.id(),
      ownerId: this.random.id(),
      walkInCustomerId: this.random.id(),
      shopIds: Array.from({ length: count }, () => this.random.id()),
    };
  }
}
