import type { Model } from './model.ts';

const GROUP_SIZE = 16;
const FIRST_SWEEP = 1000;

/**
 * Finds the model of a row as long as somebody holds it.
 *
 * A weak reference takes longer to make than a model, so models share them in groups. A group goes when nobody holds any
 * of its models.
 */
export class HeldModels<M extends Model> {
  private readonly groups = new Map<string, WeakRef<M[]>>();
  private newest: M[] = [];
  private newestReference = new WeakRef(this.newest);
  private sweepAt = FIRST_SWEEP;

  /** The number of models that are held or have not been swept yet. */
  get size(): number {
    return this.groups.size;
  }

  get(id: string): M | undefined {
    // The last one, because a row may have come in the place of another with its id.
    return this.groups
      .get(id)
      ?.deref()
      ?.findLast((model) => model.id === id);
  }

  add(model: M): void {
    if (this.newest.length === GROUP_SIZE) {
      this.newest = [];
      this.newestReference = new WeakRef(this.newest);
    }
    this.newest.push(model);
    model.heldWith = this.newest;
    this.groups.set(model.id, this.newestReference);
    if (this.groups.size >= this.sweepAt) this.sweepLater();
  }

  /**
   * Drops the entries of models that are gone, at a cost in proportion to the models added since. None goes before the
   * event loop's turn in which it was last reached has ended, so the sweep waits for that.
   */
  private sweepLater(): void {
    this.sweepAt = Number.POSITIVE_INFINITY;
    setImmediate(() => {
      for (const [id, group] of this.groups) if (!group.deref()) this.groups.delete(id);
      this.sweepAt = Math.max(FIRST_SWEEP, this.groups.size * 2);
    }).unref();
  }
}
