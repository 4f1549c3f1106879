/** Lets other work have its turn between two parts of a long one. Throws when the long work is no longer wanted. */
export type Pause = () => Promise<unknown>;
