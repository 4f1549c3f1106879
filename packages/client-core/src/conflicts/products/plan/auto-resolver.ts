import type { Database } from '@marwinto/object-store';
import type { IdentityConflict, SyncConflict } from '@marwinto/shared/sync';
import { createLogger } from '../../../diagnostics/index.ts';
import type { ConflictPhase } from '../../../sync/index.ts';
import { handledIdsOf } from '../../orders/cases/records.ts';
import { isProductTable } from '../../product-heads/index.ts';
import { resolveProductCodeMerge } from '../code-merge/index.ts';
import {
  type CausalityConflict,
  resolveProductHeadServerWins,
  resolveSkuIdentityMerge,
  resolveSkuSupplierIdentityMerge,
} from '../identity-merge/index.ts';

export type ProductConflict = IdentityConflict | CausalityConflict;

export interface ProductConflictExecutionResult {
  readonly resolved: number;
  readonly failed: number;
  /** The errors in the order of the conflicts. */
  readonly errors: readonly string[];
  /** The local rows whose conflicts are settled. */
  readonly resolvedRecordIds: readonly string[];
}

const IDENTITY_MERGES = {
  product_code: resolveProductCodeMerge,
  sku: resolveSkuIdentityMerge,
  sku_supplier: resolveSkuSupplierIdentityMerge,
} as const;

const MERGE_KINDS = { code: 'product_code', sku: 'sku', sku_supplier: 'sku_supplier' } as const;

const log = createLogger('ProductConflictExecutor');

export class ProductConflictAutoResolver {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  /** Settles the conflicts about products, one by one. What fails changes nothing, and keeps no other from it. */
  async resolveAll(
    conflicts: readonly SyncConflict[],
    phase: ConflictPhase,
  ): Promise<ProductConflictExecutionResult> {
    const errors: string[] = [];
    const resolved: ProductConflict[] = [];
    for (const conflict of conflicts.filter(isProductConflict)) {
      try {
        await resolveProductConflict(this.database, conflict, phase);
        resolved.push(conflict);
      } catch (error) {
        errors.push(error instanceof Error ? error.message : String(error));
        log.error('[EXECUTE] Failed', { table: conflict.table, error });
      }
    }
    return {
      resolved: resolved.length,
      failed: errors.length,
      errors,
      resolvedRecordIds: resolved.flatMap(handledIdsOf),
    };
  }
}

function isProductConflict(conflict: SyncConflict): conflict is ProductConflict {
  const isSettledHere = conflict.type === 'identity_conflict' || conflict.type === 'causality_conflict';
  return isSettledHere && isProductTable(conflict.table);
}

function resolveProductConflict(
  database: Database,
  conflict: ProductConflict,
  phase: ConflictPhase,
): Promise<void> {
  if (conflict.type === 'causality_conflict') return resolveProductHeadServerWins(database, conflict, phase);
  const merge = IDENTITY_MERGES[conflict.mergeKind ?? MERGE_KINDS[conflict.conflictField]];
  return merge(database, conflict, phase);
}
