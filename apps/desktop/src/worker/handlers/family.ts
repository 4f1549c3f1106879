import type { ClientRuntime } from '@marwinto/client-core/runtime';
import type { ProductSearchService } from '@marwinto/client-core/search';
import type { IsExternallyPending } from '@marwinto/client-core/trading';
import type { Database } from '@marwinto/object-store';
import type {
  ActionFields,
  CatalogActionKind,
  CatalogActions,
  CatalogScope,
  CatalogView,
} from '@marwinto/shared/bridge';

/** What an action adds to the view: the lists that it has read. */
export type ViewPatch = Partial<CatalogView>;

/** The kinds that are answered by the whole view. */
export type ViewActionKind = {
  [Kind in CatalogActionKind]: ReturnType<CatalogActions[Kind]> extends CatalogView ? Kind : never;
}[CatalogActionKind];

type Answer<Kind extends CatalogActionKind> = Kind extends ViewActionKind
  ? ViewPatch
  : ReturnType<CatalogActions[Kind]>;

/** The actions of a family: those answered by the view give their part of it. */
export type Handlers<Kind extends CatalogActionKind> = {
  readonly [Each in Kind]: (
    scope: CatalogScope,
    action: ActionFields<Each>,
  ) => Promise<Answer<Each>> | Answer<Each>;
};

/** What all families work with. The session has checked the tenant and the first synchronisation before they run. */
export interface HandlerDeps {
  readonly tenantId: string;
  readonly database: Database;
  readonly runtime: ClientRuntime;
  readonly archiveSearch: ProductSearchService;
  /** After a write that the server did itself: brings its rows here. A failure is left to the next synchronisation. */
  readonly syncAfterOnlineWrite: () => Promise<void>;
  /** Whether the server may have booked something itself whose rows are still to come. */
  readonly mayLackServerRows: () => boolean;
  /** Tells whether a trade of this cashier still waits for the server's answer. */
  readonly isRetailPendingForBill: (scope: CatalogScope) => IsExternallyPending;
}
