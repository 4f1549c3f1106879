import { type Database, eq, type Model, type ModelClass, take } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import {
  type DbWriteAuthority,
  dbWriteTransaction,
  ValidationError,
  withUserWriteAuthorityShopId,
} from '../database/index.ts';
import { createLogger, type Logger } from '../diagnostics/index.ts';
import type { DocumentVersion, EventStore, PreparedVersion } from './event-store.ts';

/** A number stays taken when its document is cancelled, and in every shop of the tenant. */
export class DuplicateBillNoError extends Error {
  override readonly name = 'DuplicateBillNoError';
  readonly code = 'DUPLICATE_BILL_NO';
  readonly billNo: string;

  constructor(billNo: string) {
    super(`单号 ${billNo} 已存在，不可重复创建`);
    this.billNo = billNo;
  }
}

export interface CancellableVersion extends DocumentVersion {
  readonly status: string;
  readonly cancelledAt: Date | null;
}

/** The context that all rows of a cancellation share. */
export interface CancellationContext {
  readonly tenantId: string;
  readonly shopId: string;
  readonly billNo: string;
  readonly operatedBy: string;
  readonly cancelledAt: Date;
}

type Prepared = Model | null | undefined | readonly (Model | null | undefined)[];

/** Tells how documents of a kind are cancelled. The `build` functions run inside the write and can't wait. */
export interface CancellationConfig<Header extends CancellableVersion, Line extends DocumentVersion> {
  readonly model: ModelClass<Header>;
  /** The tables of the document's lines. */
  readonly detailModels: readonly ModelClass<Line>[];
  readonly billNo: string;
  readonly tenantId: string;
  readonly cancelledBy: string;
  readonly authority: DbWriteAuthority;
  readonly writer?: typeof dbWriteTransaction | undefined;
  /** Throws to refuse, and reads what the `build` functions need. The lines come by the name of their table. */
  readonly beforeTransaction?: (
    current: Header,
    details: ReadonlyMap<string, readonly Line[]>,
  ) => void | Promise<void>;
  readonly buildStockReturnOps: (details: readonly Line[], context: CancellationContext) => Prepared;
  readonly buildHeaderCancelOps: (current: Header, context: CancellationContext) => PreparedVersion<Header>;
  readonly buildDetailCancelOps: (
    details: readonly Line[],
    cancelledOrderId: string,
  ) => { readonly cancelOps: Prepared; readonly deactivateOps: Prepared };
  readonly buildMoneyFlowReversal: (current: Header, context: CancellationContext) => Prepared;
}

/** The base of the services of all documents. */
export class BaseOrderService {
  protected readonly database: Database;
  protected readonly eventStore: EventStore;
  protected readonly logger: Logger;

  constructor(database: Database, eventStore: EventStore, moduleName = 'BaseOrderService') {
    this.database = database;
    this.eventStore = eventStore;
    this.logger = createLogger(moduleName);
  }

  checkDuplicateBillNo<M extends DocumentVersion>(
    model: ModelClass<M>,
    billNo: string,
    tenantId: string,
  ): void {
    const taken = this.database
      .collection(model)
      .query(eq('tenant_id', tenantId), eq('bill_no', billNo), eq('is_deleted', false), take(1))
      .firstRow();
    if (taken) throw new DuplicateBillNoError(billNo);
  }

  /** Answers the cancelled version of the document. Its lines, stock and money are taken back in the same write. */
  cancelOrder<Header extends CancellableVersion, Line extends DocumentVersion>(
    config: CancellationConfig<Header, Line>,
  ): Promise<Header> {
    const { billNo, tenantId, writer = dbWriteTransaction } = config;
    this.logger.info('Cancelling document', { billNo });
    return writer(this.database, {
      read: async () => {
        const current = this.eventStore.getLatestState(config.model, billNo, tenantId);
        if (!current || isDocumentTerminalCancelled(current)) throw new ValidationError('订单不可作废');
        const details = this.readLines(config.detailModels, current);
        await config.beforeTransaction?.(current, details);
        return { current, details: [...details.values()].flat() };
      },
      authority: ({ current }) => withUserWriteAuthorityShopId(config.authority, current.shopId),
      writeSync: ({ current, details }, transaction) => {
        const context = {
          tenantId: current.tenantId,
          shopId: current.shopId,
          billNo: current.billNo,
          operatedBy: config.cancelledBy,
          cancelledAt: new Date(),
        };
        transaction.add(config.buildStockReturnOps(details, context));
        const headerOps = config.buildHeaderCancelOps(current, context);
        transaction.add(headerOps);
        const [cancelled] = headerOps;
        const { cancelOps, deactivateOps } = config.buildDetailCancelOps(details, cancelled.id);
        transaction.add(cancelOps, deactivateOps);
        transaction.add(config.buildMoneyFlowReversal(current, context));
        return cancelled;
      },
    });
  }

  private readLines<Line extends DocumentVersion>(
    models: readonly ModelClass<Line>[],
    { billNo, tenantId }: CancellableVersion,
  ): Map<string, Line[]> {
    return new Map(
      models.map((model) => [model.table.name, this.eventStore.getPreviousLatest(model, billNo, tenantId)]),
    );
  }
}
