/** Lets others have their turn between two parts of long work. It throws when the work is no longer wanted. */
export type Pause = () => Promise<unknown>;
