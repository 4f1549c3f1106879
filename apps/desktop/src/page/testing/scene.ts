import type { AccountBridge } from '@marwinto/shared/bridge';
import type { ReactNode } from 'react';

/** The application's answers. An operation that isn't here fails with its name. */
export type Answers = Partial<AccountBridge>;

/** A screen in one state, for tests and the gallery alike. */
export interface Scene {
  readonly render: () => ReactNode;
  readonly answers?: Answers;
  /** Where the screen is drawn: in the place that the shell gives a workspace, or in the whole window. */
  readonly frame?: 'workspace' | 'window';
}

/** A file `<screen>.scenes.tsx` beside the screen exports its `scenes` by name. */
export type Scenes = Readonly<Record<string, Scene>>;
