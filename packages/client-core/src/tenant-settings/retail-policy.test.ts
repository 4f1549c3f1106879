import { generateId } from '@marwinto/object-store';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../database/schema/testing/memory-database.ts';
import {
  confirmedRetailMode,
  confirmedRetailPointsSettings,
  confirmRetailPoints,
  confirmRetailSettlement,
  findConfirmedRetailPoints,
  hydrateRetailPointsFromDatabase,
  hydrateRetailSettlementFromDatabase,
  wasRetailEverEnabled,
} from './retail-policy.ts';

const database = openMemoryDatabase();
const { storage } = database;
const unconfirmed = '经营模式待确认，请联网同步后再试';
const key = (tenantId: string) => `marwinto.retailSettlement.v1.${tenantId}`;
const formerKey = (tenantId: string) => `desktop.retailSettlement.${tenantId}`;

// Each test has a tenant of its own, because confirmed settings live as long as the program.
let tenant = '';
beforeEach(() => {
  tenant = generateId();
});

describe('the way in which a tenant settles', () => {
  it('is unknown until it is confirmed, and follows the last confirmation', () => {
    expect(() => confirmedRetailMode(tenant)).toThrow(unconfirmed);
    expect(() => wasRetailEverEnabled(tenant)).toThrow(unconfirmed);
    expect(confirmRetailSettlement(database, '', { enabled: true })).toBe(false);

    confirmRetailSettlement(database, tenant, { enabled: true });
    expect([confirmedRetailMode(tenant), wasRetailEverEnabled(tenant)]).toEqual([true, true]);
    confirmRetailSettlement(database, tenant, { enabled: false, everEnabled: false });
    expect([confirmedRetailMode(tenant), wasRetailEverEnabled(tenant)]).toEqual([false, false]);
  });

  it('is written only when it has changed', () => {
    const setLocal = vi.spyOn(storage, 'setLocal');
    for (const enabled of [true, true, false]) confirmRetailSettlement(database, tenant, { enabled });
    expect(setLocal).toHaveBeenCalledTimes(2);
    setLocal.mockRestore();
  });

  it('is remembered, under its former key too', () => {
    storage.setLocal(formerKey(tenant), JSON.stringify({ status: 'confirmed', enabled: true }));
    expect(hydrateRetailSettlementFromDatabase(database, tenant)).toEqual({
      enabled: true,
      everEnabled: true,
    });
    expect(confirmedRetailMode(tenant)).toBe(true);
    expect(storage.getLocal(formerKey(tenant))).toBeNull();
    expect(JSON.parse(storage.getLocal(key(tenant)) ?? '')).toEqual({
      status: 'confirmed',
      enabled: true,
      everEnabled: true,
    });
  });

  it.each([
    ['what a change has left half done', { status: 'updating', enabled: true }],
    ['a record without the mode', { status: 'confirmed' }],
    ['a list', []],
  ])('is not taken from %s', (_, record) => {
    storage.setLocal(key(tenant), JSON.stringify(record));
    expect(hydrateRetailSettlementFromDatabase(database, tenant)).toBeUndefined();
    expect(() => confirmedRetailMode(tenant)).toThrow(unconfirmed);
  });

  it('is not taken from a broken record', () => {
    storage.setLocal(key(tenant), '{');
    expect(hydrateRetailSettlementFromDatabase(database, tenant)).toBeUndefined();
  });
});

it('there are no points until rules are known, and then the last known ones count', () => {
  const none = { ...DEFAULT_RETAIL_POINTS_RULES, enabled: false, everEnabled: false };
  expect(confirmedRetailPointsSettings(tenant)).toEqual(none);
  confirmRetailPoints(database, tenant, { enabled: true, earnYuan: 10 });
  const rules = { ...none, enabled: true, everEnabled: true, earnYuan: 10 };
  expect(confirmedRetailPointsSettings(tenant)).toEqual(rules);
  expect(hydrateRetailPointsFromDatabase(database, tenant)).toEqual(rules);

  storage.setLocal(`marwinto.retailPoints.v1.${tenant}`, JSON.stringify({ ...rules, status: 'updating' }));
  hydrateRetailPointsFromDatabase(database, tenant);
  expect(findConfirmedRetailPoints(tenant)).toBeUndefined();
  expect(confirmedRetailPointsSettings(tenant)).toEqual(rules);
});
