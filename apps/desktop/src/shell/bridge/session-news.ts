import { ERROR_CODES, ERROR_MESSAGES } from '@marwinto/shared/errors';

/** Why somebody finds herself before the login. */
export function whyEnded(refusal: unknown): string {
  const { code, userMessage }: { readonly code?: unknown; readonly userMessage?: unknown } = Object(refusal);
  if (typeof userMessage === 'string') return userMessage;
  if (code === ERROR_CODES.AUTH_USER_DELETED) return '您的账号已被移出店铺，请联系店主';
  return ERROR_MESSAGES[code === ERROR_CODES.AUTH_USER_DISABLED ? code : ERROR_CODES.AUTH_EXPIRED];
}

/** Tells the page about its account, or the settings there, when something else than the page has changed them. */
export class SessionNews<Snapshot> {
  private readonly snapshot: () => Snapshot;
  private readonly tell: (snapshot: Snapshot) => void;
  private known: string;

  constructor(snapshot: () => Snapshot, tell: (snapshot: Snapshot) => void) {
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
