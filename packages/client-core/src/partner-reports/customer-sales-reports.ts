import type { Database } from '@marwinto/object-store';
import { BaseDomainService } from '../database/index.ts';
import { BusinessReadContext } from '../reads/index.ts';
import { documentScopeOf, type PartnerReportScope } from './partner-scope.ts';
import {
  type CustomerGoodsSummary,
  getCustomerGoodsSummary,
  getPartnerBusinessDocs,
  getPartnerProductRanking,
  getPartnerSkuBreakdown,
  type PartnerBusinessDoc,
  type PartnerSkuBreakdownRow,
  type RankedProduct,
  type RankingRequest,
} from './trades/index.ts';

export interface SalesReportParams extends Pick<PartnerReportScope, 'shopId' | 'startDate' | 'endDate'> {
  readonly customerId: string;
}

/** The reports on what one customer has bought. */
export class CustomerSalesReportService extends BaseDomainService {
  private readonly reads: BusinessReadContext;

  constructor(database: Database, reads = new BusinessReadContext(database)) {
    super(database, 'CustomerSalesReportService');
    this.reads = reads;
  }

  /** The same reports inside an open read. */
  bind(reads: BusinessReadContext): CustomerSalesReportService {
    return new CustomerSalesReportService(this.database, reads);
  }

  getCustomerGoodsSummary(tenantId: string, params: SalesReportParams): Promise<CustomerGoodsSummary> {
    return this.read(() => getCustomerGoodsSummary(this.database, scopeOf(tenantId, params)));
  }

  getCustomerProductRanking(
    tenantId: string,
    params: SalesReportParams,
    request: RankingRequest = {},
  ): Promise<RankedProduct[]> {
    return this.read(() => getPartnerProductRanking(this.database, scopeOf(tenantId, params), request));
  }

  getCustomerBusinessDocs(tenantId: string, params: SalesReportParams): Promise<PartnerBusinessDoc[]> {
    return this.read(() => getPartnerBusinessDocs(this.database, scopeOf(tenantId, params)));
  }

  getPartnerSkuBreakdown(
    tenantId: string,
    { productBusinessId, ...params }: SalesReportParams & { readonly productBusinessId: string },
  ): Promise<PartnerSkuBreakdownRow[]> {
    const documents = documentScopeOf(scopeOf(tenantId, params));
    return this.read(() => getPartnerSkuBreakdown(this.database, documents, productBusinessId));
  }

  private read<Result>(work: () => Result): Promise<Result> {
    return this.reads.withConsistentRead(work);
  }
}

function scopeOf(tenantId: string, { customerId, ...params }: SalesReportParams): PartnerReportScope {
  return { ...params, tenantId, partnerType: 'customer', partnerId: customerId };
}
