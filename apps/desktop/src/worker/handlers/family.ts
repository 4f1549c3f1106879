import type { ClientRuntime } from '@marwinto/client-core/runtime';
import type { ProductSearchService } from '@marwinto/client-core/search';
import type { IsExternallyPending } from '@marwinto/client-core/trading';
import type { Database } from '@marwinto/object-store';
import type { ActionAnswer, ActionArguments, ActionName, CatalogScope } from '@marwinto/shared/bridge';

/** All that the worker answers: the table of actions says what goes in and what comes out. */
export type CatalogHandlers = {
  readonly [Name in ActionName]: (
    scope: CatalogScope,
    ...args: ActionArguments<Name>
  ) => Promise<ActionAnswer<Name>> | ActionAnswer<Name>;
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
