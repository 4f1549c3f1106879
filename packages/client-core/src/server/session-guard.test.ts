/*
 * Checks the guard that parts old answers from current ones and aborts running requests, and the
 * fingerprint of a session's rights. Each guard test makes a guard of its own, so no generation or
 * controller carries over.
 */
import { describe, expect, it } from 'vitest';
import { buildSessionPermissionsFingerprint, createAuthSessionGuard } from './session-guard.ts';

describe('the session guard', () => {
  it('tells which answers are old', () => {
    const guard = createAuthSessionGuard();
    expect([guard.getGeneration(), guard.bumpGeneration(), guard.bumpGeneration()]).toEqual([0, 1, 2]);
    // After two bumps only generation 2 is current.
    expect([1, 2].map(guard.isGenerationCurrent)).toEqual([false, true]);
  });

  it('aborts what is under way, also while that starts something new', () => {
    const guard = createAuthSessionGuard();
    const [first, released] = [guard.createAbortController(), guard.createAbortController()];
    guard.releaseAbortController(released);
    guard.releaseAbortController(undefined);
    let next: AbortController | undefined;
    // The listener runs in the middle of the abort and adds a controller, which that same round
    // must not touch.
    first.signal.addEventListener('abort', () => {
      next = guard.createAbortController();
    });
    guard.abortActiveRequests('auth_shop_switched');
    // The released controller is no longer tracked, so it stays unaborted too.
    expect([first.signal.reason, released.signal.aborted, next?.signal.aborted]).toEqual([
      'auth_shop_switched',
      false,
      false,
    ]);
    // The new controller was tracked all the same: the next round reaches it, with the default
    // reason.
    guard.abortActiveRequests();
    expect(next?.signal.reason).toBe('auth_session_invalidated');
  });

  it('links a request to its caller until the request has settled', () => {
    const guard = createAuthSessionGuard();
    const caller = new AbortController();
    const [running, settled] = [
      guard.createLinkedAbortController(caller.signal),
      guard.createLinkedAbortController(caller.signal),
    ];
    settled.cleanup();
    // The caller aborts first. The guard's later abort changes nothing, as a signal keeps its
    // first reason.
    caller.abort('cancelled');
    guard.abortActiveRequests();
    expect(running.controller.signal.reason).toBe('cancelled');
    expect(settled.controller.signal.aborted).toBe(false);
    // A caller that has already aborted fires no further event, so the link must abort at once.
    expect(guard.createLinkedAbortController(caller.signal).controller.signal.reason).toBe('cancelled');
  });
});

it('makes another fingerprint of each change of the rights', () => {
  // The first two hold the same characters split differently, and the third lacks a field. As JSON
  // they stay apart: ["1","2"], ["1,2",""] and [null,"2"].
  const inputs = [
    { userLastModified: '1', permissionsRevision: '2' },
    { userLastModified: '1,2', permissionsRevision: '' },
    { permissionsRevision: '2' },
    { userLastModified: '1', permissionsRevision: '3' },
  ];
  expect(new Set(inputs.map(buildSessionPermissionsFingerprint)).size).toBe(4);
  expect(buildSessionPermissionsFingerprint({ ...inputs[0], permissionsRevision: '2' })).toBe(
    buildSessionPermissionsFingerprint({ userLastModified: '1', permissionsRevision: '2' }),
  );
  // With neither value there is nothing to compare, so no text is made.
  expect(buildSessionPermissionsFingerprint({ permissionsRevision: '' })).toBeUndefined();
});
