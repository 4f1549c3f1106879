/** A form whose content outlives the program. */
export interface KeptForm<Draft> {
  /** Null while nothing in it is worth keeping. */
  readonly draft: Draft | null;
  /** Hears of every change until the returned function is called. */
  subscribe(listener: () => void): () => void;
}

/** Keystrokes that follow each other faster are written down together. */
const PAUSE_MS = 150;
/** Drafts of another number are dropped: raise it when what a form holds gets another shape. */
const FORMAT = 1;

/** Writes down what a form holds while it is typed. */
export class DraftKeeper<Draft extends object> {
  private readonly form: KeptForm<Draft>;
  private readonly write: (text: string) => Promise<void>;
  private written: string | undefined;
  private writing: Promise<void> = Promise.resolve();
  private writtenAt = -PAUSE_MS;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(form: KeptForm<Draft>, write: (text: string) => Promise<void>) {
    this.form = form;
    this.write = write;
  }

  /** Keeps the form until the returned function is called. */
  readonly start = (): (() => void) => {
    const unsubscribe = this.form.subscribe(() => {
      // What was submitted must not come back.
      if (!this.form.draft) void this.flush();
      else this.timer ??= setTimeout(() => void this.flush(), this.pause);
    });
    return () => {
      unsubscribe();
      void this.flush();
    };
  };

  /** The first change after a while is written down at once. */
  private get pause(): number {
    return Math.max(0, this.writtenAt + PAUSE_MS - performance.now());
  }

  /** Ends when the form is written down as it is now. */
  readonly flush = (): Promise<void> => {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { draft } = this.form;
    const text = draft ? JSON.stringify({ format: FORMAT, draft }) : '';
    if (text !== this.written) {
      this.written = text;
      this.writtenAt = performance.now();
      this.writing = this.write(text).catch(() => {
        // A full disk keeps nobody from selling. The next change tries again.
        this.written = undefined;
      });
    }
    return this.writing;
  };
}

/** What the text of a kept form says, if this program has written it. */
export function readDraft<Draft extends object>(text: string): Draft | null {
  try {
    const { format, draft } = JSON.parse(text) as { readonly format: unknown; readonly draft: Draft };
    return format === FORMAT ? draft : null;
  } catch {
    return null;
  }
}
