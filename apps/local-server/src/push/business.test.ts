import { keysToCamelPlain, type SyncChangeSet, type SyncRecord } from '@marwinto/shared/sync';
import { RETAIL_POINTS_SETTINGS_KEY, RETAIL_SETTLEMENT_SETTINGS_KEY } from '@marwinto/shared/tenant';
import { generateShop, type ShopEvent } from '@marwinto/tools/shop';
import { expect, it } from 'vitest';
import { Backend } from '../backend.ts';
import { Randomness } from '../randomness.ts';
import { saveSettings } from '../settings/handlers.ts';
import { noteRetailMode } from '../settings/retail-mode.ts';
import { completeRecord, RowStore, ServerDatabase } from '../store/index.ts';
import { push } from './push.ts';

const database = new ServerDatabase(':memory:');
const rows = new RowStore(database, Date.now);
const backend = new Backend({ database, rows, random: new Randomness(), now: Date.now });
const shop = generateShop({ skus: 300, movements: 2000 });

/** The ledgers, each with the field that holds its amount or quantity. */
const LEDGERS = {
  stock_movements: 'quantity',
  partner_ar_flows: 'amount',
  customer_asset_flows: 'delta',
  receipts: 'amount',
  payments: 'amount',
} as const;

/** Opening stock and corrected points stand for themselves. */
const WITHOUT_DOCUMENT = ['products', 'pointsAdjustment'];

it('takes in everything that a business does, each thing once, and nothing that its document doesn’t say', () => {
  const tried = new Set<string>();
  const wronglyAccepted: string[] = [];
  const { tenantId, ownerId, shopIds } = shop;
  const [opening, ...events] = shop.events();
  backend.write(undefined, () => {
    const settings = {
      [RETAIL_SETTLEMENT_SETTINGS_KEY]: true,
      [RETAIL_POINTS_SETTINGS_KEY]: { enabled: true },
    };
    // Retail is switched on now, and the tills bring what they did before.
    saveSettings(backend, tenantId, noteRetailMode({}, settings, backend.now()));
    for (const { table, values } of opening?.rows ?? []) rows.put(table, keysToCamelPlain(values));
  });

  for (const event of events) {
    const changes = changesOf(event);
    const documents = Object.values(changes).flatMap(({ created }) => created);
    const find = (field: string) => documents.find((record) => record[field])?.[field];
    const userId = String(find('operatedBy') ?? find('createdBy') ?? ownerId);
    const scope = {
      tenantId,
      userId,
      shopId: String(find('sourceShopId') ?? find('shopId') ?? shopIds[0]),
      permissions: ['*'],
      pastRights: [],
      permissionsByShop: {},
    };
    const send = (sent = changes) => push(backend, scope, { changes: sent } as never, { tenantId, userId });
    for (const [fault, wrong] of WITHOUT_DOCUMENT.includes(event.kind) ? [] : falseBooks(changes)) {
      const name = `${event.kind}: ${fault}`;
      if (tried.has(name)) continue;
      tried.add(name);
      if (send(wrong).success) wronglyAccepted.push(name);
    }
    const accepted = { kind: event.kind, success: true, idempotentReplays: [] };
    expect({ kind: event.kind, ...send() }).toEqual(accepted);
    const stamp = rows.newestStamp;
    expect({ kind: event.kind, ...send() }).toEqual(accepted);
    expect(rows.newestStamp).toBe(stamp);
  }
  expect(wronglyAccepted).toEqual([]);
  const open = database.all(`
    select bill_no from sales_orders group by bill_no having sum(is_latest) <> 1
    union all select bill_no from sales_order_details group by line_business_id having sum(is_latest) <> 1`);
  expect(open).toEqual([]);
});

/** The same event with more in one of its ledgers, and that ledger without the document. */
function falseBooks(changes: SyncChangeSet): [string, SyncChangeSet][] {
  return Object.entries(LEDGERS).flatMap(([table, field]) => {
    const { created = [] } = changes[table] ?? {};
    const [first, ...others] = created;
    if (!first) return [];
    const ledger = (rows: readonly SyncRecord[]) => ({
      [table]: { created: rows, updated: [], deleted: [] },
    });
    const more = { ...first, [field]: Number(first[field]) + 1 };
    return [
      [`more in ${table}`, { ...changes, ...ledger([more, ...others]) }],
      [`${table} alone`, ledger(created)],
    ];
  });
}

function changesOf({ rows: written, changes = [] }: ShopEvent): SyncChangeSet {
  const tables = Map.groupBy([...written, ...changes], ({ table }) => table);
  return Object.fromEntries(
    Array.from(tables.keys(), (table) => {
      const recordsOf = (list: ShopEvent['rows'], known: (id: string) => SyncRecord | undefined) =>
        list
          .filter((row) => row.table === table)
          .map(({ values }) => completeRecord(table, { ...known(values.id), ...keysToCamelPlain(values) }));
      return [
        table,
        {
          created: recordsOf(written, () => undefined),
          updated: recordsOf(changes, (id) => rows.find(table, id)?.record),
          deleted: [],
        },
      ];
    }),
  );
}
