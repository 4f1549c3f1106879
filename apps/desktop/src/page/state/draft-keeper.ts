/** What a form holds. Its lines never change, they are replaced. */
export interface KeptDraft {
  readonly lines: readonly object[];
}

/** A form whose content outlives the program. */
export interface KeptForm<Draft extends KeptDraft> {
  /** Null while nothing in it is worth keeping. */
  readonly draft: Draft | null;
  /** Hears of every change until the returned function is called. */
  subscribe(listener: () => void): () => void;
}

/** A form that goes on where the program was ended over it. */
export interface ResumableForm<Draft extends KeptDraft> extends KeptForm<Draft> {
  /** Ends when the draft is where a crash leaves it: nothing is booked that the cashier couldn't find again. */
  writeDown: () => Promise<void>;
  resume(draft: Draft): void;
}

/** What was written down of a form, and where the rest goes. */
export interface KeptText {
  readonly text: string;
  readonly write: WriteDraft;
}

/** Puts a text in the place of all that is written, or behind it. An empty one removes everything. */
export type WriteDraft = (text: string, isContinued: boolean) => Promise<void>;

/** What is written at a time: of the lines that the entry before has too only their place in it. */
interface Entry extends Readonly<Record<string, unknown>> {
  readonly format: number;
  readonly entry: number;
  readonly lines: readonly (object | number)[];
}

interface WrittenDraft {
  readonly entry: number;
  readonly lines: readonly object[];
  readonly rest: string;
}

/** Keystrokes that follow each other faster are written down together. */
const PAUSE_MS = 150;
/** Then everything is written anew, so that the file doesn't grow for ever. */
const LAST_ENTRY = 500;
/** Drafts of another number are dropped: raise it when what a form holds gets another shape. */
const FORMAT = 1;

/** Writes down what a form holds while it is typed. A keystroke costs the same on a bill of one line and of two hundred. */
export class DraftKeeper<Draft extends KeptDraft> {
  private readonly form: KeptForm<Draft>;
  private readonly write: WriteDraft;
  /** Null when nothing is there, undefined while nobody knows. */
  private written: WrittenDraft | null | undefined;
  private writing: Promise<void> = Promise.resolve();
  private writtenAt = -PAUSE_MS;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(form: KeptForm<Draft>, write: WriteDraft) {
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

  /** Ends when the form is written down as it is now. */
  readonly flush = (): Promise<void> => {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { draft } = this.form;
    if (draft) this.writeChanges(draft);
    else if (this.written !== null) {
      this.written = null;
      this.send('', false);
    }
    return this.writing;
  };

  /** The first change after a while is written down at once. */
  private get pause(): number {
    return Math.max(0, this.writtenAt + PAUSE_MS - performance.now());
  }

  private writeChanges({ lines, ...others }: Draft): void {
    const { written } = this;
    const rest = JSON.stringify(others);
    if (written?.rest === rest && isSame(written.lines, lines)) return;
    const before = written && written.entry < LAST_ENTRY ? written : undefined;
    const places = new Map(before?.lines.map((line, place) => [line, place]));
    const entry = before ? before.entry + 1 : 0;
    this.written = { entry, lines, rest };
    const changes: Entry = {
      ...others,
      format: FORMAT,
      entry,
      lines: lines.map((line) => places.get(line) ?? line),
    };
    this.send(`${JSON.stringify(changes)}\n`, entry > 0);
  }

  private send(text: string, isContinued: boolean): void {
    this.writtenAt = performance.now();
    this.writing = this.write(text, isContinued).catch(() => {
      // A full disk keeps nobody from selling. The next change writes everything anew.
      this.written = undefined;
    });
  }
}

function isSame(before: readonly object[], now: readonly object[]): boolean {
  return (
    before === now || (before.length === now.length && before.every((line, place) => line === now[place]))
  );
}

/** What the form held last, as far as it was written down whole and by this version of the program. */
export function readDraft<Draft extends KeptDraft>(text: string): Draft | null {
  let draft: Draft | null = null;
  for (const [place, written] of text.split('\n').entries()) {
    const { format, entry, lines, ...others } = parseEntry(written) ?? {};
    // Something is missing before this entry, or it was cut off itself.
    if (format !== FORMAT || entry !== place || !lines) break;
    const before: readonly object[] = draft?.lines ?? [];
    const all = lines.map((line) => (typeof line === 'number' ? before[line] : line));
    draft = { ...others, lines: all } as unknown as Draft;
  }
  return draft;
}

function parseEntry(text: string): Partial<Entry> | null {
  try {
    return JSON.parse(text) as Partial<Entry> | null;
  } catch {
    return null;
  }
}
