const HEXADECIMAL = Uint8Array.from('0123456789abcdef', (digit) => digit.charCodeAt(0));
const UUID_PATTERN = Buffer.from('xxxxxxxx-xxxx-4xxx-8xxx-xxxxxxxxxxxx');
const UUID_DIGITS = [...UUID_PATTERN.entries()].filter(([, sign]) => sign === 120).map(([place]) => place);
const DIGITS_PER_DRAW = 8;

/** Answers the same draws for the same seed, on any machine: it computes with whole numbers of 32 bits alone. */
export class Random {
  private a = 0;
  private b = 0;
  private c: number;
  private counter = 1;
  private readonly uuid = Buffer.from(UUID_PATTERN);

  constructor(seed: number) {
    this.c = seed | 0;
    for (let draw = 0; draw < 12; draw++) this.bits();
  }

  /** From 0 up to, but never, 1. */
  fraction(): number {
    return (this.bits() >>> 0) / 2 ** 32;
  }

  /** A whole number; both ends occur. */
  between(lowest: number, highest: number): number {
    return lowest + Math.floor(this.fraction() * (highest - lowest + 1));
  }

  chance(probability: number): boolean {
    return this.fraction() < probability;
  }

  pick<Item>(items: readonly Item[]): Item {
    return this.itemAt(items, this.fraction());
  }

  /** Prefers the first items. */
  pickEarly<Item>(items: readonly Item[]): Item {
    return this.itemAt(items, this.fraction() * this.fraction());
  }

  /** Prefers the last items. */
  pickLate<Item>(items: readonly Item[]): Item {
    return this.itemAt(items, 1 - this.fraction() * this.fraction());
  }

  /** Up to `count` different items. */
  sample<Item>(items: readonly Item[], count: number): Item[] {
    const rest = [...items];
    return Array.from(
      { length: Math.min(count, rest.length) },
      () => rest.splice(this.between(0, rest.length - 1), 1)[0] as Item,
    );
  }

  /** A version 4 UUID. */
  id(): string {
    let bits = 0;
    for (let index = 0; index < UUID_DIGITS.length; index++) {
      if (index % DIGITS_PER_DRAW === 0) bits = this.bits();
      this.uuid[UUID_DIGITS[index] as number] = HEXADECIMAL[bits & 15] as number;
      bits >>>= 4;
    }
    return this.uuid.toString('latin1');
  }

  private itemAt<Item>(items: readonly Item[], share: number): Item {
    const item = items[Math.min(items.length - 1, Math.floor(share * items.length))];
    if (item === undefined) throw new Error('There is nothing to pick from');
    return item;
  }

  /** The generator "small fast counter". */
  private bits(): number {
    const drawn = (this.a + this.b + this.counter++) | 0;
    this.a = this.b ^ (this.b >>> 9);
    this.b = (this.c + (this.c << 3)) | 0;
    this.c = ((this.c << 21) | (this.c >>> 11)) + drawn;
    return drawn;
  }
}
