/** A form's content. Its lines are replaced and never changed in place, so an unchanged line is the same object. */
export interface KeptDraft {
  readonly lines: readonly object[];
}

/** A form whose content is stored, so that it outlives the program. */
export interface KeptForm<Draft extends KeptDraft> {
  /** Null while the form holds nothing worth keeping. */
  readonly draft: Draft | null;
  /** Calls the listener after every change, until the returned function is called. */
  subscribe(listener: () => void): () => void;
}

/** A form that can go on with its stored draft after a restart. */
export interface ResumableForm<Draft extends KeptDraft> extends KeptForm<Draft> {
  /** Resolves once the draft is on the disk, so that a bill that is booked then can be found after a crash. */
  writeDown: () => Promise<void>;
  resume(draft: Draft): void;
}

/** The text that was stored for a form, and the function that stores more. */
export interface KeptText {
  readonly text: string;
  readonly write: WriteDraft;
}

/** Replaces the stored text, or appends to it when `isContinued`. An empty text removes it. */
export type WriteDraft = (text: string, isContinued: boolean) => Promise<void>;

/** One line of the stored text. A form line that the entry before has too is stored as its place there. */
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

/** Changes within this pause are stored together. */
const PAUSE_MS = 150;
/** After this many entries the whole draft is written anew, so that the file doesn't grow for ever. */
const LAST_ENTRY = 500;
/** Drafts of another format are dropped. Raise the number whenever the content of a form gets another shape. */
const FORMAT = 1;

/** Stores a form's content while it is typed. A keystroke costs the same on a bill of one line and of two hundred. */
export class DraftKeeper<Draft extends KeptDraft> {
  private readonly form: KeptForm<Draft>;
  private readonly write: WriteDraft;
  /** The draft as it was stored last: null when there is none, undefined while that isn't known. */
  private written: WrittenDraft | null | undefined;
  private writing: Promise<void> = Promise.resolve();
  private writtenAt = -PAUSE_MS;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(form: KeptForm<Draft>, write: WriteDraft) {
    this.form = form;
    this.write = write;
  }

  /** Stores the form's changes until the returned function is called. */
  readonly start = (): (() => void) => {
    const unsubscribe = this.form.subscribe(() => {
      // An emptied form is stored at once, so that a bill that was submitted never comes back.
      if (!this.form.draft) void this.flush();
      else this.timer ??= setTimeout(() => void this.flush(), this.pause);
    });
    return () => {
      unsubscribe();
      void this.flush();
    };
  };

  /** Resolves once the form is stored as it is now. */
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

  /** The first change after a while is stored at once. */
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
      // After a failure, such as a full disk, selling goes on. The next change stores everything anew.
      this.written = undefined;
    });
  }
}

function isSame(before: readonly object[], now: readonly object[]): boolean {
  return (
    before === now || (before.length === now.length && before.every((line, place) => line === now[place]))
  );
}

/** The last content of the form that was stored whole and by this version of the program. */
export function readDraft<Draft extends KeptDraft>(text: string): Draft | null {
  let draft: Draft | null = null;
  for (const [place, written] of text.split('\n').entries()) {
    const { format, entry, lines, ...others } = parseEntry(written) ?? {};
    // An entry is missing before this one, or this one was cut off.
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
