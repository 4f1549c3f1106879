import type { TimelineDocumentRow, TimelinePage } from '@marwinto/shared/bridge';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { account } from '../account.ts';
import { formatDesktopFriendlyError } from '../controls/index.ts';
import { Store } from '../state/index.ts';

export interface DocumentCriteria {
  readonly category: DocumentCenterType | 'all';
  readonly keyword: string;
  /** Day keys; an empty text leaves that end open. */
  readonly startDay: string;
  readonly endDay: string;
  readonly hideVoided: boolean;
}

export interface DocumentListState {
  /** What the fields say; it holds for the rows once they are read. */
  readonly criteria: DocumentCriteria;
  readonly rows: readonly TimelineDocumentRow[];
  /** The heading of each day. */
  readonly dayLabels: Readonly<Record<string, string>>;
  readonly hasMore: boolean;
  /** Counts the selections read: another one is shown from its top. */
  readonly selection: number;
  readonly selected: TimelineDocumentRow | undefined;
  readonly isBusy: boolean;
  readonly error: string;
}

const TYPING_PAUSE_MS = 150;
/** The most that one answer holds. */
const LARGEST_PAGE = 200;

/** All documents that the user may see, the newest first. */
export class DocumentList {
  readonly store: Store<DocumentListState>;
  private applied: DocumentCriteria;
  private nextOffset = 0;
  private generation = 0;
  private typing: ReturnType<typeof setTimeout> | undefined;

  constructor(category: DocumentCriteria['category'] = 'all') {
    this.applied = { category, keyword: '', startDay: '', endDay: '', hideVoided: false };
    this.store = new Store<DocumentListState>({
      criteria: this.applied,
      rows: [],
      dayLabels: {},
      hasMore: false,
      selection: 0,
      selected: undefined,
      isBusy: false,
      error: '',
    });
  }

  /** Narrows the list at once. */
  narrow(change: Partial<DocumentCriteria>): void {
    this.store.set({ criteria: { ...this.store.get().criteria, ...change } });
    void this.apply();
  }

  /** Searches once the typing pauses. */
  type(keyword: string): void {
    this.store.set({ criteria: { ...this.store.get().criteria, keyword } });
    clearTimeout(this.typing);
    this.typing = setTimeout(() => void this.apply(), TYPING_PAUSE_MS);
  }

  /** Reads what the fields ask for. */
  async apply(): Promise<void> {
    clearTimeout(this.typing);
    const { criteria } = this.store.get();
    if (problemOf(criteria)) return;
    this.applied = criteria;
    const generation = ++this.generation;
    await this.load(generation, async () => {
      const page = await this.read(0);
      return () => this.show(page, { selection: generation });
    });
  }

  /** Enter in the search: a number that finds one document alone opens it. */
  async find(): Promise<void> {
    await this.apply();
    const { rows, hasMore, isBusy, error } = this.store.get();
    const [only] = rows;
    const isAnswered = !isBusy && !error;
    if (only && isAnswered && rows.length === 1 && !hasMore) this.select(only);
  }

  /** Reads as many rows again as there are: who has scrolled far down stays there. */
  async reload(): Promise<void> {
    const count = this.store.get().rows.length;
    await this.load(++this.generation, async () => {
      let page = await this.read(0, count);
      while (page.hasMore && documentsOf(page).length < count) {
        const next = await this.read(page.nextOffset, count - documentsOf(page).length);
        page = { ...next, rows: [...page.rows, ...next.rows] };
      }
      return () => this.show(page);
    });
  }

  async loadMore(): Promise<void> {
    const { isBusy, hasMore, rows } = this.store.get();
    if (isBusy || !hasMore) return;
    await this.load(this.generation, async () => {
      const page = await this.read(this.nextOffset);
      return () => this.show(page, {}, rows);
    });
  }

  /** The last row of the list brings the next ones, so that the keys lead on. */
  select(row: TimelineDocumentRow): void {
    this.store.set({ selected: row });
    if (row === this.store.get().rows.at(-1)) void this.loadMore();
  }

  /** Nothing that is under way changes the list any more. */
  close(): void {
    clearTimeout(this.typing);
    this.generation += 1;
  }

  private async load(generation: number, work: () => Promise<() => void>): Promise<void> {
    const isCurrent = () => generation === this.generation;
    this.store.set({ isBusy: true, error: '' });
    try {
      const show = await work();
      if (isCurrent()) show();
    } catch (cause) {
      if (isCurrent()) {
        this.store.set({ error: formatDesktopFriendlyError(cause, '单据加载失败，请重试') });
      }
    } finally {
      if (isCurrent()) this.store.set({ isBusy: false });
    }
  }

  private read(offset: number, count = 0): Promise<TimelinePage> {
    const { category, keyword, startDay, endDay, hideVoided } = this.applied;
    return account.listDocumentTimeline({
      ...(category !== 'all' && { documentType: category }),
      keyword: keyword.trim(),
      ...(startDay && { startDay }),
      ...(endDay && { endDay }),
      hideVoided,
      offset,
      ...(count > 0 && { limit: Math.min(count, LARGEST_PAGE) }),
    });
  }

  private show(
    page: TimelinePage,
    change: Partial<DocumentListState> = {},
    before: readonly TimelineDocumentRow[] = [],
  ): void {
    // Documents written meanwhile have moved others onto the next page.
    const known = new Set(before.map(({ id }) => id));
    const added = documentsOf(page).filter(({ id }) => !known.has(id));
    const { selected, dayLabels } = this.store.get();
    const labels = page.rows.flatMap((row) => (row.kind === 'date' ? [[row.dayKey, row.label]] : []));
    this.nextOffset = page.nextOffset;
    this.store.set({
      ...change,
      rows: [...before, ...added],
      dayLabels: { ...dayLabels, ...Object.fromEntries(labels) },
      hasMore: page.hasMore,
      selected: selected && (added.find((row) => isSameDocument(row, selected)) ?? selected),
    });
  }
}

/** What keeps the fields from being followed. */
export function problemOf({ startDay, endDay }: DocumentCriteria): string {
  return startDay && endDay && startDay > endDay ? '开始日期不能晚于结束日期' : '';
}

export function isSameDocument(
  one: TimelineDocumentRow | undefined,
  other: TimelineDocumentRow | undefined,
): boolean {
  return one?.documentType === other?.documentType && one?.billNo === other?.billNo;
}

function documentsOf({ rows }: TimelinePage): readonly TimelineDocumentRow[] {
  return rows.filter((row) => row.kind === 'document');
}
