import type { ReactNode } from 'react';
import { ConfirmationProvider } from '../controls/index.ts';
import { connectPage } from '../desktop.ts';
import { type Refresh, RefreshContext } from '../workspaces/index.ts';
import { type Answer, createFakeDesktop, type FakeDesktop } from './fake-desktop.ts';
import type { Scene } from './scene.ts';

/** Puts the scene's answers, or what stands in their place, behind the page's bridge. */
export function connectScene(scene: Scene, instead?: (name: string) => Answer | undefined): FakeDesktop {
  const answers: Readonly<Record<string, unknown>> = { ...scene.answers };
  const desktop = createFakeDesktop(async (name, args) => {
    const other = instead?.(name);
    if (other) return await other(name, args);
    const answer = answers[name];
    if (typeof answer !== 'function') throw new Error(`Nothing answers "${name}" in this scene`);
    return await answer(...args);
  });
  connectPage(desktop);
  return desktop;
}

/** The shell would tell a failure above the workspace. */
function readOnce(refresh: Refresh): () => void {
  refresh().catch(() => undefined);
  return () => undefined;
}

/** A scene with what the shell offers every screen. */
export function ShownScene({ scene }: { readonly scene: Scene }): ReactNode {
  return (
    <ConfirmationProvider>
      <RefreshContext value={readOnce}>
        <scene.render />
      </RefreshContext>
    </ConfirmationProvider>
  );
}
