import type { Database } from '@marwinto/object-store';
import type { RetailPointsSettings, RetailSettlementSettings } from '@marwinto/shared/server-api';
import {
  RETAIL_POINTS_SETTINGS_KEY,
  retailPointsEnabledFromSettings,
  retailPointsEverEnabledFromSettings,
  retailPointsRulesFromSettings,
} from '@marwinto/shared/tenant';
import { isRecord } from '@marwinto/shared/text';
import { ValidationError } from '../database/index.ts';

interface Confirmed<Settings> {
  readonly settings: Settings;
  /** False when the program last ended during a change of the settings. */
  readonly isConfirmed: boolean;
}

/** The last settings of each tenant that the server has confirmed. They outlive the program and serve it offline. */
class ConfirmedSettings<Settings extends { readonly enabled: boolean }> {
  private readonly byTenant = new Map<string, Confirmed<Settings>>();
  private readonly normalize: (record: Readonly<Record<string, unknown>>) => Settings;
  private readonly keyPrefix: string;
  private readonly formerKeyPrefix: string | undefined;

  constructor(
    normalize: (record: Readonly<Record<string, unknown>>) => Settings,
    keyPrefix: string,
    formerKeyPrefix?: string,
  ) {
    this.normalize = normalize;
    this.keyPrefix = keyPrefix;
    this.formerKeyPrefix = formerKeyPrefix;
  }

  find(tenantId: string): Confirmed<Settings> | undefined {
    return this.byTenant.get(tenantId);
  }

  /** Answers whether there was a tenant to confirm them for. */
  confirm({ storage }: Database, tenantId: string, given: object): boolean {
    if (!tenantId) return false;
    const settings = this.normalize({ ...given });
    const key = this.keyPrefix + tenantId;
    const text = JSON.stringify({ status: 'confirmed', ...settings });
    // Every keystroke of a search confirms the settings again, and a write waits for the disk.
    if (storage.getLocal(key) !== text) storage.setLocal(key, text);
    this.byTenant.set(tenantId, { settings, isConfirmed: true });
    return true;
  }

  /** Loads the settings that an earlier run has stored. Unreadable ones are left for the server to confirm. */
  hydrate(database: Database, tenantId: string): Settings | undefined {
    if (!tenantId) return undefined;
    const { storage } = database;
    const current = storage.getLocal(this.keyPrefix + tenantId);
    const formerKey = !current && this.formerKeyPrefix ? this.formerKeyPrefix + tenantId : undefined;
    const record = parseRecord(current || (formerKey && storage.getLocal(formerKey)));
    if (!record) return undefined;
    if (record.status === 'updating') {
      this.byTenant.set(tenantId, { settings: this.normalize(record), isConfirmed: false });
      return undefined;
    }
    if (typeof record.enabled !== 'boolean') return undefined;
    const settings = this.normalize(record);
    if (formerKey) {
      this.confirm(database, tenantId, settings);
      storage.removeLocal(formerKey);
    } else this.byTenant.set(tenantId, { settings, isConfirmed: true });
    return settings;
  }
}

function parseRecord(json: string | null | undefined): Readonly<Record<string, unknown>> | undefined {
  if (!json) return undefined;
  try {
    const record: unknown = JSON.parse(json);
    return isRecord(record) ? record : undefined;
  } catch {
    // Unreadable settings only wait for the next confirmation.
    return undefined;
  }
}

const settlement = new ConfirmedSettings<RetailSettlementSettings>(
  ({ enabled, everEnabled }) => ({ enabled: !!enabled, everEnabled: !!everEnabled || !!enabled }),
  'marwinto.retailSettlement.v1.',
  'desktop.retailSettlement.',
);

const points = new ConfirmedSettings<RetailPointsSettings>(normalizePoints, 'marwinto.retailPoints.v1.');

function normalizePoints(record: Readonly<Record<string, unknown>>): RetailPointsSettings {
  const tenant = { [RETAIL_POINTS_SETTINGS_KEY]: record };
  return {
    ...retailPointsRulesFromSettings(tenant),
    enabled: retailPointsEnabledFromSettings(tenant),
    everEnabled: retailPointsEverEnabledFromSettings(tenant),
  };
}

export function confirmRetailSettlement(
  database: Database,
  tenantId: string,
  settings: Partial<RetailSettlementSettings>,
): boolean {
  return settlement.confirm(database, tenantId, settings);
}

export function hydrateRetailSettlementFromDatabase(
  database: Database,
  tenantId: string,
): RetailSettlementSettings | undefined {
  return settlement.hydrate(database, tenantId);
}

/** Undefined until the server has confirmed how the tenant settles. */
export function findConfirmedRetailSettlement(tenantId: string): RetailSettlementSettings | undefined {
  const confirmed = settlement.find(tenantId);
  return confirmed?.isConfirmed ? confirmed.settings : undefined;
}

/** Whether every trade is settled in full at the counter. No trade that depends on it is decided on a guess. */
export function confirmedRetailMode(tenantId: string): boolean {
  return requireSettlement(tenantId).enabled;
}

export function wasRetailEverEnabled(tenantId: string): boolean {
  return requireSettlement(tenantId).everEnabled;
}

function requireSettlement(tenantId: string): RetailSettlementSettings {
  const settings = findConfirmedRetailSettlement(tenantId);
  if (!settings) throw new ValidationError('经营模式待确认，请联网同步后再试');
  return settings;
}

export function confirmRetailPoints(
  database: Database,
  tenantId: string,
  settings: Partial<RetailPointsSettings>,
): boolean {
  return points.confirm(database, tenantId, settings);
}

export function hydrateRetailPointsFromDatabase(
  database: Database,
  tenantId: string,
): RetailPointsSettings | undefined {
  return points.hydrate(database, tenantId);
}

/** Undefined until the server has confirmed the tenant's points rules. */
export function findConfirmedRetailPoints(tenantId: string): RetailPointsSettings | undefined {
  const confirmed = points.find(tenantId);
  return confirmed?.isConfirmed ? confirmed.settings : undefined;
}

/** The last rules that are known. Without any, there are no points. */
export function confirmedRetailPointsSettings(tenantId: string): RetailPointsSettings {
  return points.find(tenantId)?.settings ?? normalizePoints({});
}
