import type { Database } from '@marwinto/object-store';
import { buildEffectiveBusinessSql } from '@marwinto/shared/documents';
import { measureSessionDiagnostic } from '../../diagnostics/index.ts';
import { BusinessReadContext } from '../../reads/index.ts';

/** How many lines bought goods of a colour, and of a size. */
export interface PurchaseAttributeFrequency {
  readonly colors: ReadonlyMap<string, number>;
  readonly sizes: ReadonlyMap<string, number>;
}

/** Counts the lines entered after `since` whose purchase order still holds. */
export function fetchPurchaseAttributeFrequencyMaps(
  database: Database,
  tenantId: string,
  since: number,
  reads?: BusinessReadContext,
): Promise<PurchaseAttributeFrequency> {
  reads?.assertActive(database);
  const context = reads ?? new BusinessReadContext(database);
  return measureSessionDiagnostic('startup.purchase_attribute_frequency', { tenantId, since }, () =>
    context.withConsistentRead(() => countAttributes(database, tenantId, since)),
  );
}

function countAttributes({ storage }: Database, tenantId: string, since: number): PurchaseAttributeFrequency {
  const isEffective = buildEffectiveBusinessSql({
    table: 'purchase_order_details',
    alias: 'd',
    dialect: 'sqlite',
    tenantId,
  });
  const counts = storage.all<{ color: string; size: string; lines: number }>(
    `select d.color_name as color, d.size_name as size, count(*) as lines
    from purchase_order_details d where d.created_at > ? and ${isEffective} group by d.color_name, d.size_name`,
    [since],
  );
  const colors = new Map<string, number>();
  const sizes = new Map<string, number>();
  for (const { color, size, lines } of counts) {
    if (color) colors.set(color, (colors.get(color) ?? 0) + lines);
    if (size) sizes.set(size, (sizes.get(size) ?? 0) + lines);
  }
  return { colors, sizes };
}
