/*
 * Measures the write checks on made-up sales, each against a limit in milliseconds. One sale
 * stands for what a user saves at the counter, a batch of 5,000 rows for what synchronisation
 * brings in. The rows are built once, outside the measured functions, so that only the checks are
 * timed.
 */
import { measure, report } from '@marwinto/tools/bench';
import { validateSyncRecordFieldLengths } from '../sync/field-limits.ts';
import { validateSalesOrderForPersistence } from '../validation/sales.ts';
import { validateLocalSyncWriteRecord } from './local-writes.ts';
import { validateAppendOnlyPushChanges } from './retail-effects.ts';
import { resolveSyncWritePermission } from './sync-writes.ts';
import { CUSTOMER, newId, type PreparedRow, SHOP, saleRows, TENANT, USER } from './testing/rows.ts';

/**
 * Tenant, shop and user are the ones that the built rows carry, so the rows belong to this
 * context.
 */
const context = { tenantId: TENANT, shopId: SHOP, userId: USER, permissions: ['sales.create'] };
const sale = saleRows('SO-20240501-101500-abc', 20);

function judge(rows: readonly PreparedRow[], mode: 'userWrite' | 'localOnly'): void {
  for (const { table, record } of rows) validateLocalSyncWriteRecord(table, record, { mode, context });
}

report(
  `judge the ${sale.length} rows of a sale of 20 lines`,
  measure(() => judge(sale, 'userWrite')),
  { maxMs: 1 },
);

/**
 * Times the permission decision alone, on the same rows as the full judgement above.
 */
const permissions = measure(() => {
  for (const { table, record } of sale) resolveSyncWritePermission({ table, record });
});
report('of it, who may write them', permissions, { maxMs: 0.05 });

const input = {
  tenantId: TENANT,
  shopId: SHOP,
  customerId: CUSTOMER,
  operatedBy: USER,
  billNo: 'SO-20240501-101500-abc',
  items: Array.from({ length: 20 }, () => ({ productBusinessId: newId(), quantity: 2, unitPrice: 10 })),
};
report(
  'check the input of a sale of 20 lines',
  measure(() => validateSalesOrderForPersistence(input)),
  { maxMs: 0.5 },
);

/**
 * 120 sales of 44 rows make 5,280, enough to cut exactly 5,000 from. The cut falls inside a sale:
 * 113 are whole, and 28 rows of the next remain.
 */
const pulled = Array.from({ length: 120 }, (_, index) => saleRows(`SO-${index}`, 20))
  .flat()
  .slice(0, 5000);
const ignoreIssue = () => undefined;
report(
  `pass ${pulled.length.toLocaleString('en')} pulled rows`,
  measure(() => {
    for (const { table, record } of pulled) validateSyncRecordFieldLengths(table, record, ignoreIssue);
    judge(pulled, 'localOnly');
  }),
  { maxMs: 10 },
);
report(
  `judge as many rows of a user`,
  measure(() => judge(pulled, 'userWrite')),
  { maxMs: 100 },
);

/**
 * Regroups the flat rows into one entry per table, with all of them as created.
 */
const changes = Object.fromEntries(
  Map.groupBy(pulled, ({ table }) => table)
    .entries()
    .map(([table, rows]) => [table, { created: rows.map(({ record }) => record), updated: [], deleted: [] }]),
);
report(
  'find the causes of their effects in one push',
  measure(() => validateAppendOnlyPushChanges(changes)),
  { maxMs: 10 },
);
