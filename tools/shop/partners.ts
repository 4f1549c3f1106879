/*
 * Makes up the customers and suppliers of a shop, with the rows that file them under one opening
 * bill. The columns are built first and used twice: as table rows and, cut down to id and name, as
 * the light partner objects handed to the caller. Every draw comes from the one Random passed in,
 * so an added or moved draw changes the partners that follow for the same seed.
 */
import {
  Customer as CustomerTable,
  CustomerTag,
  MemberLevel,
  Supplier as SupplierTable,
} from '@marwinto/client-core/database';
import { type Bill, type PartnerFlow, type RowWriter, row, type ShopRow } from '@marwinto/local-server/books';
import { deriveFullPinyin } from '@marwinto/shared/naming';
import { DEFAULT_CUSTOMER } from '@marwinto/shared/tenant';
import { type PartnerType, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import type { Product } from './catalogue.ts';
import type { Random } from './random.ts';
import {
  BOUTIQUE_NAMES,
  BOUTIQUES,
  CUSTOMER_TAGS,
  FACTORIES,
  FACTORY_NAMES,
  GIVEN_NAMES,
  SURNAMES,
  TOWNS,
} from './words.ts';

export interface Customer {
  readonly id: string;
  readonly name: string;
  readonly isWalkIn: boolean;
}

export interface Supplier {
  readonly id: string;
  readonly name: string;
  /**
   * Starts out empty here. Restocking later takes the end of this list as the newest styles, so
   * products have to be appended in the order they are filed.
   */
  readonly products: Product[];
}

export interface Partners {
  readonly customers: readonly Customer[];
  readonly suppliers: readonly Supplier[];
  readonly rows: readonly ShopRow[];
}

const OPENING_REFERENCE_NO = 'OPEN';
const MEMBER_LEVELS = ['普通会员', '银卡会员', '金卡会员'];

/** All partners, some of whom brought a balance along when the books were opened. */
export function openAccounts(
  bill: Bill,
  walkIn: Customer,
  counts: { readonly customers: number; readonly suppliers: number },
  random: Random,
  write: RowWriter,
): Partners {
  const used = new Set<string>();
  // Customers and suppliers share the one set of used names. A taken name is drawn again four
  // times as it is; from then on the size of the set is appended, so with 40 names in use the next
  // try ends in 40.
  const unique = (makeName: () => string): string => {
    let name = makeName();
    // Where all names are taken, the next ones are numbered.
    for (let attempt = 2; used.has(name); attempt++) name = `${makeName()}${attempt > 5 ? used.size : ''}`;
    used.add(name);
    return name;
  };
  // The stamp brings the id that the table row, the partner object and the opening balance share,
  // so this has to run just once for a partner.
  const profile = (name: string, index: number) => ({
    ...write.stamp(bill),
    name,
    pinyin: deriveFullPinyin(name),
    phone: phoneOf(index),
    mobile: phoneOf(index),
    address: `${random.pick(TOWNS)}市`,
    created_by: bill.operatedBy,
  });

  // Built ahead of the customers, whose member_level_id points at one of these ids. The discounts
  // come to 1, 0.95 and 0.9, from minimum amounts of 0, 5000 and 10000.
  const levels = MEMBER_LEVELS.map((name, index) => ({
    ...write.stamp(bill),
    name,
    discount: 1 - index * 0.05,
    min_amount: index * 5000,
    points_rate: 1,
    sort_order: index,
  }));
  const customerRows = Array.from({ length: counts.customers }, (_, index) => ({
    ...profile(
      unique(() => customerName(random)),
      index,
    ),
    tags: JSON.stringify(random.sample(CUSTOMER_TAGS, random.between(0, 2))),
    member_level_id: random.chance(0.3) ? random.pick(levels).id : null,
  }));
  // The index goes on where the customers stop, because phoneOf derives the number from it: after
  // 50 customers the first supplier has index 50.
  const supplierRows = Array.from({ length: counts.suppliers }, (_, index) => ({
    ...profile(
      unique(() => random.pick(TOWNS) + random.pick(FACTORY_NAMES) + random.pick(FACTORIES)),
      counts.customers + index,
    ),
    contact: random.pick(SURNAMES) + random.pick(GIVEN_NAMES),
  }));
  // Answers a list of one row or none, which flatMap then flattens, so partners without a balance
  // leave no gap.
  const opening = (partnerType: PartnerType, share: number) => (partner: { id: string }) =>
    random.chance(share) ? [openingBalance(bill, partnerType, partner.id, random, write)] : [];

  // The walk-in customer gets a row, under the id it already has, but is not among the customers
  // returned here.
  return {
    customers: customerRows.map(({ id, name }) => ({ id, name, isWalkIn: false })),
    suppliers: supplierRows.map(({ id, name }) => ({ id, name, products: [] })),
    rows: [
      ...CUSTOMER_TAGS.map((name, index) =>
        row(CustomerTag, { ...write.stamp(bill), name, sort_order: index }),
      ),
      ...levels.map((columns) => row(MemberLevel, columns)),
      row(CustomerTable, {
        ...write.stamp(bill),
        id: walkIn.id,
        name: DEFAULT_CUSTOMER.NAME,
        pinyin: DEFAULT_CUSTOMER.PINYIN,
        phone: DEFAULT_CUSTOMER.PHONE,
        mobile: DEFAULT_CUSTOMER.PHONE,
        tags: DEFAULT_CUSTOMER.TAGS,
      }),
      ...customerRows.map((columns) => row(CustomerTable, columns)),
      ...supplierRows.map((columns) => row(SupplierTable, columns)),
      ...customerRows.flatMap(opening('customer', 0.15)),
      ...supplierRows.flatMap(opening('supplier', 0.3)),
    ],
  };
}

function openingBalance(
  bill: Bill,
  partnerType: PartnerType,
  partnerId: string,
  random: Random,
  write: RowWriter,
): ShopRow {
  // From 200 to 8000, in steps of 100.
  const owed = random.between(2, 80) * 100;
  const isCustomer = partnerType === 'customer';
  // The sign tells who owes: a customer's debt to the shop is positive, the shop's debt to a
  // supplier negative.
  const flow: PartnerFlow = {
    ...bill,
    partnerType,
    partnerId,
    flowType: isCustomer ? 'receivable' : 'payable',
    amount: isCustomer ? owed : -owed,
    referenceType: REFERENCE_TYPES.ADJUSTMENT,
    referenceNo: OPENING_REFERENCE_NO,
    occurredAt: bill.billDate,
    operatedAt: bill.billDate,
    remark: '期初欠款',
  };
  return write.account(bill, flow);
}

function customerName(random: Random): string {
  const person = random.pick(SURNAMES) + random.pick(GIVEN_NAMES);
  if (random.chance(0.6)) return person;
  return random.pick(TOWNS) + random.pick(BOUTIQUE_NAMES) + random.pick(BOUTIQUES);
}

/** Steps through the numbers so that no two partners share one and none is the walk-in customer's. */
function phoneOf(index: number): string {
  // The factor shares no divisor with 900,000,000, so numbers repeat only after that many indexes.
  // Index 0 gives 13007654321; index 117 passes the limit, 903,209,878 leaving 3,209,878, and
  // gives 13003209878.
  return `13${String(((index + 1) * 7_654_321) % 900_000_000).padStart(9, '0')}`;
}
