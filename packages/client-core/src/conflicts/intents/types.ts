import type { RejectedMutation, SyncConflict } from '@marwinto/shared/sync';

export type OrderIntentKind = 'order' | 'linkedSettlement' | 'terminalCancel';

/** The rows that a clean-up of the aggregate touches. */
export type DirtyScope =
  | {
      readonly kind: OrderIntentKind;
      /** The conflict's own table, which may hold the lines. */
      readonly table: string;
      readonly tenantId: string;
      readonly billNo: string;
    }
  | {
      readonly kind: 'product';
      readonly table: string;
      readonly tenantId: string;
      readonly localBusinessId: string;
      readonly canonicalBusinessId: string;
    }
  | { readonly kind: 'lww'; readonly table: string; readonly localId: string; readonly serverId: string };

/** The facts about the local side. Each is there only for intents that it makes sense for. */
export interface IntentLocalFacts {
  readonly localId?: string;
  readonly businessId?: string;
  readonly billNo?: string;
  readonly tenantId?: string;
  /** The document was created here under a number that another one has on the server. */
  readonly isLocalCreateCollision?: boolean;
  /** The conflict looks like such a collision, but the local row is gone or says too little. */
  readonly isAmbiguousCreateCollision?: boolean;
  readonly isRejectedMutation?: boolean;
  readonly rejectedOperation?: RejectedMutation['operation'];
  readonly rejectionCode?: string;
  /** The kinds of conflicts that have joined. */
  readonly mergedLinkedSettlementKind?: boolean;
  readonly mergedTerminalCancelKind?: boolean;
  readonly mergedOrderKind?: boolean;
}

export interface IntentServerFacts {
  readonly serverId?: string;
  readonly businessId?: string;
  readonly isServerTerminalCancel?: boolean;
}

/** All conflicts of one document, one product or one row, to be decided once. */
export interface PendingIntent {
  readonly kind: 'lww' | 'product' | OrderIntentKind;
  readonly aggregateKey: string;
  /** The keys of `conflicts`, in the order in which they joined. */
  readonly conflictKeys: readonly string[];
  readonly conflicts: readonly SyncConflict[];
  readonly localFacts: IntentLocalFacts;
  readonly serverFacts: IntentServerFacts;
  readonly dirtyScope: DirtyScope;
}
