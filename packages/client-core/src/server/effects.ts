/*
 * Hands the server time, the invalidated targets and the sync watermark of an answer to optional
 * handlers, in that order.
 */
import type { V2Meta } from '@marwinto/shared/server-api';

type Effects = NonNullable<V2Meta['effects']>;

export interface V2EffectsHandlers {
  readonly onServerTime?: (serverTime: number) => void;
  readonly onInvalidate?: (targets: NonNullable<Effects['invalidate']>) => unknown;
  readonly onSyncWatermark?: (watermark: number) => unknown;
}

export interface V2EffectsDispatcher {
  readonly dispatch: (meta: V2Meta) => Promise<void>;
  readonly reset: () => void;
}

/** Passes on the effects that an answer carries. Answers overtake each other, so only a rising watermark counts. */
export function createV2EffectsDispatcher(handlers: V2EffectsHandlers = {}): V2EffectsDispatcher {
  let highestWatermark = 0;
  return {
    async dispatch({ serverTime, effects }) {
      if (Number.isFinite(serverTime)) handlers.onServerTime?.(serverTime);
      if (!effects) return;
      const { invalidate, syncWatermark } = effects;
      if (invalidate?.length) await handlers.onInvalidate?.(invalidate);
      if (syncWatermark === undefined || syncWatermark <= highestWatermark) return;
      // Raised before the await, so that an overlapping dispatch with the same watermark is not
      // passed on twice. Watermarks 5, 3 and 7 reach the handler as 5 and 7.
      highestWatermark = syncWatermark;
      await handlers.onSyncWatermark?.(syncWatermark);
    },
    reset() {
      // Afterwards a lower watermark than before counts again.
      highestWatermark = 0;
    },
  };
}
