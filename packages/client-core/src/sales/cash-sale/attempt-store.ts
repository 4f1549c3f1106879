import type { Database } from '@marwinto/object-store';
import type { CatalogScope, SaleAttempt } from '@marwinto/shared/bridge';
import { storeLocalTexts } from '../../database/index.ts';

/** What became of the sale of one form. `billNo` is the server's once it has booked the sale. */
export type SaleAttemptRecord = SaleAttempt;

export type CashierScope = Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId'>;

export interface StoredAttempt {
  readonly key: string;
  readonly attempt: SaleAttemptRecord;
}

const keyOf = (kind: 'request' | 'bill' | 'active', ...parts: readonly string[]) =>
  `cashSale.${kind}.${JSON.stringify(parts)}`;

/** Keeps the attempts of a cashier beside the shop's documents, in the same file. */
export class SaleAttemptStore {
  private readonly database: Database;
  private readonly storage: Database['storage'];
  private readonly scope: CashierScope;

  constructor(database: Database, scope: CashierScope) {
    this.database = database;
    this.storage = database.storage;
    this.scope = scope;
  }

  saleRequestStorageKey(requestId: string): string {
    const { tenantId, shopId, userId } = this.scope;
    return keyOf('request', tenantId, shopId, userId, requestId);
  }

  saleBillIndexKey(billNo: string): string {
    const { tenantId, shopId } = this.scope;
    return keyOf('bill', tenantId, shopId, billNo);
  }

  read(key: string): SaleAttemptRecord | undefined {
    const json = this.storage.getLocal(key);
    return json ? (JSON.parse(json) as SaleAttemptRecord) : undefined;
  }

  /** All at once, so that no half of it can stay behind. An active attempt is shown on the cashier's screen. */
  save(key: string, attempt: SaleAttemptRecord, { isActive = false } = {}): void {
    const texts = new Map([
      [key, JSON.stringify(attempt)],
      [this.saleBillIndexKey(attempt.billNo), key],
    ]);
    if (isActive) texts.set(this.activePointer(), key);
    storeLocalTexts(this.database, texts);
  }

  private activePointer(): string {
    const { tenantId, shopId, userId } = this.scope;
    return keyOf('active', tenantId, shopId, userId);
  }

  activeKey(): string | undefined {
    return this.storage.getLocal(this.activePointer()) ?? undefined;
  }

  deactivate(): void {
    this.storage.removeLocal(this.activePointer());
  }

  /** The attempt that the cashier's screen shows. */
  readActive(): StoredAttempt | undefined {
    const key = this.activeKey();
    if (!key) return undefined;
    const attempt = this.read(key);
    if (!attempt) throw new Error('本机成交记录缺失，请核对原单');
    return { key, attempt };
  }

  remove(key: string, billNo: string): void {
    if (this.activeKey() === key) this.deactivate();
    if (billNo) this.storage.removeLocal(this.saleBillIndexKey(billNo));
    this.storage.removeLocal(key);
  }

  /** By the request that the server names, else by its bill number. */
  findForServerAnswer(billNo: string, clientRequestId?: string): StoredAttempt | undefined {
    const requestKey = clientRequestId && this.saleRequestStorageKey(clientRequestId);
    const requested = requestKey && this.read(requestKey);
    if (requested) return { key: requestKey, attempt: requested };

    const indexed = billNo && this.storage.getLocal(this.saleBillIndexKey(billNo));
    const key = indexed || this.activeKey();
    const attempt = key && this.read(key);
    return attempt && attempt.billNo === billNo ? { key, attempt } : undefined;
  }

  renumber(oldBillNo: string, newBillNo: string): void {
    const oldIndex = this.saleBillIndexKey(oldBillNo);
    const key = this.storage.getLocal(oldIndex);
    const attempt = key && this.read(key);
    if (!attempt || attempt.billNo !== oldBillNo) return;
    this.save(key, { ...attempt, billNo: newBillNo });
    this.storage.removeLocal(oldIndex);
  }
}
