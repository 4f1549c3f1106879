export interface PostLoginSyncState {
  readonly pending: boolean;
}

type StateListener = (state: PostLoginSyncState, previous: PostLoginSyncState) => void;

export interface PostLoginSyncProgress {
  readonly hasEverSynced: boolean;
  readonly runtimeStatus: string;
  readonly queuedRequestCount?: number | undefined;
}

/** Remembers that the local data may not yet be those of the account that has just signed in. */
export interface PostLoginSyncGate {
  /** Returns the function that ends the subscription. */
  readonly subscribe: (listener: StateListener) => () => void;
  readonly markPending: () => void;
  readonly clearPending: () => void;
  readonly isPending: () => boolean;
  /** Changes with each marking. A write reads it when it begins, and passes it to `canWrite`. */
  readonly generation: () => number;
  readonly canWrite: (startedAt: number) => boolean;
  readonly releaseIfIdle: (progress: PostLoginSyncProgress) => void;
}

export function createPostLoginSyncGate(onChange?: (pending: boolean) => void): PostLoginSyncGate {
  const listeners = new Set<StateListener>();
  let state: PostLoginSyncState = { pending: false };
  let generation = 0;

  function publish(pending: boolean): void {
    const previous = state;
    if (pending !== previous.pending) onChange?.(pending);
    state = { pending };
    for (const listener of [...listeners]) listener(state, previous);
  }

  return {
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    markPending() {
      generation += 1;
      publish(true);
    },
    clearPending: () => publish(false),
    isPending: () => state.pending,
    generation: () => generation,
    canWrite: (startedAt) => startedAt === generation && !state.pending,
    releaseIfIdle({ hasEverSynced, runtimeStatus, queuedRequestCount = 0 }) {
      const isIdle = hasEverSynced && runtimeStatus !== 'running' && queuedRequestCount === 0;
      if (state.pending && isIdle) publish(false);
    },
  };
}
