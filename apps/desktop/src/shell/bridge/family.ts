import type { ShellServices } from '@marwinto/shared/bridge';

/** What the file of a family serves: all its operations that are the shell's, and none of another family. */
export type FamilyServices<Operations> = Pick<ShellServices, keyof Operations & keyof ShellServices>;
