/** The result of settling the conflicts of one kind. */
export interface AutoResolverResult {
  readonly resolved: number;
  readonly failed: number;
  readonly errors: readonly string[];
  /** The ids of the rows whose conflicts are settled. */
  readonly handledConflictIds: readonly string[];
}
