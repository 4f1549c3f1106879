/*
 * Produces the rows that must exist before trade can begin: the organisation, the partners, and
 * the styles with their first stock. `openBusiness` has to run first, because it fills the staff,
 * customers and suppliers on the shared `business`, and `fileStyles` draws its supplier from
 * there. `fileStyles` is then called as often as more styles are needed, and stops at the wanted
 * number of SKUs.
 */
import { Role, Shop, Tenant, User, UserShop } from '@marwinto/client-core/database';
import { type Bill, row, type ShopRow } from '@marwinto/local-server/books';
import { CASHIER_ROLE, OWNER_ROLE, type PresetRole } from '@marwinto/local-server/roles';
import { buildDetailRows } from '@marwinto/shared/ledger';
import { DEFAULT_CUSTOMER } from '@marwinto/shared/tenant';
import { STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import type { Business, ShopEvent } from './business.ts';
import type { Product } from './catalogue.ts';
import { lineItem, quantityOf } from './lines.ts';
import { openAccounts } from './partners.ts';
import { movementOf } from './stock-rows.ts';
import { SHOPS, STAFF } from './words.ts';

const OPENING_STOCK_REFERENCE = 'product_init';
const TENANT_NAME = '锦绣服饰批发';
const STAFF_PER_SHOP = 2;
const MOVEMENTS_PER_CUSTOMER = 200;
const SKUS_PER_SUPPLIER = 500;

/** The books on the first morning: who works where, who is known, and what they owe. */
export function openBusiness(business: Business): ShopEvent {
  const { identity, random, write, catalogue, size } = business;
  const [mainShop = ''] = identity.shopIds;
  // The owner is named as operator, as the clerks are only created in the next step.
  const bill: Bill = { ...business.entry('', mainShop), operatedBy: identity.ownerId };
  const organisation = organisationRows(business, bill);
  const names = catalogue.prepare(bill);
  const walkIn = { id: identity.walkInCustomerId, name: DEFAULT_CUSTOMER.NAME, isWalkIn: true };
  // The numbers grow with the size: 10000 movements give 20 + 50 = 70 customers, and 1000 SKUs
  // give 5 + 2 = 7 suppliers.
  const counts = {
    customers: 20 + Math.ceil(size.movements / MOVEMENTS_PER_CUSTOMER),
    suppliers: 5 + Math.ceil(size.skus / SKUS_PER_SUPPLIER),
  };
  const partners = openAccounts(bill, walkIn, counts, random, write);
  // The walk-in customer heads the list and can be drawn like the others, so steps that need an
  // account have to check `isWalkIn`.
  business.customers = [walkIn, ...partners.customers];
  business.suppliers = partners.suppliers;
  return { kind: 'opening', rows: [...organisation, ...names, ...partners.rows] };
}

/** New styles of one supplier, with the stock that was there before the books, as long as movements are wanted. */
export function fileStyles(business: Business, count: number): ShopEvent {
  const { random, catalogue, size } = business;
  const bill = business.entry('', business.pickShop());
  const supplier = random.pickEarly(business.suppliers);
  const rows: ShopRow[] = [];
  for (let filed = 0; filed < count && catalogue.skus.size < size.skus; filed++) {
    // The room that is left is passed along, as one style can bring several SKUs.
    const { product, rows: productRows } = catalogue.file(bill, supplier, size.skus - catalogue.skus.size);
    // Once the wanted movements are reached, styles are filed without stock, since opening stock
    // would add more of them.
    rows.push(...productRows, ...(business.progress < 1 ? openingStock(business, bill, product) : []));
  }
  return { kind: 'products', rows };
}

/**
 * Each SKU starts with 5 to 20 steps at cost price; for packs of 6 that is 30 to 120 pieces.
 */
function openingStock({ random, write }: Business, bill: Bill, { businessId, skus }: Product): ShopRow[] {
  const items = skus.map((sku) =>
    lineItem(sku, bill.shopId, quantityOf(sku, random.between(5, 20)), sku.product.cost),
  );
  // The movements carry the id of the style in place of a bill number, while the stock rows are
  // still written under the bill itself.
  const origin = { ...bill, billNo: businessId };
  const movements = buildDetailRows(items).map((detail) =>
    movementOf(origin, detail, STOCK_MOVEMENT_TYPES.INIT, OPENING_STOCK_REFERENCE),
  );
  return write.stock(bill, movements);
}

function organisationRows({ identity, random, write, staff }: Business, bill: Bill): ShopRow[] {
  const { tenantId, ownerId, shopIds } = identity;
  const time = bill.billDate.getTime();
  const account = { status: 'active', is_deleted: false, last_modified: time };
  const role = ({ permissions, ...preset }: PresetRole) => ({
    ...write.stamp(bill),
    ...preset,
    permissions: JSON.stringify(permissions),
    is_system: true,
  });
  // Both roles are built once and kept, because the rows that tie users to shops refer to their
  // ids.
  const ownerRole = role(OWNER_ROLE);
  const clerkRole = role(CASHIER_ROLE);

  // Ties a user to a shop. A clerk works in one shop, which is the default; the owner is tied to
  // all of them, and the first is the default.
  const works = (userId: string, shopId: string, roleId: string) =>
    row(UserShop, {
      ...write.stamp(bill),
      user_id: userId,
      shop_id: shopId,
      role_id: roleId,
      is_default: shopId === shopIds[0] || userId !== ownerId,
      created_by: ownerId,
    });
  const [ownerName, ...clerkNames] = STAFF;
  const shops = shopIds.map((shopId, index) => {
    // The clerk names are dealt out in pairs: the shop at index 1 gets those at 2 and 3. If the
    // names run out, a shop has fewer clerks or none.
    const clerks = clerkNames
      .slice(index * STAFF_PER_SHOP, (index + 1) * STAFF_PER_SHOP)
      .map((name) => ({ id: random.id(), name }));
    // This fills the staff list that the business shares with later steps; the owner is in it for
    // each shop, so no list is empty.
    staff.set(shopId, [ownerId, ...clerks.map(({ id }) => id)]);
    return { shopId, name: SHOPS[index] ?? '', clerks };
  });
  return [
    row(Tenant, { ...account, id: tenantId, name: TENANT_NAME }),
    ...shops.map(({ shopId, name }, index) =>
      row(Shop, {
        ...write.stamp(bill),
        id: shopId,
        name,
        code: `S${index + 1}`,
        status: 'active',
        is_default: index === 0,
        is_headquarters: index === 0,
        address: `沙河服装城${index + 1}楼${random.between(100, 399)}档`,
        created_by: ownerId,
      }),
    ),
    row(Role, ownerRole),
    row(Role, clerkRole),
    row(User, { ...account, id: ownerId, tenant_id: tenantId, name: ownerName }),
    ...shops.flatMap(({ shopId, clerks }) => [
      works(ownerId, shopId, ownerRole.id),
      ...clerks.flatMap(({ id, name }) => [
        row(User, { ...account, id, tenant_id: tenantId, name }),
        works(id, shopId, clerkRole.id),
      ]),
    ]),
  ];
}
