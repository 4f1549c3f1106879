import type { CatalogScope } from '@marwinto/shared/bridge';
import { DEFAULT_BASE_UNIT, type MeasureDimension } from '@marwinto/shared/units';

/** Keeps what the shell last said of each tenant's units. A scope without units changes nothing. */
export class TenantUnits {
  private readonly dimensions = new Map<string, readonly MeasureDimension[]>();
  private readonly baseUnits = new Map<string, string>();

  learn({ tenantId, enabledMeasureDimensions, defaultBaseUnit }: CatalogScope): void {
    if (enabledMeasureDimensions) this.dimensions.set(tenantId, enabledMeasureDimensions);
    if (defaultBaseUnit !== undefined) this.baseUnits.set(tenantId, defaultBaseUnit);
  }

  readonly readMeasureDimensions = (tenantId: string): readonly MeasureDimension[] =>
    this.dimensions.get(tenantId) ?? [];

  readonly readBaseUnit = (tenantId: string): string => this.baseUnits.get(tenantId) || DEFAULT_BASE_UNIT;
}
