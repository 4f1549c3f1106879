import { z } from 'zod';
import { camelToSnake, snakeToCamel } from '../text/key-case.ts';
import { isRecord, type UnknownRecord } from '../text/values.ts';

/** A row with column names, or a record with wire names. */
export type SyncRecord = UnknownRecord;

/** Accepts any record and returns the same object, not a copy. */
export const syncRecordSchema = z.custom<SyncRecord>(isRecord, 'Invalid input: expected record');

export interface SyncTableChanges {
  readonly created: readonly SyncRecord[];
  readonly updated: readonly SyncRecord[];
  readonly deleted: readonly string[];
}

/** Changes by table: all of them in column names, or all in wire names. */
export type SyncChangeSet = Readonly<Record<string, SyncTableChanges>>;

/** Incoming changes, which may leave out empty lists. */
export type SyncChangeSetInput =
  Readonly<Record<string, Partial<SyncTableChanges> | undefined>> | null | undefined;

/** Wire form: without what the store notes of each row for itself. */
export function convertSyncChangesToPayload(changes: SyncChangeSetInput): SyncChangeSet {
  return convertChangeSet(changes, ({ _status, _changed, ...row }) => convertKeys(row, toWireName));
}

export function convertPayloadToSyncChanges(payload: SyncChangeSetInput): SyncChangeSet {
  return convertChangeSet(payload, (record) => convertKeys(record, toColumnName));
}

function convertChangeSet(
  changes: SyncChangeSetInput,
  convert: (row: SyncRecord) => SyncRecord,
): SyncChangeSet {
  return Object.fromEntries(
    Object.entries(changes ?? {}).map(([table, entry]) => {
      const { created = [], updated = [], deleted = [] } = entry ?? {};
      return [table, { created: created.map(convert), updated: updated.map(convert), deleted }];
    }),
  );
}

/** A copy with camel-case names at every depth. Unlike the application's records, times stay numbers. */
export function keysToCamelPlain(record: SyncRecord): SyncRecord;
export function keysToCamelPlain(value: unknown): unknown;
export function keysToCamelPlain(value: unknown): unknown {
  return convertValue(value, toWireName);
}

export function keysToSnakePlain(record: SyncRecord): SyncRecord;
export function keysToSnakePlain(value: unknown): unknown;
export function keysToSnakePlain(value: unknown): unknown {
  return convertValue(value, toColumnName);
}

type NameRule = (name: string) => string;

const toWireName = remembering(snakeToCamel);
const toColumnName = remembering(camelToSnake);

function convertValue(value: unknown, rename: NameRule): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map((element) => convertValue(element, rename));
  return convertKeys(value as SyncRecord, rename);
}

function convertKeys(record: SyncRecord, rename: NameRule): SyncRecord {
  const converted: Record<string, unknown> = {};
  for (const name of Object.keys(record)) {
    const newName = rename(name);
    const value = convertValue(record[name], rename);
    // Plain assignment would change the record's prototype.
    if (newName === '__proto__') Object.defineProperty(converted, newName, { ...OWN_MEMBER, value });
    else converted[newName] = value;
  }
  return converted;
}

const OWN_MEMBER = { writable: true, enumerable: true, configurable: true } as const;

/** More than all tables have; what comes in beyond that can't fill the memory. */
const MOST_NAMES = 2000;

/** Every record of a page has the same few names. */
function remembering(rename: NameRule): NameRule {
  const names = new Map<string, string>();
  return (name) => {
    const known = names.get(name);
    if (known !== undefined) return known;
    const renamed = rename(name);
    if (names.size < MOST_NAMES) names.set(name, renamed);
    return renamed;
  };
}
