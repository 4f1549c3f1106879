import type { SyncRecord } from './payload.ts';

/** Readers of values that may be of any kind, as they come in the records of other devices and older versions. */

export function isRecord(value: unknown): value is SyncRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The text without the blanks around it; empty for what is no text. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
