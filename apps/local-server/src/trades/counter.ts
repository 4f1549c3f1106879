import { resolveServerBusinessBillDate } from '@marwinto/shared/calendar';
import {
  averageCostOf,
  type CostMovement,
  calculateMovingAverageCost,
  resolveOpeningCost,
  resolveSkuWriteCostBaseline,
  withOpeningCost,
} from '@marwinto/shared/cost';
import { BillNumberGenerator, receiptBillNoAliases } from '@marwinto/shared/documents';
import type { LedgerLineItem } from '@marwinto/shared/ledger';
import { type MaybePrice, skuPriceOnFile } from '@marwinto/shared/pricing';
import { resolveTenantRetailPolicySnapshot, type TenantRetailPolicySnapshot } from '@marwinto/shared/retail';
import type { TradeLine } from '@marwinto/shared/server-api';
import { DEFAULT_SKU_IDENTIFIERS } from '@marwinto/shared/sku';
import { keysToCamelPlain, keysToSnakePlain, parseSyncRecord, type SyncRecord } from '@marwinto/shared/sync';
import {
  getDetailTablesForHeader,
  isDocumentEventSourcedHeaderTable,
  isDocumentEventSourcedTable,
} from '@marwinto/shared/tables';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { textOf } from '@marwinto/shared/text';
import type { Backend } from '../backend.ts';
import { type Bill, cancelVersions, RowWriter, type ShopRow } from '../books/index.ts';
import type { Call } from '../http/call.ts';
import { businessRefusal } from '../http/refusal.ts';
import { settleLatestVersions } from '../push/documents.ts';
import { loadSettings } from '../settings/handlers.ts';
import type { AssetHolder } from './assets.ts';
import { isInFuture } from './future.ts';
import { byTheRules } from './rules.ts';
import { findLatest } from './settlement.ts';

export interface TradingCustomer {
  readonly id: string;
  readonly name: string;
  readonly walkIn: boolean;
}

/** The server's own place at the counter: who trades there, under which rules, and what is written of it. */
export class Counter {
  readonly backend: Backend;
  readonly tenantId: string;
  readonly shopId: string;
  readonly operatedBy: string;
  readonly policy: TenantRetailPolicySnapshot;
  readonly write: RowWriter;

  constructor(backend: Backend, { user, shop }: Call) {
    this.backend = backend;
    this.tenantId = user.tenantId;
    this.shopId = shop.id;
    this.operatedBy = user.userId;
    this.policy = resolveTenantRetailPolicySnapshot(loadSettings(backend, user.tenantId));
    this.write = new RowWriter(backend.random);
  }

  /** Begins a document under a number that nobody has. */
  bill(prefix: string, table: string, businessDate?: string): Bill {
    const { rows, random, now } = this.backend;
    const submittedAt = new Date(now());
    const billDate = resolveServerBusinessBillDate(businessDate, submittedAt);
    if (isInFuture(billDate.getTime(), now())) throw businessRefusal('请核对单据日期，不能晚于今天');
    // The row of a receipt has a prefix before its number.
    const isTaken = (billNo: string) =>
      (table === 'receipts' ? receiptBillNoAliases(billNo) : [billNo]).some(
        (bill_no) => rows.select(table, this.tenantId, { bill_no }).length > 0,
      );
    let billNo: string;
    do billNo = BillNumberGenerator.generate(prefix, submittedAt, () => random.fraction());
    while (isTaken(billNo));
    return this.entry(billNo, billDate);
  }

  /** The common values of rows that are written about a document, by default now. */
  entry(billNo: string, billDate = new Date(this.backend.now())): Bill {
    const { tenantId, shopId, operatedBy } = this;
    return { tenantId, shopId, billNo, billDate, operatedBy };
  }

  customer(id: string): TradingCustomer {
    const record = this.backend.rows.get('customers', this.tenantId, id);
    if (!record || record.isDeleted) throw businessRefusal('客户不存在或已删除，请重新选择客户');
    return { id, name: String(record.name), walkIn: isDefaultCustomerByRecord(record) };
  }

  holder(customerId: string): AssetHolder {
    return { tenantId: this.tenantId, shopId: this.shopId, customerId };
  }

  /** The latest version of a document of this shop. */
  document(table: string, billNo: string, notFound: string): SyncRecord {
    const header = findLatest(this.backend.rows, this.tenantId, table, billNo);
    if (header?.shopId !== this.shopId) throw businessRefusal(notFound);
    return header;
  }

  /**
   * The goods of a sale as the ledger takes them. They may be sold before the till has sent their files, so the line
   * goes first, and the files fill in what it leaves out.
   */
  goods(lines: readonly TradeLine[]): LedgerLineItem[] {
    const { rows } = this.backend;
    return lines.map((line) => {
      const [product] = rows.select('products', this.tenantId, { business_id: line.productBusinessId });
      const [sku] = rows.select('product_skus', this.tenantId, { business_id: line.skuBusinessId });
      const nameOf = (table: string, id: unknown) => textOf(rows.get(table, this.tenantId, id)?.name);
      return {
        ...line,
        productCode: line.productCode || textOf(product?.code),
        sku: line.sku || textOf(sku?.sku),
        colorName: line.colorName || nameOf('colors', sku?.colorId) || DEFAULT_SKU_IDENTIFIERS.COLOR_NAME,
        sizeName: line.sizeName || nameOf('sizes', sku?.sizeId) || DEFAULT_SKU_IDENTIFIERS.SIZE_NAME,
        measureUnit: product && (textOf(product.measureUnit) || null),
        ...this.costOf(line, sku, product),
      };
    });
  }

  /** Stores what was compiled. Each row keeps to the rules by which the tills read it. */
  save(written: readonly ShopRow[]): void {
    const createdAt = this.backend.now();
    for (const { table, values } of written) {
      // A document may be dated to another day, but it is made now.
      const isVoid = values.event_type === 'cancelled';
      const record = keysToCamelPlain({ ...values, ...(!isVoid && { created_at: createdAt }) });
      const stored = this.backend.rows.put(table, record);
      byTheRules(() => parseSyncRecord(table, stored));
    }
  }

  /** Gives a document and its lines their last version, and returns that of the document. */
  void(table: string, header: SyncRecord, reason: string | undefined): SyncRecord {
    const { rows } = this.backend;
    const billNo = String(header.billNo);
    const lines = getDetailTablesForHeader(table).flatMap(({ detailTable }) =>
      this.lines(detailTable, billNo).map((line) => toShopRow(detailTable, line)),
    );
    const versions = cancelVersions(
      this.write,
      [toShopRow(table, header), ...lines],
      this.entry(billNo),
      reason ?? '',
    );
    this.save(versions.rows.filter((row) => isDocumentEventSourcedTable(row.table)));
    settleLatestVersions(rows, this.tenantId, table, billNo);
    const [voided] = versions.rows.filter((row) => isDocumentEventSourcedHeaderTable(row.table));
    return keysToCamelPlain(voided?.values ?? {});
  }

  lines<Line = SyncRecord>(table: string, billNo: string): Line[] {
    return this.backend.rows.selectLive<Line>(table, this.tenantId, { bill_no: billNo, is_latest: 1 });
  }

  /** The cost of a line as a till works it out: the average, or else the price on file. */
  private costOf(
    { skuBusinessId, costPrice: fallbackCostPrice }: TradeLine,
    sku: SyncRecord = {},
    product: SyncRecord = {},
  ): Pick<LedgerLineItem, 'costPrice' | 'preciseCost'> {
    const { backend, tenantId, shopId } = this;
    const skuCostPrice = sku.costPrice as MaybePrice;
    const spuCostPrice = product.costPrice as MaybePrice;
    const movements = backend.rows
      .selectLive<StoredMovement>('stock_movements', tenantId, {
        sku_business_id: skuBusinessId,
        shop_id: shopId,
      })
      .map((movement) => ({ ...movement, at: movement.occurredAt }));
    const openingCost = resolveOpeningCost(movements, skuPriceOnFile(skuCostPrice, spuCostPrice));
    const costs = calculateMovingAverageCost({ movements: withOpeningCost(movements, openingCost) });
    const { pieceCost, precise } = resolveSkuWriteCostBaseline({
      movingAvg: averageCostOf(costs, shopId, skuBusinessId),
      skuCostPrice,
      spuCostPrice,
      fallbackCostPrice,
    });
    return { costPrice: pieceCost, preciseCost: precise };
  }
}

type StoredMovement = Omit<CostMovement, 'at'> & { readonly occurredAt: CostMovement['at'] };

function toShopRow(table: string, record: SyncRecord): ShopRow {
  return { table, values: keysToSnakePlain(record) as ShopRow['values'] };
}
