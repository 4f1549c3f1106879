import type { Model } from '@marwinto/object-store';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { operationOf } from '../prepared-models.ts';
import { LEDGERS } from './ledgers.ts';
import type { ProjectionKind } from './specs.ts';

/** A slice of a projection that has changed. Products and SKUs go by their business ids. */
export type ProjectionScope =
  | { readonly type: 'movement'; readonly shopId: string; readonly id: string }
  | { readonly type: 'sku' | 'product'; readonly id: string }
  | {
      readonly type: 'partner';
      readonly shopId: string;
      readonly partnerType: PartnerType;
      readonly id: string;
    };

export interface ProjectionInvalidation {
  readonly kind: ProjectionKind;
  readonly tenantId: string;
  readonly scopes: readonly ProjectionScope[];
  /** Everything of the tenant has to be added up again, whatever the scopes say. */
  readonly fullRebuild?: boolean;
}

/** A row by column name, as it is stored or as the server sends it. */
type SourceRow = Readonly<Record<string, unknown>>;

interface ProjectionSource {
  readonly kind: ProjectionKind;
  /** The columns that the projection reads. A change of others leaves it as it is; without a list every change counts. */
  readonly columns?: readonly string[];
  /** The places where the row counts; none when it does not say where it belongs. */
  readonly scopesOf: (row: SourceRow) => readonly ProjectionScope[];
}

const SOURCES: ReadonlyMap<string, ProjectionSource> = new Map<string, ProjectionSource>([
  [
    'products',
    {
      kind: 'inventory',
      columns: [
        'tenant_id',
        'business_id',
        'is_latest',
        'is_deleted',
        'code',
        'category_id',
        'status',
        'created_at',
      ],
      scopesOf: (row) => {
        const id = textOf(row.business_id);
        return id ? [{ type: 'product', id }] : [];
      },
    },
  ],
  [
    'product_skus',
    {
      kind: 'inventory',
      columns: ['tenant_id', 'business_id', 'product_business_id', 'is_latest', 'is_deleted'],
      scopesOf: (row) => {
        const id = textOf(row.business_id);
        const productId = textOf(row.product_business_id);
        if (!id || !productId) return [];
        return [
          { type: 'sku', id },
          { type: 'product', id: productId },
        ];
      },
    },
  ],
  [
    'stock_movements',
    {
      kind: 'inventory',
      columns: LEDGERS.inventory.counted,
      scopesOf: (row) => {
        const shopId = textOf(row.shop_id);
        const id = textOf(row.sku_business_id);
        return shopId && id ? [{ type: 'movement', shopId, id }] : [];
      },
    },
  ],
  [
    'partner_ar_flows',
    {
      kind: 'partnerAccount',
      scopesOf: (row) => {
        const shopId = textOf(row.shop_id);
        const id = textOf(row.partner_id);
        const partnerType = row.partner_type;
        if (!shopId || !id || (partnerType !== 'customer' && partnerType !== 'supplier')) return [];
        return [{ type: 'partner', shopId, partnerType, id }];
      },
    },
  ],
]);

export function projectionKindForSource(table: string): ProjectionKind | undefined {
  return SOURCES.get(table)?.kind;
}

export function projectionSourceTables(kind: ProjectionKind): string[] {
  return [...SOURCES].filter(([, source]) => source.kind === kind).map(([table]) => table);
}

/** Two scopes with the same key are one. */
export function projectionScopeKey(scope: ProjectionScope): string {
  const shopId = 'shopId' in scope ? scope.shopId : null;
  const partnerType = 'partnerType' in scope ? scope.partnerType : null;
  return JSON.stringify([scope.type, shopId, partnerType, scope.id]);
}

/** The projections that a prepared change outdates, with their scopes. */
export function projectionInvalidationsOfChange(model: Model): readonly ProjectionInvalidation[] {
  const { collection, before, raw } = model;
  const table = collection.table.name;
  const isUpdate = operationOf(model) === 'update';
  if (isUpdate && before && SOURCES.get(table)?.columns) {
    return inventoryProjectionInvalidations(table, before, raw);
  }
  const invalidation = projectionInvalidationForRaw(table, raw, isUpdate);
  return invalidation ? [invalidation] : [];
}

/** A row that has moved to another shop, SKU or product changes its old place and its new one. */
export function inventoryProjectionInvalidations(
  table: string,
  before: SourceRow | undefined,
  after: SourceRow | undefined,
): readonly ProjectionInvalidation[] {
  const columns = SOURCES.get(table)?.columns;
  if (!columns || (before && after && columns.every((name) => before[name] === after[name]))) return [];
  return [before, after]
    .map((row) => row && projectionInvalidationForRaw(table, row))
    .filter((invalidation) => invalidation !== undefined);
}

/** With `addressChanged` the row may have counted elsewhere before, so everything has to be rebuilt. */
export function projectionInvalidationForRaw(
  table: string,
  raw: SourceRow,
  addressChanged = false,
): ProjectionInvalidation | undefined {
  const source = SOURCES.get(table);
  if (!source) return undefined;
  const tenantId = raw.tenant_id;
  if (typeof tenantId !== 'string' || tenantId === '') {
    throw new Error(`Projection source ${table}/${String(raw.id)} is missing tenant_id`);
  }
  const scopes = source.scopesOf(raw);
  return { kind: source.kind, tenantId, scopes, fullRebuild: scopes.length === 0 || addressChanged };
}

function textOf(value: unknown): string {
  return value == null ? '' : String(value);
}
