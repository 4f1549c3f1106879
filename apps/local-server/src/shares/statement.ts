import { businessDayRangeFromIso, formatBusinessCalendarDay } from '@marwinto/shared/calendar';
import { calculatePartnerPeriod, calculateStoredValuePeriod } from '@marwinto/shared/finance';
import {
  type CustomerStatementSnapshot,
  customerStatementDocumentSchema,
  customerStatementSnapshotSchema,
} from '@marwinto/shared/server-api';
import {
  buildCustomerStatementSnapshotFromSummary,
  buildPartnerStatementItems,
  summarizePartnerStatementItems,
} from '@marwinto/shared/statements';
import type { SyncRecord } from '@marwinto/shared/sync';
import type { z } from 'zod';
import type { Backend } from '../backend.ts';
import { businessRefusal, notFound } from '../http/refusal.ts';
import { loadSettings } from '../settings/handlers.ts';
import { readSection } from '../settings/sections.ts';
import { type AssetHolder, readAssetFlows } from '../trades/assets.ts';
import { readLines, readStatementSources, type StatementDocument } from './documents.ts';

interface Period {
  readonly periodStart: string;
  readonly periodEnd: string;
}

/** The statement of a customer's account with a shop, with all documents of the period. */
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
  const sources = readStatementSources(rows, holder);
  const periodItems = buildPartnerStatementItems({
    ...sources,
    partnerType: 'customer',
    filters: { startDate, endDate },
  });
  const window = { start: startDate, end: endDate };
  const { openingBalance, closingBalance } = calculatePartnerPeriod(sources.arFlows, 'customer', window);
  const nameOf = (table: string, id: string) => String(rows.get(table, tenantId, id)?.name ?? '');
  const snapshot = buildCustomerStatementSnapshotFromSummary({
    summary: {
      openingBalance,
      closingBalance,
      periodItems,
      ...summarizePartnerStatementItems(periodItems),
      storedValueSummary: calculateStoredValuePeriod(readAssetFlows(backend, holder), startDate, endDate),
    },
    meta: {
      customerName: String(customer.name),
      shopName: nameOf('shops', shopId),
      tenantName: nameOf('tenants', tenantId),
      ...period,
      generatedAt: new Date(now()).toISOString(),
      specAxisLabels: readSection('spec-axis-labels', loadSettings(backend, tenantId), shopId),
    },
    formatEventDate: formatBusinessCalendarDay,
  });
  return parseShared(customerStatementSnapshotSchema, {
    ...snapshot,
    documents: snapshot.documents.map((document) => ({
      ...document,
      lines: readLines(rows, tenantId, document),
    })),
  });
}

/** Cuts a text that is too long for the customer's page. Too many documents are refused, so that the shop is told. */
function parseShared<Value>(schema: z.ZodType<Value>, value: object): Value {
  const fitted = structuredClone(value);
  for (const issue of schema.safeParse(value).error?.issues ?? []) {
    if (issue.code !== 'too_big') continue;
    if (issue.origin !== 'string') throw businessRefusal(issue.message);
    const name = String(issue.path.at(-1));
    const holder = issue.path
      .slice(0, -1)
      .reduce<Record<PropertyKey, unknown>>(
        (part, key) => Object(part[key]),
        fitted as Record<PropertyKey, unknown>,
      );
    holder[name] = `${String(holder[name]).slice(0, Number(issue.maximum) - 1)}…`;
  }
  return schema.parse(fitted);
}

/** A sale as its customer finds it in his statement. */
export function writeTicket({ rows }: Backend, sale: SyncRecord): StatementDocument {
  const [tenantId, shopId, customerId] = [sale.tenantId, sale.shopId, sale.customerId].map(String);
  const holder = { tenantId, shopId, customerId } as AssetHolder;
  const sources = readStatementSources(rows, holder, String(sale.billNo));
  const filters = { eventTypes: ['sales_order'] } as const;
  const periodItems = buildPartnerStatementItems({ ...sources, partnerType: 'customer', filters });
  const { documents } = buildCustomerStatementSnapshotFromSummary({
    summary: {
      openingBalance: 0,
      closingBalance: 0,
      periodItems,
      ...summarizePartnerStatementItems(periodItems),
    },
    meta: undefined,
    formatEventDate: formatBusinessCalendarDay,
  });
  const [document] = documents;
  if (!document) throw notFound('单据已作废，不能分享电子小票');
  return parseShared(customerStatementDocumentSchema, {
    ...document,
    lines: readLines(rows, String(tenantId), document),
  });
}
