/** A part of a partner's record that is saved by itself, and is as unsaved as the rest until then. */
export interface RecordPart<Typed extends object = object> {
  /** What is typed and neither saved nor on its way. */
  readonly unsaved: Typed | undefined;
  /** Calls the listener after every change, until the returned function is called. */
  subscribe(listener: () => void): () => void;
  resume(unsaved: Typed): void;
}
