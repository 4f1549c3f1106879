import { hasChineseCharacter, matchesTextContains } from '@marwinto/shared/text';
import { type Page, PagedList } from './paged-list.ts';

/** Holds the chosen item of an archive, with what is typed for it. */
export interface Hand {
  /** Waits until what is being saved is saved. */
  settle(): Promise<void>;
  /** Lets go of the chosen item. Answers false if something of it isn't saved. */
  letGo(): boolean;
  /** Reads the chosen item anew. */
  follow(): Promise<void>;
}

/**
 * Whether a name that was found is the one that was typed. Chinese characters also find names that only sound like them,
 * letters and figures none but those that are meant.
 */
export function isNameTyped(name: string, searched: string): boolean {
  return !hasChineseCharacter(searched) || matchesTextContains(name, searched);
}

/**
 * What a shop looks after, such as its customers, and the one in hand. Whoever searches for something else is done with that
 * one from the first letter on, long before the answer. It comes back when the search is emptied or corrected.
 */
export class ArchiveList<Item, Query extends object, Found extends Page<Item> = Page<Item>> extends PagedList<
  Item,
  Query,
  Found
> {
  hand: Hand | undefined;
  private aside: Item | undefined;
  /** The search that has listed the item in hand or put aside. */
  private foundBy = this.options.query;

  override choose(item: Item | undefined): void {
    const before = this.chosenKey;
    super.choose(item);
    this.aside = undefined;
    if (before !== this.chosenKey) this.foundBy = this.store.get().query;
  }

  override type(change: Partial<Query>): void {
    super.type(change);
    void this.followSearch();
  }

  override narrow(change: Partial<Query>): void {
    this.setQuery(change);
    void this.followAnswer();
  }

  /** What is still listed stays in hand. */
  private async followAnswer(): Promise<void> {
    if (!(await this.apply())) return;
    const { items, chosen, query } = this.store.get();
    if (chosen && items.includes(chosen)) this.foundBy = query;
    else await this.followSearch();
  }

  /** Called for each search, and once something is saved that had to be kept. */
  async followSearch(): Promise<void> {
    const { aside, hand } = this;
    if (aside && !this.isLookingElsewhere) {
      this.choose(aside);
      // The list holds it as it is now, unless it stands further down.
      await hand?.follow().catch(() => undefined);
      return;
    }
    await hand?.settle();
    const { chosen } = this.store.get();
    if (!chosen || !this.isLookingElsewhere || !hand?.letGo()) return;
    this.store.set({ chosen: undefined });
    this.aside = chosen;
  }

  private get isLookingElsewhere(): boolean {
    const { query } = this.store.get();
    const untouched = this.options.query;
    const fields = Object.keys(query) as (keyof Query)[];
    return fields.some((field) => query[field] !== untouched[field] && query[field] !== this.foundBy[field]);
  }
}
