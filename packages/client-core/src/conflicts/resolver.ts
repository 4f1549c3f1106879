/*
 * Puts together the conflict resolver that a synchronisation works with. Detecting and handling
 * conflicts go to one service that is bound to the given database, while the other steps are
 * functions passed through as they are, except for the one that follows stock.
 */
import type { Database } from '@marwinto/object-store';
import type { ConflictResolver } from '../sync/index.ts';
import { convergeDuplicateTerminalCancelReplays } from './orders/terminal-cancel/index.ts';
import { dedupeLocalProductHeads, reconcileProductLwwPullChanges } from './product-heads/index.ts';
import { followPulledStock } from './products/stocked-again/index.ts';
import { ConflictResolutionService } from './service/index.ts';
import {
  convergeDuplicateSettlementAllocationReplays,
  convergeUnanchoredSettlementAllocationReplays,
  excludeOrphanSettlementLedgerRows,
  tellOfStrandedAllocations,
} from './settlements/push-exclusion/index.ts';
import { rebaseOrphanSettlementLedgerRows } from './settlements/rebase/index.ts';

/** Creates the resolver that settles what this device and the server disagree about in a synchronisation. */
export function createConflictResolver(database: Database, mayEditGoods = () => true): ConflictResolver {
  const service = new ConflictResolutionService(database);
  return {
    detectPullConflicts: (changes) => service.detectPullConflicts(changes),
    handleConflicts: (conflicts, phase) => service.handleConflicts(conflicts, phase),
    reconcileProductLwwPullChanges,
    dedupeLocalProductHeads,
    // The permission is passed on as a function, so it is asked when deleted goods turn out to
    // have stock, and not when the resolver is made. Without one, every user counts as permitted.
    followPulledStock: (pulledInto, changes) => followPulledStock(pulledInto, changes, mayEditGoods),
    rebaseOrphanSettlementLedgerRows,
    excludeOrphanSettlementLedgerRows,
    tellOfStrandedAllocations,
    convergeDuplicateTerminalCancelReplays,
    convergeDuplicateSettlementAllocationReplays,
    convergeUnanchoredSettlementAllocationReplays,
  };
}
