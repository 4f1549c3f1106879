import { type ProjectionInvalidation, type ProjectionScope, projectionScopeKey } from './invalidations.ts';
import type { ProjectionKind } from './specs.ts';
import { bundleScopes, LEAST_BYTES_OF_A_SCOPE } from './stored-scopes.ts';

/** The most that the scopes of a tenant may take where they are stored. Beyond it, adding up everything again is cheaper. */
export const PROJECTION_HINT_MAX_BYTES = 256 * 1024;

/** The changes of a batch in one projection of one tenant. */
export interface ChangedScopes {
  readonly kind: ProjectionKind;
  readonly tenantId: string;
  /** The scopes, each once; none when everything has to be rebuilt. */
  readonly scopes: readonly ProjectionScope[];
  readonly isFullRebuild: boolean;
}

/** Groups the changes by kind and tenant, in the order in which these first occur. */
export function groupInvalidations(invalidations: readonly ProjectionInvalidation[]): ChangedScopes[] {
  const groups = Map.groupBy(invalidations, ({ kind, tenantId }) => `${kind}/${tenantId}`);
  return [...groups.values()].flatMap((group) => {
    const [first] = group;
    return first ? [{ kind: first.kind, tenantId: first.tenantId, ...mergeScopes(group) }] : [];
  });
}

function mergeScopes(
  group: readonly ProjectionInvalidation[],
): Pick<ChangedScopes, 'scopes' | 'isFullRebuild'> {
  const everything = { scopes: [], isFullRebuild: true };
  if (group.some(({ fullRebuild }) => fullRebuild)) return everything;
  const merged = new Map<string, ProjectionScope>();
  for (const scope of group.flatMap(({ scopes }) => scopes)) {
    merged.set(projectionScopeKey(scope), scope);
    if (merged.size * LEAST_BYTES_OF_A_SCOPE > PROJECTION_HINT_MAX_BYTES) return everything;
  }
  const scopes = [...merged.values()];
  return storedBytes(scopes) > PROJECTION_HINT_MAX_BYTES ? everything : { scopes, isFullRebuild: false };
}

function storedBytes(scopes: readonly ProjectionScope[]): number {
  const entries = bundleScopes(scopes).map((entry) => Buffer.byteLength(JSON.stringify(entry)) + 1);
  return entries.reduce((sum, bytes) => sum + bytes, 0);
}
