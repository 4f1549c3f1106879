import { z } from 'zod';

export const PLANNER_STATS_POLICY = {
  /** The version of the marker's form and of these rules. */
  version: 1,
  markerKey: '__marwinto_planner_stats',
  /** An SQLite that can't tell by itself which statistics are out of date gets new ones this often. */
  legacyRefreshIntervalMs: 24 * 60 * 60 * 1000,
  modernOptimizeSql: 'PRAGMA main.optimize=0x10012',
} as const;

const count = z.number().nonnegative();
const markerSchema = z.looseObject({
  version: count,
  schemaVersion: count,
  sqliteSchemaVersion: count,
  fullAnalyzedAt: count,
  checkedAt: count,
});

/** Says that the statistics are complete, and for which tables and indexes. */
export type PlannerStatsMarker = Readonly<z.infer<typeof markerSchema>>;

/** Undefined for a text that is no marker. */
export function parseMarker(text: string | null): PlannerStatsMarker | undefined {
  if (text === null) return undefined;
  try {
    return markerSchema.parse(JSON.parse(text));
  } catch {
    return undefined;
  }
}
