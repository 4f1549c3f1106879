import type { Model } from '@marwinto/object-store';
import type { ProjectionInvalidation } from './projection-protocol/index.ts';

/** Collects the rows that one write stores. */
export class DbTransaction {
  private readonly prepared = new Set<Model>();
  private readonly invalidations: ProjectionInvalidation[] = [];
  private checked = 0;
  private isCommitted = false;

  /** The prepared models, each once, in the order in which they were added. */
  get ops(): readonly Model[] {
    return [...this.prepared];
  }

  /** The models that haven't been checked yet. */
  get uncheckedOps(): readonly Model[] {
    return this.ops.slice(this.checked);
  }

  /** The invalidations that don't follow from the rows themselves. */
  get projectionInvalidations(): readonly ProjectionInvalidation[] {
    return this.invalidations;
  }

  /** Takes models with a prepared change, one by one or in lists, and skips null and undefined. */
  add(...items: readonly (Model | null | undefined | readonly (Model | null | undefined)[])[]): void {
    this.assertOpen();
    for (const model of items.flat()) {
      if (!model) continue;
      this.prepared.add(model);
      // A new row may have been prepared before its write had its turn. From now on it is a part of the write.
      if (model.preparedState) model.collection.database.uncommitted.add(model);
    }
  }

  /** Freezes the rows that have been added so far, because they are checked and must be stored as they are. */
  markChecked(): void {
    for (const { raw } of this.prepared) Object.freeze(raw);
    this.checked = this.prepared.size;
  }

  invalidateProjection(...invalidations: readonly ProjectionInvalidation[]): void {
    this.assertOpen();
    this.invalidations.push(...invalidations);
  }

  /** Closes the transaction, so that no row is added to it after its write. */
  markCommitted(): void {
    this.isCommitted = true;
  }

  private assertOpen(): void {
    if (this.isCommitted) throw new Error('DbTransaction already committed');
  }
}
