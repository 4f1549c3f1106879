import type { ShellServices } from '@marwinto/shared/bridge';

/** The services in the file of a family: all its operations that the shell serves, and none of another family. */
export type FamilyServices<Operations> = Pick<ShellServices, keyof Operations & keyof ShellServices>;
