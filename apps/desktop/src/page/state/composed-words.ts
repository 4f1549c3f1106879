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
 * Where it gets only a part of a word, it makes another one of that: then the letters are kept, by which a search finds, too.
 * That is so if the page leads the keys on in the middle of a word or draws its field anew, and if the first letter was
 * typed on a button, where no input method is at work.
 */
export class ComposedWords {
  private word: Word | undefined;
  /** What was typed for it. */
  private letters = '';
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
    listen('focusout', (event: Event) => this.word && this.end(event));
    // A click waits for what was typed before, and so for no end of a word that it leaves.
    listen('pointerdown', (event: Event) => {
      if (this.word) this.end(event);
      this.isRest = false;
    });
    listen('selectionchange', (event: Event) => this.word?.isGone && this.end(event));
  }

  get isOpen(): boolean {
    return this.word !== undefined;
  }

  /** Whether what is typed now may belong to a word that has begun. */
  get goesOn(): boolean {
    return this.isOpen || this.isRest;
  }

  private press(event: KeyboardEvent): void {
    const { isTrusted, isComposing, key, code, timeStamp } = event;
    if (!isTrusted) return;
    // The page has taken the word away, or no field was there for it.
    if (!isComposing && (this.word || this.letters)) this.end(event);
    const { last } = this;
    this.last = event;
    if (!isComposing) {
      const isSoon = last !== undefined && timeStamp - last.timeStamp < UNSEEN_MS;
      this.isRest = isSoon && key === 'Process' && (this.isRest || isWritten(last));
    }
    const isKept = this.isOpen || (!isComposing && this.keys.isHeld(event));
    if (!isKept || key !== 'Process') return;
    this.letters = code === 'Backspace' ? this.letters.slice(0, -1) : this.letters + letterOf(event);
  }

  private follow(event: CompositionEvent | InputEvent): void {
    const { type, data } = event;
    if (!(event instanceof CompositionEvent || event.isComposing)) {
      if (type === 'beforeinput' && data) this.hearText(data, event);
      return;
    }
    if (type === 'compositionstart') {
      if (this.keys.isHeld(event)) this.word ??= new Word();
      else this.letters = '';
    }
    if (!this.word) return;
    event.stopImmediatePropagation();
    this.word.follow(data ?? '');
    clearTimeout(this.ending);
    this.ending = setTimeout(() => this.end(event), LONGEST_MS);
    if (type === 'compositionend')
      this.end(event, this.word.isWhole(this.letters, letterOf(this.last) !== ''));
  }

  private hearText(text: string, event: InputEvent): void {
    // A key that has written by itself.
    if (text.length === 1 && SPELT.test(text)) this.letters = '';
    // The input method hears late that its field was left, and writes the word into the next one.
    else if (this.isRest) {
      event.preventDefault();
      event.stopImmediatePropagation();
      this.isRest = false;
    }
  }

  private end(event: Event, isWhole = false): void {
    const { word, letters } = this;
    this.word = undefined;
    clearTimeout(this.ending);
    word?.takeBack();
    const text = this.isRest || (letters && !isWhole) ? letters : word?.text;
    // It is as old as its last key, however late a slow computer gets to it.
    if (text) this.keys.take(text, this.last ?? event);
    this.letters = '';
    this.isRest = !isWhole && letters !== '' && letterOf(this.last) !== '';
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

/** A word in the field that had the keys when it began. */
class Word {
  text = '';
  /** The letters that the input method has shown last. */
  private spelling = '';
  private readonly field = findTextField();
  private readonly value = this.field?.value ?? '';
  private readonly start = this.field?.selectionStart ?? 0;
  private readonly end = this.field?.selectionEnd ?? 0;
  private written = this.value;

  follow(text: string): void {
    this.text = text;
    if (text && SPELT.test(text)) this.spelling = text.replace(/[ ']/g, '');
    this.written = this.field?.value ?? '';
  }

  /** The page has written something else in its place, which ends it without a sign. */
  get isGone(): boolean {
    return this.field !== undefined && this.field.value !== this.written;
  }

  /**
   * Whether it is made of all its letters. An input method that has begun again has shown fewer; double pinyin shows more.
   * Behind a letter the browser ends it because the field is left, or the input method because the next word begins.
   */
  isWhole(letters: string, isBehindLetter: boolean): boolean {
    if (isBehindLetter) return !SPELT.test(this.text);
    return !this.text || !this.spelling || this.spelling.length >= letters.length;
  }

  takeBack(): void {
    const { field, value } = this;
    if (field && !this.isGone) field.value = value;
    if (field?.value === value) field.setSelectionRange(this.start, this.end);
  }
}

function findTextField(): HTMLInputElement | HTMLTextAreaElement | undefined {
  const field = document.activeElement;
  return field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field : undefined;
}
