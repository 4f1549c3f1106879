import type { SessionSnapshot } from '@marwinto/shared/bridge';

/** Tells the page about its account when something else than the page has changed it. */
export class SessionNews {
  private readonly snapshot: () => SessionSnapshot | null;
  private readonly tell: (snapshot: SessionSnapshot | null) => void;
  private known: string;

  constructor(snapshot: () => SessionSnapshot | null, tell: (snapshot: SessionSnapshot | null) => void) {
    this.snapshot = snapshot;
    this.tell = tell;
    this.known = JSON.stringify(snapshot());
  }

  /** The page has made the change itself, and has its answer. */
  acknowledge(): void {
    this.known = JSON.stringify(this.snapshot());
  }

  announce(): void {
    const snapshot = this.snapshot();
    const text = JSON.stringify(snapshot);
    if (text === this.known) return;
    this.known = text;
    this.tell(snapshot);
  }
}
