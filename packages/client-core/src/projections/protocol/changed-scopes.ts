import { type ProjectionInvalidation, type ProjectionScope, projectionScopeKey } from './invalidations.ts';
import type { ProjectionKind } from './specs.ts';

/** The most that the scopes of a tenant may take as JSON. Beyond it, adding up everything again is cheaper. */
export const PROJECTION_HINT_MAX_BYTES = 256 * 1024;

/** What a batch changes in one projection of one tenant. */
export interface ChangedScopes {
  readonly kind: ProjectionKind;
  readonly tenantId: string;
  /** Each once; none when everything has to be rebuilt. */
  readonly scopes: readonly ProjectionScope[];
  readonly isFullRebuild: boolean;
}

/** In the order in which kinds and tenants first occur. */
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
  let bytes = 0;
  for (const scope of group.flatMap(({ scopes }) => scopes)) {
    const key = projectionScopeKey(scope);
    if (merged.has(key)) continue;
    merged.set(key, scope);
    bytes += Buffer.byteLength(JSON.stringify(scope)) + 1;
    if (bytes > PROJECTION_HINT_MAX_BYTES) return everything;
  }
  return { scopes: [...merged.values()], isFullRebuild: false };
}
