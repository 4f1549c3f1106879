/** The position at which a list continues after this page. */
export interface ListPage {
  readonly hasMore: boolean;
  readonly nextOffset: number;
}

/** One page of a list. */
export interface DocumentListPage<Item> extends ListPage {
  readonly items: readonly Item[];
}

/** Days are "YYYY-MM-DD" in local time and included. */
export interface DayRange {
  readonly startDay?: string;
  readonly endDay?: string;
}

export interface ListOptions extends DayRange {
  readonly exactBillNo?: string;
  readonly offset?: number;
  /** 1 to 200. */
  readonly limit?: number;
  readonly hideVoided?: boolean;
}
