import type { Model } from '@marwinto/object-store';
import { classifyDesRow, readRawIsLatest, readRawSyncStatus } from './rows.ts';

/**
 * How a chain is brought back in line with the server: all that was done here is undone, the newest version that is left
 * becomes the latest, or what the server knows becomes history.
 */
export type DesConvergenceStrategy = 'serverWinsDiscard' | 'promoteHead' | 'restoreHistorical';

/** A candidate may become the latest version again. */
export type DesFate = 'skip' | 'destroy' | 'candidate' | 'forcedHistorical';

/** The refused versions of one chain, and those that they had replaced. */
export interface DesChainSplit {
  readonly rejectedTailRows: readonly Model[];
  readonly demotedPredecessorRows: readonly Model[];
}

export interface DesConvergenceEntry {
  readonly record: Model;
  readonly fate: DesFate;
}

export function classifyTailFate(
  row: Model,
  strategy: DesConvergenceStrategy,
  context: string,
  prefix: string,
): DesFate {
  const status = readRawSyncStatus(row);
  if (status === 'synced') return 'skip';
  if (strategy === 'serverWinsDiscard' && status === 'updated' && readRawIsLatest(row)) {
    // The server has this version and wouldn't send it again: without it the document would be gone from here.
    return 'candidate';
  }
  if (strategy === 'serverWinsDiscard' || status === 'created') return 'destroy';
  if (status !== 'updated') {
    throw new Error(`${prefix} unknown sync status "${status}" in ${context}/${row.id}`);
  }
  if (readRawIsLatest(row)) {
    throw new Error(`${prefix} unexpected updated latest row in ${context}/${row.id}`);
  }
  return 'candidate';
}

export function classifyDemotedFate(
  row: Model,
  strategy: DesConvergenceStrategy,
  context: string,
  prefix: string,
): DesFate {
  const role = classifyDesRow(row);
  if (role === 'historicalSynced') return 'skip';
  if (role !== 'demotedPredecessor') {
    throw new Error(`${prefix} unhandled role "${role}" in ${context}/${row.id}`);
  }
  if (strategy === 'promoteHead') return 'candidate';
  if (readRawSyncStatus(row) === 'created') return 'destroy';
  return strategy === 'serverWinsDiscard' ? 'candidate' : 'forcedHistorical';
}

export function buildConvergenceEntries(
  { rejectedTailRows, demotedPredecessorRows }: DesChainSplit,
  strategy: DesConvergenceStrategy,
  context: string,
  prefix: string,
): DesConvergenceEntry[] {
  return [
    ...rejectedTailRows.map((record) => ({
      record,
      fate: classifyTailFate(record, strategy, `${context}:tail`, prefix),
    })),
    ...demotedPredecessorRows.map((record) => ({
      record,
      fate: classifyDemotedFate(record, strategy, `${context}:demoted-predecessor`, prefix),
    })),
  ];
}
