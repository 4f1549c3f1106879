import type { Model } from '@marwinto/object-store';
import type { ProjectionInvalidation } from './projection-protocol/index.ts';

/** Collects what one write stores. */
export class DbTransaction {
  private readonly prepared = new Set<Model>();
  private readonly invalidations: ProjectionInvalidation[] = [];
  private checked = 0;
  private isCommitted = false;

  /** Each once, in the order in which they were added. */
  get ops(): readonly Model[] {
    return [...this.prepared];
  }

  /** Those that nobody has checked yet. */
  get uncheckedOps(): readonly Model[] {
    return this.ops.slice(this.checked);
  }

  /** Beyond those that follow from the rows. */
  get projectionInvalidations(): readonly ProjectionInvalidation[] {
    return this.invalidations;
  }

  /** Takes models with a prepared change, one by one or in lists. Nothing in their place is fine. */
  add(...items: readonly (Model | null | undefined | readonly (Model | null | undefined)[])[]): void {
    this.assertOpen();
    for (const model of items.flat()) {
      if (!model) continue;
      this.prepared.add(model);
      // A new row may have been prepared before its write had its turn: from now on they share their fate.
      if (model.preparedState) model.collection.database.uncommitted.add(model);
    }
  }

  /** What has been added so far is fit to be stored, and stays as it is. */
  markChecked(): void {
    for (const { raw } of this.prepared) Object.freeze(raw);
    this.checked = this.prepared.size;
  }

  invalidateProjection(...invalidations: readonly ProjectionInvalidation[]): void {
    this.assertOpen();
    this.invalidations.push(...invalidations);
  }

  /** Whoever still holds the transaction can't slip a row into a later write. */
  markCommitted(): void {
    this.isCommitted = true;
  }

  private assertOpen(): void {
    if (this.isCommitted) throw new Error('DbTransaction already committed');
  }
}
