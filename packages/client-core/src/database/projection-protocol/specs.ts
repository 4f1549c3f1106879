import type { ModelClass, RowOf } from '@marwinto/object-store';
import { InventoryProjectionMeta, PartnerAccountProjectionMeta } from '../schema/index.ts';

/** Sums of ledgers that are kept at hand: the stock of SKUs and products, and the balances of partners. */
export type ProjectionKind = 'inventory' | 'partnerAccount';

/** Both tables of generations have the same columns. */
export type ProjectionMeta = InventoryProjectionMeta;
export type ProjectionMetaRow = RowOf<ProjectionMeta>;

export interface ProjectionSpec {
  readonly kind: ProjectionKind;
  readonly meta: ModelClass<ProjectionMeta>;
  /** The version of the rules by which the sums are made. A new one makes every older projection unusable. */
  readonly version: number;
}

export const PROJECTION_SPECS: Readonly<Record<ProjectionKind, ProjectionSpec>> = {
  inventory: { kind: 'inventory', meta: InventoryProjectionMeta, version: 5 },
  partnerAccount: { kind: 'partnerAccount', meta: PartnerAccountProjectionMeta, version: 2 },
};

/** The state of a tenant's projection between two changes of its sources. */
export interface ProjectionGeneration {
  readonly kind: ProjectionKind;
  readonly tenantId: string;
  readonly metaId: string;
  readonly projectionVersion: number;
}

export function snapshotProjectionMeta(
  { kind }: ProjectionSpec,
  row: ProjectionMetaRow,
): ProjectionGeneration {
  return { kind, tenantId: row.tenant_id, metaId: row.id, projectionVersion: row.projection_version };
}

/** Whether the tenant's sums may be read. Otherwise readers add up the ledgers themselves. */
export function isProjectionMetaReady(
  spec: ProjectionSpec,
  row: ProjectionMetaRow | null | undefined,
): boolean {
  return row != null && isCompleteBuild(spec, row) && !row.needs_rebuild;
}

/** Whether the sums are complete but for the changes since. */
export function isCompleteBuild({ version }: ProjectionSpec, row: ProjectionMetaRow): boolean {
  return row.initial_build_completed && row.projection_version === version;
}
