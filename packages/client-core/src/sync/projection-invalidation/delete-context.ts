import type { PartnerType } from '@marwinto/shared/vocabulary';
import { type ProjectionScope, projectionInvalidationForRaw } from '../../database/index.ts';
import type { PulledRow } from './pulled-rows.ts';

type IdsByTenant = Readonly<Record<string, readonly string[]>>;

/** The scopes of the rows that a pull takes away from the projections, as they stood before it. Each is named once. */
export interface ProjectionDeleteContext {
  readonly inventory: {
    readonly stockMovementScopes: readonly {
      readonly tenantId: string;
      readonly shopId: string;
      readonly skuBusinessId: string;
    }[];
    readonly skuScopesByTenant: IdsByTenant;
    readonly productScopesByTenant: IdsByTenant;
    readonly rebuildTenantIds: readonly string[];
  };
  readonly partnerAccount: {
    readonly partnerScopes: readonly {
      readonly tenantId: string;
      readonly shopId: string;
      readonly partnerType: PartnerType;
      readonly partnerId: string;
    }[];
    readonly rebuildTenantIds: readonly string[];
  };
}

type TenantScope = ProjectionScope & { readonly tenantId: string };

export function buildProjectionDeleteContext(rows: readonly PulledRow[]): ProjectionDeleteContext {
  const invalidations = rows.flatMap(({ table, before }) => {
    if (!before?.tenant_id || before.is_deleted === true) return [];
    return projectionInvalidationForRaw(table, before) ?? [];
  });
  const scopes = uniqueBy(
    invalidations.flatMap(({ tenantId, scopes, fullRebuild }): TenantScope[] =>
      fullRebuild ? [] : scopes.map((scope) => ({ ...scope, tenantId })),
    ),
  );
  const rebuildTenantIds = (kind: PulledRow['kind']) => [
    ...new Set(
      invalidations
        .filter((invalidation) => invalidation.kind === kind && invalidation.fullRebuild)
        .map(({ tenantId }) => tenantId),
    ),
  ];
  return {
    inventory: {
      stockMovementScopes: scopes.flatMap((scope) =>
        scope.type === 'movement'
          ? [{ tenantId: scope.tenantId, shopId: scope.shopId, skuBusinessId: scope.id }]
          : [],
      ),
      skuScopesByTenant: idsByTenant(scopes, 'sku'),
      productScopesByTenant: idsByTenant(scopes, 'product'),
      rebuildTenantIds: rebuildTenantIds('inventory'),
    },
    partnerAccount: {
      partnerScopes: scopes.flatMap((scope) => {
        if (scope.type !== 'partner') return [];
        const { tenantId, shopId, partnerType, id } = scope;
        return [{ tenantId, shopId, partnerType, partnerId: id }];
      }),
      rebuildTenantIds: rebuildTenantIds('partnerAccount'),
    },
  };
}

function uniqueBy(scopes: readonly TenantScope[]): TenantScope[] {
  return [...new Map(scopes.map((scope) => [JSON.stringify(scope), scope])).values()];
}

function idsByTenant(scopes: readonly TenantScope[], type: ProjectionScope['type']): IdsByTenant {
  const byTenant = Map.groupBy(
    scopes.filter((scope) => scope.type === type),
    ({ tenantId }) => tenantId,
  );
  return Object.fromEntries(
    Array.from(byTenant, ([tenantId, group]) => [tenantId, group.map(({ id }) => id)]),
  );
}
