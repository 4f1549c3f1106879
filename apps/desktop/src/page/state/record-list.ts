import { type Page, PagedList } from './paged-list.ts';

/**
 * Recorded bills that are searched. The chosen one is in hand: what is collected, paid, returned or voided is his whose
 * bill it is, so nothing stays in hand that isn't looked for any more.
 */
export class RecordList<
  Item extends { readonly billNo: string },
  Query extends { readonly keyword: string },
  Found extends Page<Item> = Page<Item>,
> extends PagedList<Item, Query, Found> {
  get hasInHand(): boolean {
    return this.store.get().chosen !== undefined;
  }

  /** Whoever types is done with the last bill from the first letter on, long before the answer. */
  override type(change: Partial<Query>): void {
    this.choose(undefined);
    super.type(change);
  }

  override narrow(change: Partial<Query>): void {
    this.setQuery(change);
    void this.applyFor();
  }

  /** Takes in hand the bill of the number that is searched for, whichever others mention it, or the only one found. */
  async find(): Promise<void> {
    if (!(await this.applyFor())) return;
    const { items, hasMore, query } = this.store.get();
    const keyword = query.keyword.trim().toLowerCase();
    const only = keyword && items.length === 1 && !hasMore ? items[0] : undefined;
    const found = items.find(({ billNo }) => billNo.toLowerCase() === keyword) ?? only;
    if (found) this.choose(found);
  }

  /** The same for a text that is scanned. */
  async search(text: string): Promise<void> {
    this.type({ keyword: text } as Partial<Query>);
    await this.find();
  }

  private async applyFor(): Promise<boolean> {
    const isAnswered = await this.apply();
    const { items, chosen } = this.store.get();
    if (isAnswered && chosen && !items.includes(chosen)) this.choose(undefined);
    return isAnswered;
  }
}
