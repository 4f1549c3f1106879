/** Ties together the log lines of one synchronisation, those of its repeated attempts among them. */
export function generateSyncTraceId(): string {
  // Cutting two characters removes the "0." of the random fraction and keeps at most eight base-36
  // digits. Ids made in the same millisecond differ by this part alone.
  return `sync-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
}

/**
 * One shape serves a running and a finished sync: createSyncMetrics fills the fields up to
 * startTime, and finalizeSyncMetrics returns a copy with the rest.
 */
export interface SyncMetrics {
  readonly traceId: string;
  readonly operation: string;
  readonly tenantId: string;
  readonly shopId: string;
  readonly startTime: number;
  readonly endTime?: number;
  readonly durationMs?: number;
  /**
   * Absent while the sync runs, which is not the same as false.
   */
  readonly success?: boolean;
  /**
   * Naming undefined lets finalizeSyncMetrics write the key even when no count is known, also
   * under exact optional property types.
   */
  readonly recordCount?: number | undefined;
  readonly errorCount?: number | undefined;
  readonly conflictCount?: number | undefined;
  readonly tableBreakdown?: unknown;
  readonly error?: unknown;
}

export interface SyncMetricsResult
  extends Pick<SyncMetrics, 'recordCount' | 'errorCount' | 'conflictCount' | 'tableBreakdown' | 'error'> {
  readonly success: boolean;
}

export interface SyncAlertCondition {
  readonly name: string;
  readonly level: 'error' | 'warning';
  readonly check: (metrics: SyncMetrics) => boolean;
  /**
   * Placeholders are names in braces. fillTemplate knows traceId and the duration and count
   * fields; any other name stays in the text as written.
   */
  readonly messageTemplate: string;
}

export interface SyncAlert {
  readonly condition: SyncAlertCondition;
  readonly message: string;
}

export const DEFAULT_SYNC_ALERT_CONDITIONS: readonly SyncAlertCondition[] = [
  {
    name: 'sync_failure',
    level: 'error',
    // The strict comparison keeps metrics that aren't finalised, whose success is undefined, from
    // being reported as failed.
    check: ({ success }) => success === false,
    messageTemplate: 'Sync failed: {traceId}',
  },
  {
    name: 'sync_slow',
    level: 'warning',
    check: ({ durationMs = 0 }) => durationMs > 30_000,
    messageTemplate: 'Sync slow ({durationMs}ms): {traceId}',
  },
  {
    name: 'high_error_rate',
    level: 'error',
    // Without the test for zero, 3 errors in 0 records would give Infinity and raise the alert. 11
    // of 100 gives 0.11 and alerts.
    check: ({ recordCount = 0, errorCount = 0 }) => recordCount !== 0 && errorCount / recordCount > 0.1,
    messageTemplate: 'High error rate ({errorCount}/{recordCount}): {traceId}',
  },
  {
    name: 'many_conflicts',
    level: 'warning',
    check: ({ conflictCount = 0 }) => conflictCount > 10,
    messageTemplate: 'Many conflicts ({conflictCount}): {traceId}',
  },
];

export function createSyncMetrics(operation: string, tenantId: string, shopId: string): SyncMetrics {
  return { traceId: generateSyncTraceId(), operation, tenantId, shopId, startTime: Date.now() };
}

export function finalizeSyncMetrics(metrics: SyncMetrics, result: SyncMetricsResult): SyncMetrics {
  // Read once, so that startTime plus durationMs is exactly endTime.
  const endTime = Date.now();
  // The fallbacks use ?? so that a reported 0 replaces an earlier count; only null or undefined
  // keeps the value from the start.
  return {
    ...metrics,
    endTime,
    durationMs: endTime - metrics.startTime,
    success: result.success,
    recordCount: result.recordCount ?? metrics.recordCount,
    errorCount: result.errorCount ?? metrics.errorCount,
    conflictCount: result.conflictCount ?? metrics.conflictCount,
    tableBreakdown: result.tableBreakdown ?? metrics.tableBreakdown,
    error: result.error ?? metrics.error,
  };
}

export function checkSyncAlerts(
  metrics: SyncMetrics,
  conditions: readonly SyncAlertCondition[] = DEFAULT_SYNC_ALERT_CONDITIONS,
): SyncAlert[] {
  // Alerts keep the order of the conditions. Each check is called detached from its condition, so
  // it can't rely on "this".
  return conditions
    .filter(({ check }) => check(metrics))
    .map((condition) => ({ condition, message: fillTemplate(condition.messageTemplate, metrics) }));
}

function fillTemplate(template: string, metrics: SyncMetrics): string {
  const { traceId, durationMs = 0, errorCount = 0, recordCount = 0, conflictCount = 0 } = metrics;
  const values = { traceId, durationMs, errorCount, recordCount, conflictCount };
  // The replacement is a function because a plain string would have its $ patterns interpreted.
  // Only the first occurrence of each placeholder is filled.
  return Object.entries(values).reduce(
    (message, [name, value]) => message.replace(`{${name}}`, () => String(value)),
    template,
  );
}
