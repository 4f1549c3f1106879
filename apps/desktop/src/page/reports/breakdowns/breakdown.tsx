import { Button, formatDesktopFriendlyError } from '../../controls/index.ts';
import { Desk, Store, useStore } from '../../state/index.ts';

/** The details behind a sum. They are read when the user opens them, and dropped when they are closed. */
export class Breakdown<Answer extends object> {
  readonly desk: Desk;
  readonly store = new Store<{ readonly answer: Answer | undefined }>({ answer: undefined });
  protected readonly failure: string;
  private readonly read: (shown?: Answer) => Promise<Answer>;

  /** When `read` reads the details again, it gets those that are shown. */
  constructor(failure: string, read: (shown?: Answer) => Promise<Answer>) {
    this.failure = failure;
    this.desk = new Desk(failure);
    this.read = read;
  }

  toggle(): void {
    if (this.store.get().answer) this.store.set({ answer: undefined });
    else void this.desk.run(this.failure, async () => this.store.set({ answer: await this.read() }));
  }

  /** Reads the details again, unless they were closed or replaced meanwhile. */
  async refresh(): Promise<void> {
    const { answer: shown } = this.store.get();
    if (!shown) return;
    try {
      const answer = await this.read(shown);
      if (this.store.get().answer === shown) this.store.set({ answer });
    } catch (cause) {
      this.desk.setError(formatDesktopFriendlyError(cause, this.failure));
    }
  }
}

export interface BreakdownToggleProps {
  readonly label: string;
  readonly breakdown: Pick<Breakdown<object>, 'desk' | 'store' | 'toggle'>;
}

export function BreakdownToggle({ label, breakdown }: BreakdownToggleProps) {
  const { isBusy } = useStore(breakdown.desk.store);
  const { answer } = useStore(breakdown.store);
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-expanded={answer !== undefined}
      disabled={isBusy}
      onClick={() => breakdown.toggle()}
    >
      {label}
    </Button>
  );
}
