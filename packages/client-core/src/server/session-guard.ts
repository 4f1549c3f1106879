export interface LinkedAbortController {
  readonly controller: AbortController;
  /** Lets go of the controller without aborting it. Runs when its request has settled. */
  readonly cleanup: () => void;
}

/**
 * Tells whether an answer still belongs to the user and shop that asked for it. A change of these bumps the generation
 * first and aborts the requests after that, so that their failures are seen to be old.
 */
export interface AuthSessionGuard {
  readonly getGeneration: () => number;
  readonly bumpGeneration: () => number;
  readonly isGenerationCurrent: (generation: number) => boolean;
  readonly createAbortController: () => AbortController;
  readonly releaseAbortController: (controller?: AbortController) => void;
  readonly createLinkedAbortController: (external?: AbortSignal) => LinkedAbortController;
  readonly abortActiveRequests: (reason?: string) => void;
}

export function createAuthSessionGuard(): AuthSessionGuard {
  const active = new Set<AbortController>();
  let generation = 0;

  function createAbortController(): AbortController {
    const controller = new AbortController();
    active.add(controller);
    controller.signal.addEventListener('abort', () => active.delete(controller), { once: true });
    return controller;
  }

  function releaseAbortController(controller?: AbortController): void {
    if (controller) active.delete(controller);
  }

  return {
    getGeneration: () => generation,
    bumpGeneration: () => ++generation,
    isGenerationCurrent: (candidate) => candidate === generation,
    createAbortController,
    releaseAbortController,

    createLinkedAbortController(external) {
      const controller = createAbortController();
      const forward = () => controller.abort(external?.reason);
      if (external?.aborted) forward();
      else external?.addEventListener('abort', forward, { once: true });
      return {
        controller,
        cleanup() {
          external?.removeEventListener('abort', forward);
          releaseAbortController(controller);
        },
      };
    },

    abortActiveRequests(reason = 'auth_session_invalidated') {
      // Each one leaves the set while it is aborted, and a listener may start a request of its own.
      const requests = [...active];
      active.clear();
      for (const controller of requests) controller.abort(reason);
    },
  };
}

/** The guard of clients that are given none of their own. */
export const defaultAuthSessionGuard = createAuthSessionGuard();

export const {
  getGeneration: getAuthSessionGeneration,
  bumpGeneration: bumpAuthSessionGeneration,
  isGenerationCurrent: isAuthSessionGenerationCurrent,
  createAbortController: createAuthAbortController,
  releaseAbortController: releaseAuthAbortController,
  createLinkedAbortController: createLinkedAuthAbortController,
  abortActiveRequests: abortActiveAuthRequests,
} = defaultAuthSessionGuard;

/** Sums up the rights of a session in one text: another text means that they have changed. */
export function buildSessionPermissionsFingerprint({
  userLastModified,
  permissionsRevision,
}: {
  readonly userLastModified?: string | undefined;
  readonly permissionsRevision: string;
}): string | undefined {
  if (!userLastModified && !permissionsRevision) return undefined;
  return JSON.stringify([userLastModified ?? null, permissionsRevision]);
}
