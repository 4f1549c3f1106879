import type { Backend } from '../backend.ts';

export interface LoginCode {
  readonly phone: string;
  readonly code: string;
}

const LIFETIME_MS = 5 * 60 * 1000;
const MOST_TRIES = 5;

interface OpenCode {
  readonly code: string;
  readonly expiresAt: number;
  triesLeft: number;
}

/** The codes that would go out as text messages. Here somebody reads them in the terminal. */
export class LoginCodes {
  private readonly backend: Pick<Backend, 'random' | 'now'>;
  private readonly announce: (code: LoginCode) => void;
  private readonly open = new Map<string, OpenCode>();

  constructor(backend: Pick<Backend, 'random' | 'now'>, announce: (code: LoginCode) => void) {
    this.backend = backend;
    this.announce = announce;
  }

  send(phone: string): void {
    const code = this.backend.random.loginCode();
    this.open.set(phone, { code, expiresAt: this.backend.now() + LIFETIME_MS, triesLeft: MOST_TRIES });
    this.announce({ phone, code });
  }

  /** Tells whether the code is right. It counts only once. */
  redeem(phone: string, code: string): boolean {
    const sent = this.open.get(phone);
    if (!sent || sent.expiresAt <= this.backend.now() || sent.triesLeft <= 0) return false;
    sent.triesLeft--;
    if (sent.code !== code) return false;
    this.open.delete(phone);
    return true;
  }
}
