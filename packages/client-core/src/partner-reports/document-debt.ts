import type { Database } from '@marwinto/object-store';
import {
  calculateDocumentDebt,
  calculateRestatedPartnerBalance,
  type DocumentDebtRequest,
  type DocumentDebtSnapshot,
  findReceiptAnchor,
  findSalesExchangeAnchor,
  findSalesOrderAnchor,
} from '@marwinto/shared/finance';
import { safeSubtract } from '@marwinto/shared/money';
import { createLogger } from '../diagnostics/index.ts';
import { projectCurrentBusinessRows } from '../reads/index.ts';
import { readFlowsOfDocuments, readPartnerBalanceBefore } from './account-balances.ts';

interface CustomerInShop {
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
}

const ANCHORS = {
  sales_order: findSalesOrderAnchor,
  receipt: findReceiptAnchor,
  sales_exchange: findSalesExchangeAnchor,
} as const;

const logger = createLogger('PartnerReports');

/** The debt of a customer just before a document and after it. */
export function readDocumentDebt(
  database: Database,
  { tenantId, shopId, customerId }: CustomerInShop,
  request: DocumentDebtRequest,
): DocumentDebtSnapshot {
  const { kind, billNo } = request;
  const customer = { tenantId, shopId, partnerType: 'customer', partnerId: customerId } as const;
  const rows = readFlowsOfDocuments(database, customer, [billNo]);
  const own = projectCurrentBusinessRows(database, tenantId, 'partner_ar_flows', rows).map((row) => ({
    flowType: row.flow_type,
    amount: row.amount,
    referenceType: row.reference_type,
    referenceNo: row.reference_no,
    occurredAt: new Date(row.occurred_at),
  }));
  const before = ANCHORS[kind](own, billNo)?.occurredAt ?? request.fallbackCutoff;
  const flows = before ? [...own, sumOfOthers(before)] : own;
  return calculateDocumentDebt(flows, request, {
    onDuplicate: (count) =>
      logger.warn('Duplicate AR anchor flows; using earliest anchor', { kind, billNo, count }),
    onMissing: () => logger.warn('Missing AR anchor flow; falling back to document date', { kind, billNo }),
  });

  /** The rest of the customer's history as a single flow. */
  function sumOfOthers(before: Date) {
    const balance = readPartnerBalanceBefore(database, customer, before.getTime());
    const ofOwn = calculateRestatedPartnerBalance(own, 'customer', { before });
    return { amount: safeSubtract(balance, ofOwn), occurredAt: new Date(before.getTime() - 1) };
  }
}
