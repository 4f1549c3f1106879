import { assertNoPendingChanges } from '@marwinto/client-core/sync';
import type { SESSION_OPERATIONS } from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

export function createSessionHandlers({ database }: HandlerDeps) {
  return {
    assertNoPendingChanges() {
      assertNoPendingChanges(database);
      return { ok: true };
    },
  } satisfies FamilyHandlers<typeof SESSION_OPERATIONS>;
}
