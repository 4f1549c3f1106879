import { type Database, eq } from '@marwinto/object-store';
import {
  PROJECTION_SPECS,
  type ProjectionGeneration,
  type ProjectionMetaRow,
  type ProjectionSpec,
} from '../database/index.ts';
import { markAllCounted } from './counted-rows.ts';
import { writeDerivedRows } from './derived-rows.ts';

/** The tenant's current generation. Several rows contradict each other, so they count as none. */
export function fetchProjectionMeta(
  database: Database,
  { meta }: ProjectionSpec,
  tenantId: string,
): ProjectionMetaRow | undefined {
  const rows = database.collection(meta).query(eq('tenant_id', tenantId)).rows();
  return rows.length === 1 ? rows[0] : undefined;
}

/** Declares the tenant's sums useless until a rebuild is through. False when the generation is over. */
export function beginFullProjectionBuild(
  database: Database,
  generation: ProjectionGeneration,
): Promise<boolean> {
  return writeDerivedRows(database, () =>
    updateGeneration(database, generation, { initial_build_completed: false, needs_rebuild: true }),
  );
}

/** Declares the tenant's sums complete. False when the generation is over, as they lack what has ended it. */
export function finishProjectionGeneration(
  database: Database,
  generation: ProjectionGeneration,
): Promise<boolean> {
  const { kind, tenantId } = generation;
  return writeDerivedRows(database, () => {
    const isCurrent = updateGeneration(database, generation, {
      initial_build_completed: true,
      needs_rebuild: false,
      projection_version: PROJECTION_SPECS[kind].version,
    });
    if (isCurrent) markAllCounted(database, kind, tenantId);
    return isCurrent;
  });
}

/** Every write that concerns the sums replaces the row, so the same id means that there was none. */
function updateGeneration(
  database: Database,
  { kind, tenantId, metaId }: ProjectionGeneration,
  change: Partial<ProjectionMetaRow>,
): boolean {
  const spec = PROJECTION_SPECS[kind];
  const current = fetchProjectionMeta(database, spec, tenantId);
  if (current?.id !== metaId) return false;
  const { sql } = database.collection(spec.meta);
  sql.update(database.storage, current, { ...current, ...change, updated_at: Date.now() });
  return true;
}
