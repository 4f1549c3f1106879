import type { RetailPointsSettings, RetailSettlementSettings } from '../server-api/settings.ts';
import type { MeasureDimension } from '../units/measure-units.ts';

/** The account for which a command or read runs, with the tenant's settings as far as they are known. */
export interface CatalogScope {
  /** The server has just confirmed the account. */
  readonly online: boolean;
  readonly tenantId: string;
  readonly userId: string;
  readonly shopId: string;
  /** `*` stands for every permission. */
  readonly permissions: readonly string[];
  readonly retailSettlement?: RetailSettlementSettings;
  readonly retailPoints?: RetailPointsSettings;
  readonly enabledMeasureDimensions?: readonly MeasureDimension[];
  readonly defaultBaseUnit?: string;
}
