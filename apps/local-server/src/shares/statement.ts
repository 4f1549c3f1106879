import { businessDayRangeFromIso } from '@marwinto/shared/calendar';
import { buildEffectiveBusinessSql } from '@marwinto/shared/documents';
import { calculatePartnerPeriod, calculateStoredValuePeriod } from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import { type CustomerStatementSnapshot, customerStatementSnapshotSchema } from '@marwinto/shared/server-api';
import type { SyncRecord } from '@marwinto/shared/sync';
import type { Backend } from '../backend.ts';
import { notFound } from '../http/refusal.ts';
import { loadSettings } from '../settings/handlers.ts';
import { readSection } from '../settings/sections.ts';
import { type AssetHolder, readAssetFlows } from '../trades/assets.ts';
import { describeReceipt, describeTrade, labelOf, type StatementDocument } from './documents.ts';

interface Period {
  readonly periodStart: string;
  readonly periodEnd: string;
}

/** What stood between a customer and a shop, and how it came about. */
export function writeStatement(
  backend: Backend,
  holder: AssetHolder,
  period: Period,
): CustomerStatementSnapshot {
  const { rows, now } = backend;
  const { tenantId, shopId, customerId } = holder;
  const customer = rows.get('customers', tenantId, customerId);
  if (!customer) throw notFound('客户不存在');
  const { startDate, endDate } = businessDayRangeFromIso(period.periodStart, period.periodEnd);

  const read = (table: string, column: string, dateColumn?: string): SyncRecord[] =>
    readEffective(backend, holder, { table, column }).filter(
      (row) => !dateColumn || isWithin(Number(row[dateColumn]), startDate, endDate),
    );
  const account = calculatePartnerPeriod(read('partner_ar_flows', 'partner_id'), 'customer', {
    start: startDate,
    end: endDate,
  });
  const storedValue = calculateStoredValuePeriod(readAssetFlows(backend, holder), startDate, endDate);
  const documents = [
    ...read('sales_orders', 'customer_id', 'billDate').map((row) => describeTrade(rows, 'sales_order', row)),
    ...read('sales_exchanges', 'customer_id', 'billDate').map((row) =>
      describeTrade(rows, 'sales_exchange', row),
    ),
    // The receipts that were written with a sale stand on that sale.
    ...read('receipts', 'customer_id', 'receiptDate')
      .filter(({ referenceType }) => referenceType === 'manual_receipt')
      .map(describeReceipt),
  ].sort((left, right) => (left.eventDate < right.eventDate ? -1 : 1));

  const nameOf = (table: string, id: string) => String(rows.get(table, tenantId, id)?.name ?? '');
  return customerStatementSnapshotSchema.parse({
    schemaVersion: 1,
    meta: {
      customerName: String(customer.name),
      shopName: nameOf('shops', shopId),
      tenantName: nameOf('tenants', tenantId),
      ...period,
      generatedAt: new Date(now()).toISOString(),
      specAxisLabels: readSection('spec-axis-labels', loadSettings(backend, tenantId), shopId),
    },
    balances: {
      openingBalance: account.openingBalance,
      periodIncrease: account.periodAccountIncrease,
      periodDecrease: account.periodAccountDecrease,
      closingBalance: account.closingBalance,
    },
    storedValueSummary: storedValue,
    sections: sectionsOf(documents),
    documents,
  });
}

function readEffective(
  { database }: Backend,
  { tenantId, shopId, customerId }: AssetHolder,
  { table, column }: { readonly table: string; readonly column: string },
): SyncRecord[] {
  const counts = buildEffectiveBusinessSql({ table, alias: 'entry', dialect: 'sqlite', tenantId });
  const isDocument = table.startsWith('sales_');
  return database
    .all(
      `select body from ${table} as entry where ${column} = ? and shop_id = ?
       ${isDocument ? 'and is_latest = 1' : ''} and ${counts}`,
      customerId,
      shopId,
    )
    .map(({ body }) => JSON.parse(String(body)));
}

function isWithin(time: number, start: Date, end: Date): boolean {
  return time >= start.getTime() && time <= end.getTime();
}

function sectionsOf(documents: readonly StatementDocument[]): CustomerStatementSnapshot['sections'] {
  return Array.from(
    Map.groupBy(documents, ({ eventType }) => eventType),
    ([eventType, group]) => {
      const sum = (direction: string) =>
        safeAdd(
          ...group.flatMap(({ accountImpact, moneyImpact }) =>
            [accountImpact, moneyImpact].flatMap((impact) =>
              impact?.direction === direction ? [impact.amount] : [],
            ),
          ),
        );
      return {
        eventType,
        label: labelOf(eventType),
        count: group.length,
        accountIncrease: sum('increase'),
        accountDecrease: sum('decrease'),
        moneyIn: sum('in'),
        moneyOut: sum('out'),
        arDelta: safeAdd(...group.map(({ arDelta }) => arDelta)),
      };
    },
  );
}
