import type { Database } from '@marwinto/object-store';
import type { RankingSort } from '@marwinto/shared/bridge';
import type { PartnerStatementItem, PartnerStatementSummary } from '@marwinto/shared/statements';
import { BaseDomainService } from '../database/index.ts';
import { BusinessReadContext } from '../reads/index.ts';
import {
  fetchCustomerDocumentLinesForBills,
  fetchSupplierDocumentLinesForBills,
  type LinesByBillNo,
  type PartnerDocumentLine,
} from './document-lines.ts';
import { getPartnerLedger, type LedgerRequest, type PartnerLedgerEntry } from './ledger.ts';
import type { PartnerReportScope } from './partner-scope.ts';
import { getPartnerStatements, getStatementSummary, type StatementRequest } from './statements.ts';
import {
  getCustomerGoodsSummary,
  getPartnerBusinessDocs,
  getPartnerProductRanking,
  getSupplierTradeSummary,
  type PartnerBusinessDoc,
  type PartnerGoodsSummary,
  type RankedProduct,
  type SupplierTradeSummary,
  summarizeSupplierGoods,
} from './trades/index.ts';

type SupplierScope = Omit<PartnerReportScope, 'partnerType' | 'partnerId'> & { readonly supplierId: string };

/** The reports on the business with one customer or one supplier. */
export class PartnerReportService extends BaseDomainService {
  private readonly reads: BusinessReadContext;

  constructor(database: Database, reads = new BusinessReadContext(database)) {
    super(database, 'PartnerReportService');
    this.reads = reads;
  }

  getGoodsSummary(scope: PartnerReportScope): Promise<PartnerGoodsSummary> {
    const summarize = scope.partnerType === 'customer' ? getCustomerGoodsSummary : summarizeSupplierGoods;
    return this.read((database) => summarize(database, scope));
  }

  getProductRanking(
    scope: PartnerReportScope,
    sortBy?: RankingSort,
    limit?: number,
    keyword?: string,
  ): Promise<RankedProduct[]> {
    return this.read((database) => getPartnerProductRanking(database, scope, { sortBy, limit, keyword }));
  }

  getBusinessDocs(scope: PartnerReportScope): Promise<PartnerBusinessDoc[]> {
    return this.read((database) => getPartnerBusinessDocs(database, scope));
  }

  getStatements(request: StatementRequest): Promise<PartnerStatementItem[]> {
    return this.read((database) => getPartnerStatements(database, request));
  }

  getLedger(request: LedgerRequest): Promise<PartnerLedgerEntry[]> {
    return this.read((database) => getPartnerLedger(database, request));
  }

  /** Hands the work reports that all see one state of the database. */
  withConsistentRead<Result>(work: (reports: PartnerReportService) => Promise<Result>): Promise<Result> {
    return this.reads.withConsistentRead((reads) => work(new PartnerReportService(this.database, reads)));
  }

  getStatementSummary(scope: PartnerReportScope): Promise<PartnerStatementSummary> {
    return this.read((database) => getStatementSummary(database, scope));
  }

  async getCustomerDocumentLines(
    tenantId: string,
    billNo: string,
    eventType: string,
  ): Promise<readonly PartnerDocumentLine[]> {
    const lines = await this.getCustomerDocumentLinesForBills(tenantId, [billNo], eventType);
    return lines.get(billNo) ?? [];
  }

  getCustomerDocumentLinesForBills(
    tenantId: string,
    billNos: readonly string[],
    eventType: string,
  ): Promise<LinesByBillNo> {
    return this.read((database) =>
      fetchCustomerDocumentLinesForBills(database, tenantId, billNos, eventType),
    );
  }

  getSupplierDocumentLinesForBills(
    tenantId: string,
    billNos: readonly string[],
    eventType: string,
  ): Promise<LinesByBillNo> {
    return this.read((database) =>
      fetchSupplierDocumentLinesForBills(database, tenantId, billNos, eventType),
    );
  }

  getSupplierTradeSummary({ supplierId, ...scope }: SupplierScope): Promise<SupplierTradeSummary> {
    const supplier = { ...scope, partnerType: 'supplier', partnerId: supplierId } as const;
    return this.read((database) => getSupplierTradeSummary(database, supplier));
  }

  private read<Result>(work: (database: Database) => Result): Promise<Result> {
    return this.reads.withConsistentRead(() => work(this.database));
  }
}
