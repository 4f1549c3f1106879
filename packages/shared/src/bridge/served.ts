import type {
  CatalogSessionActions,
  DocumentActions,
  FinanceActions,
  InventoryActions,
  MasterDataActions,
  SalesActions,
} from './actions.ts';
import type { AnalyticsEvent } from './analytics.ts';
import type { CatalogScope } from './catalog-scope.ts';
import type {
  ArrivalOperations,
  CounterOperations,
  DocumentOperations,
  DraftOperations,
  ExchangeOperations,
  FinanceOperations,
  ImageOperations,
  MasterDataOperations,
  OrganisationOperations,
  PartnerOperations,
  PastSaleOperations,
  PreorderOperations,
  PrintOperations,
  ProductOperations,
  PurchaseOperations,
  SessionOperations,
  SettingsOperations,
  StockOperations,
} from './operations.ts';
import type { ReportActions, ReportOperations } from './reports.ts';
import type { FirstSyncProgress, SessionSnapshot } from './session.ts';

/**
 * What the worker answers. A family that arrives is named here: the worker's dispatch then doesn't compile until
 * it answers all of its actions, and from there on the shell can send them.
 */
export interface CatalogActions
  extends CatalogSessionActions,
    SalesActions,
    MasterDataActions,
    InventoryActions,
    FinanceActions,
    DocumentActions,
    ReportActions {}

/** What the page can ask. A family that is named here must be served by the shell's bridge, or that won't compile. */
export interface AccountBridge
  extends SessionOperations,
    DraftOperations,
    CounterOperations,
    PastSaleOperations,
    ExchangeOperations,
    PreorderOperations,
    PurchaseOperations,
    StockOperations,
    FinanceOperations,
    DocumentOperations,
    PrintOperations,
    ProductOperations,
    MasterDataOperations,
    ImageOperations,
    ArrivalOperations,
    PartnerOperations,
    SettingsOperations,
    ReportOperations,
    OrganisationOperations {}

/** What the shell tells the page of its own accord, and what comes with it. */
export interface AccountEvents {
  'connectivity-updated': boolean;
  'first-sync': FirstSyncProgress;
  /** A synchronisation in the background has succeeded. */
  'remote-updated': undefined;
  /** Null: nobody is signed in any more. */
  'session-changed': SessionSnapshot | null;
  /** A piece of an answer, as soon as it arrives. */
  'analytics-event': AnalyticsEvent;
}

export type CatalogActionKind = keyof CatalogActions;
export type ActionFields<Kind extends CatalogActionKind> =
  Parameters<CatalogActions[Kind]> extends [infer Fields] ? Fields : unknown;
export type ActionAnswer<Kind extends CatalogActionKind> = ReturnType<CatalogActions[Kind]>;

/** One action as it travels to the worker. */
export type CatalogAction<Kind extends CatalogActionKind = CatalogActionKind> = {
  readonly [Each in Kind]: { readonly kind: Each } & ActionFields<Each>;
}[Kind];

/** The worker's end of the table: whoever dispatches the actions has one of these. */
export type ActionHandlers = {
  readonly [Kind in CatalogActionKind]: (
    scope: CatalogScope,
    action: CatalogAction<Kind>,
  ) => Promise<ActionAnswer<Kind>>;
};
