import { Storage } from '@marwinto/object-store';

/** The storage of a program that can be killed between any two writes. */
export class MortalStorage extends Storage {
  /** The number of writes before the program is killed. */
  writesLeft = Number.POSITIVE_INFINITY;
  isDead = false;
  private depth = 0;

  override run(...statement: Parameters<Storage['run']>): number {
    return this.write(() => super.run(...statement));
  }

  override transaction<Result>(work: () => Result): Result {
    return this.write(() => super.transaction(work));
  }

  override bulkStep<Result>(work: () => Result): Result {
    return this.write(() => super.bulkStep(work));
  }

  /** Ends the program: what has been written stays, and nothing else reaches the file. */
  die(): void {
    this.isDead = true;
    this.close();
  }

  private write<Result>(work: () => Result): Result {
    if (this.depth === 0 && this.writesLeft-- <= 0 && !this.isDead) this.die();
    if (this.isDead) throw new Error('The program was killed');
    this.depth++;
    try {
      return work();
    } finally {
      this.depth--;
    }
  }
}
