import { UNSEEN_MS } from './dropped-keys.ts';

/** An input method may never tell of the end of a word. */
const LONGEST_MS = 10_000;
const COMPOSES = ['compositionstart', 'compositionupdate', 'compositionend', 'beforeinput', 'input'];
/** Letters, and what an input method puts between them. */
const SPELT = /^[ -~]*$/;

interface WaitingKeys {
  readonly isHeld: (event: Event) => boolean;
  readonly take: (text: string, event: Event) => void;
  /** Called once the field has back what it held. */
  readonly goOn: () => void;
}

/**
 * What an input method composes while keys wait. It can't be stopped, so it writes where it is, and that is taken out again.
 * Where it has got only a part of a word, it makes another one of that: then the letters are kept, by which a search finds,
 * too. That may be so if the page leads the keys on in the middle of a word or draws its field anew, and is so if the first
 * letter was typed on a button, where no input method is at work.
 */
export class ComposedWords {
  private word: Word | undefined;
  /** What was typed for it. */
  private letters = '';
  /** The letters that the input method has shown last, if it shows them at all. */
  private shown: string | undefined;
  /** The letters before have been written as such, and so are those that follow, up to the end of the word. */
  private isRest = false;
  private last: KeyboardEvent | undefined;
  private ending: ReturnType<typeof setTimeout> | undefined;
  private readonly keys: WaitingKeys;

  constructor(keys: WaitingKeys) {
    this.keys = keys;
    const listen = (type: string, act: (event: never) => void) =>
      globalThis.window?.addEventListener(type, act as (event: Event) => void, { capture: true });
    for (const type of COMPOSES) listen(type, (event: CompositionEvent | InputEvent) => this.follow(event));
    listen('keydown', (event: KeyboardEvent) => this.press(event));
    listen('focusout', (event: Event) => event.target === this.word?.field && this.leave(event));
    listen('selectionchange', (event: Event) => this.word?.isGone && this.leave(event));
    // A click waits for what was typed before, and so for no end of a word that it leaves.
    listen('pointerdown', (event: Event) => this.end(event));
  }

  /** Whether what is typed now may belong to a word that has begun. */
  get isOpen(): boolean {
    return this.word !== undefined || this.letters !== '';
  }

  private press(event: KeyboardEvent): void {
    const { isTrusted, isComposing, key, code, timeStamp } = event;
    if (!isTrusted) return;
    const { last } = this;
    const isHidden = key === 'Process';
    if (!isComposing) {
      const isSoon = last !== undefined && timeStamp - last.timeStamp < UNSEEN_MS;
      this.leave(event);
      if (!isHidden || !isSoon) this.end(event);
      if (!this.isOpen) this.isRest = isHidden && isSoon && isWritten(last);
    }
    this.last = event;
    const isKept = this.isOpen || (!isComposing && (this.isRest || this.keys.isHeld(event)));
    if (!isKept || !isHidden) return;
    this.letters = code === 'Backspace' ? this.letters.slice(0, -1) : this.letters + letterOf(event);
    if (!this.word) this.endAfter(UNSEEN_MS, event);
  }

  private follow(event: CompositionEvent | InputEvent): void {
    const { type, data } = event;
    if (!(event instanceof CompositionEvent || event.isComposing)) {
      // The page has taken the word away, and the input method, which doesn't know, writes it all the same.
      if (type !== 'beforeinput' || !data || !this.letters) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      this.end(event, this.isWhole ? data : this.letters);
      return;
    }
    if (type === 'compositionstart') {
      if (this.keys.isHeld(event)) this.word ??= new Word();
      else this.letters = '';
    }
    if (!this.word) return;
    event.stopImmediatePropagation();
    const text = data ?? '';
    this.word.follow(text);
    if (SPELT.test(text)) this.shown = text.replace(/[ ']/g, '') || this.shown;
    this.endAfter(LONGEST_MS, event);
    if (type !== 'compositionend') return;
    // Behind a letter the browser ends it because the field is left, or the input method because the next word begins.
    if (letterOf(this.last) && SPELT.test(text)) this.leave(event);
    else this.end(event, !text || this.isWhole ? text : this.letters);
  }

  /** An input method that has begun again has shown fewer letters than were typed; double pinyin shows more. */
  private get isWhole(): boolean {
    const count = this.letters.length - letterOf(this.last).length;
    return !this.isRest && (this.shown === undefined || this.shown.length >= count);
  }

  /** Takes the word out of its field, though it isn't done: the input method may go on with it elsewhere. */
  private leave(event: Event): void {
    const { word } = this;
    if (!word) return;
    this.word = undefined;
    word.takeBack();
    this.letters ||= word.text;
    this.shown ??= '';
    this.endAfter(UNSEEN_MS, event);
  }

  private endAfter(ms: number, event: Event): void {
    clearTimeout(this.ending);
    this.ending = setTimeout(() => this.end(event), ms);
  }

  private end(event: Event, text = this.letters || this.word?.text): void {
    if (!this.isOpen) return;
    const { word } = this;
    this.word = undefined;
    this.letters = '';
    this.shown = undefined;
    this.isRest = false;
    clearTimeout(this.ending);
    word?.takeBack();
    // It is as old as its last key, however late a slow computer gets to it.
    if (text) this.keys.take(text, this.last ?? event);
    this.keys.goOn();
  }
}

/** Empty for all other keys. */
function letterOf(event: KeyboardEvent | undefined): string {
  return /^Key(.)$/.exec(event?.code ?? '')?.[1]?.toLowerCase() ?? '';
}

/** Whether the key has written a letter by itself. */
function isWritten({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return /^[a-z]$/.test(key) && !ctrlKey && !altKey && !metaKey;
}

/** A word in the field that had the caret when it began. */
class Word {
  readonly field = findTextField();
  text = '';
  private readonly value = this.field?.value ?? '';
  private readonly start = this.field?.selectionStart ?? 0;
  private readonly end = this.field?.selectionEnd ?? 0;
  private written = this.value;

  follow(text: string): void {
    this.text = text;
    this.written = this.field?.value ?? '';
  }

  /** The page has written something else in its place, which ends it without a sign. */
  get isGone(): boolean {
    return this.field !== undefined && this.field.value !== this.written;
  }

  takeBack(): void {
    const { field, value } = this;
    if (field && !this.isGone) field.value = value;
    if (field?.value === value) field.setSelectionRange(this.start, this.end);
  }
}

/** A field that has left the keys to a button has the caret still, and gets them back with the first letter. */
function findTextField(): HTMLInputElement | HTMLTextAreaElement | undefined {
  const { anchorNode, anchorOffset = 0 } = getSelection() ?? {};
  const field = anchorNode?.childNodes[anchorOffset];
  return field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field : undefined;
}
