import type { DayRange, PartnerRef } from '@marwinto/shared/bridge';
import { formatDate, shiftIsoDay } from '@marwinto/shared/calendar';
import { formatDesktopFriendlyError } from '../../controls/index.ts';
import { Store } from '../../state/index.ts';

/** Day keys; an empty text leaves that end open. */
export interface ReportDays {
  readonly startDay: string;
  readonly endDay: string;
}

export interface PartnerReportState<Filter, View> {
  /** The content of the fields. */
  readonly filter: Filter;
  /** The last answer. It may belong to another partner than the chosen one. */
  readonly view: View | undefined;
  /** True while another answer is awaited. */
  readonly isReading: boolean;
  readonly error: string;
}

/** The usual days of a report, the same as those of a link to a statement. */
function lastThirtyDays(): ReportDays {
  const today = formatDate(Date.now());
  return { startDay: shiftIsoDay(today, -29), endDay: today };
}

/** The given ends of the period, without the empty ones. */
export function givenDays({ startDay, endDay }: DayRange): DayRange {
  return { ...(startDay && { startDay }), ...(endDay && { endDay }) };
}

/** The view that an answer replaces, and whether the answer is still awaited. */
export interface Replaced<View> {
  readonly shown: View | undefined;
  readonly isWanted: () => boolean;
}

/** A report about one partner for some days. Only the answer to the last query counts. */
export class PartnerReport<Filter extends ReportDays, View extends PartnerRef> {
  readonly store: Store<PartnerReportState<Filter, View>>;
  private readonly ask: (partner: PartnerRef, filter: Filter, replaced: Replaced<View>) => Promise<View>;
  private readonly failure: string;
  private asked: { readonly partner: PartnerRef; readonly filter: Filter } | undefined;
  private generation = 0;
  /** Settles with the query that is under way. */
  private answered: Promise<unknown> = Promise.resolve();
  private usual = lastThirtyDays();

  constructor(
    others: Omit<Filter, keyof ReportDays>,
    failure: string,
    ask: PartnerReport<Filter, View>['ask'],
  ) {
    this.store = new Store<PartnerReportState<Filter, View>>({
      filter: { ...others, ...this.usual } as Filter,
      view: undefined,
      isReading: false,
      error: '',
    });
    this.failure = failure;
    this.ask = ask;
  }

  /** The last answer, if it belongs to this partner. */
  viewOf({ partnerType, partnerId }: PartnerRef): View | undefined {
    const { view } = this.store.get();
    return view?.partnerId === partnerId && view.partnerType === partnerType ? view : undefined;
  }

  change(filter: Partial<Filter>): void {
    this.store.set({ filter: { ...this.store.get().filter, ...filter } });
  }

  /** Reads the report of the fields. The answer to another query isn't shown for it. */
  async read(partner: PartnerRef): Promise<void> {
    this.followDay();
    this.asked = { partner, filter: this.store.get().filter };
    this.store.set({ isReading: true, error: '' });
    try {
      await this.load(undefined);
    } catch (cause) {
      this.store.set({ view: undefined, error: formatDesktopFriendlyError(cause, this.failure) });
    }
  }

  /** Reads the report again after news from elsewhere, unless it covers all years, which takes long. */
  async refresh(partner: PartnerRef): Promise<void> {
    const { asked } = this;
    const shown = this.viewOf(partner);
    if (!asked?.filter.startDay || !shown) return;
    if (this.followDay()) this.asked = { partner, filter: this.store.get().filter };
    await this.load(shown);
  }

  /** Adds to the shown report, unless another one has replaced it meanwhile. */
  async extend(read: (shown: View) => Promise<View>): Promise<void> {
    const { view: shown } = this.store.get();
    const view = shown && (await read(shown));
    if (view && shown === this.store.get().view) this.store.set({ view });
  }

  /** Moves the usual days on when the date has changed, unless the user has chosen others. */
  private followDay(): boolean {
    const { usual } = this;
    const { startDay, endDay } = this.store.get().filter;
    this.usual = lastThirtyDays();
    const isUsual = startDay === usual.startDay && endDay === usual.endDay;
    if (!isUsual || endDay === this.usual.endDay) return false;
    this.change(this.usual as Partial<Filter>);
    return true;
  }

  private async load(shown: View | undefined): Promise<void> {
    const { asked } = this;
    if (!asked) return;
    const generation = ++this.generation;
    const isLatest = (): boolean => generation === this.generation;
    try {
      // Queries go out one at a time, so that those for partners that were only passed in the list are skipped.
      await this.answered;
      if (!isLatest()) return;
      const answer = this.ask(asked.partner, asked.filter, { shown, isWanted: isLatest });
      this.answered = answer.catch(() => undefined);
      const view = await answer;
      if (isLatest()) this.store.set({ view });
    } catch (cause) {
      if (isLatest()) throw cause;
    } finally {
      if (isLatest()) this.store.set({ isReading: false });
    }
  }
}
