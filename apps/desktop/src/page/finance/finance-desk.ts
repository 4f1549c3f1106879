import type { CatalogView, FinanceReceipt } from '@marwinto/shared/bridge';
import type { CommandAttemptConflictInfo } from '@marwinto/shared/documents';
import { account } from '../account.ts';
import { formatDesktopFriendlyError, type Reporters } from '../controls/index.ts';
import { commandConflictOf, refreshRetailPendingOnError } from '../shell/banners/index.ts';
import { Store } from '../state/index.ts';
import { appendPage, type MoneyKind, pageOf, rowsOf } from './finance-lists.ts';
import { executeFinanceWriteAndRefresh } from './write-and-refresh.ts';

/** What the user can answer when a form was booked already with other content. */
export interface ConflictAnswers {
  readonly onReset: () => void;
  readonly onCreateNew: () => void;
}

export interface FinanceState {
  readonly isBusy: boolean;
  readonly error: string;
  readonly status: string;
  readonly refreshError: string;
  readonly conflict: (ConflictAnswers & { readonly info: CommandAttemptConflictInfo }) | undefined;
  readonly keyword: string;
  readonly hideVoided: boolean;
  /** Counts the filters followed: another selection is shown from its top. */
  readonly selection: number;
}

type Success = string | ((receipt: FinanceReceipt) => string);

const QUIET = { error: '', status: '', conflict: undefined } as const;
const TYPING_PAUSE_MS = 150;
const PAGE_SIZE = 50;
/** The most that one answer holds. */
const LARGEST_PAGE = 200;

/** What the forms and lists of one kind of money share: their view, and what there is to say. */
export class FinanceDesk implements Reporters {
  readonly store = new Store<FinanceState>({
    ...QUIET,
    refreshError: '',
    isBusy: false,
    keyword: '',
    hideVoided: false,
    selection: 0,
  });
  readonly kind: MoneyKind;
  view: CatalogView;
  private publish: (view: CatalogView) => void = () => undefined;
  private reading = 0;
  private typing: ReturnType<typeof setTimeout> | undefined;

  constructor(kind: MoneyKind, view: CatalogView) {
    this.kind = kind;
    this.view = view;
  }

  /** Takes over what the shell has made of all answers so far. */
  connect(view: CatalogView, publish: (view: CatalogView) => void): void {
    this.view = view;
    this.publish = publish;
  }

  readonly setBusy = (isBusy: boolean): void => this.store.set({ isBusy });
  readonly setError = (error: string): void => this.store.set({ error });
  readonly setStatus = (status: string): void => this.store.set({ status });

  search(keyword: string): void {
    this.store.set({ keyword });
    clearTimeout(this.typing);
    this.typing = setTimeout(() => void this.narrow(), TYPING_PAUSE_MS);
  }

  setHideVoided(hideVoided: boolean): void {
    this.store.set({ hideVoided });
    void this.narrow();
  }

  /** Reads the lists from their top for the present filter. */
  async narrow(): Promise<void> {
    clearTimeout(this.typing);
    const turn = ++this.reading;
    const isLatest = () => turn === this.reading;
    try {
      const view = await this.readPage();
      if (!isLatest()) return;
      this.publish(view);
      this.store.set({ selection: turn, refreshError: '' });
    } catch (cause) {
      if (isLatest()) this.setError(formatDesktopFriendlyError(cause, '资金操作失败'));
    }
  }

  /** The lists as long as they are now, so that who has scrolled far down stays there. */
  async readLists(): Promise<CatalogView> {
    const count = rowsOf(this.view, this.kind).length;
    let view = await this.readPage(0, count);
    for (let page = pageOf(view, this.kind); page?.hasMore; page = pageOf(view, this.kind)) {
      const missing = count - rowsOf(view, this.kind).length;
      if (missing <= 0) break;
      view = appendPage(this.kind, view, await this.readPage(page.nextOffset, missing));
    }
    return view;
  }

  async refresh(): Promise<void> {
    const turn = ++this.reading;
    const view = await this.readLists();
    if (turn === this.reading) this.publish(view);
  }

  /** The button beside a refresh that has failed. */
  refreshAgain(): void {
    void this.guard(async () => {
      await this.refresh();
      this.store.set({ refreshError: '' });
    });
  }

  loadMore(): void {
    const page = pageOf(this.view, this.kind);
    if (this.store.get().isBusy || !page?.hasMore) return;
    const turn = this.reading;
    void this.run(async () => {
      const answer = await this.readPage(page.nextOffset);
      // Meanwhile the list has become another one.
      return turn === this.reading ? appendPage(this.kind, this.view, answer) : this.view;
    });
  }

  /** A call that answers a view. */
  async run(call: () => Promise<CatalogView>, success = '', resetForm?: () => void): Promise<void> {
    await this.guard(async () => {
      this.publish(await call());
      resetForm?.();
      if (success) this.setStatus(success);
    });
  }

  /** A write of money: it is booked even if the lists can't be read after it. */
  async runWrite(
    write: () => Promise<FinanceReceipt>,
    success: Success,
    resetForm: () => void = () => undefined,
    answers?: ConflictAnswers,
  ): Promise<void> {
    this.store.set({ refreshError: '' });
    await this.guard(async () => {
      await executeFinanceWriteAndRefresh({
        write,
        success,
        resetForm,
        refresh: () => this.refresh(),
        setStatus: this.setStatus,
        setRefreshError: (refreshError) => this.store.set({ refreshError }),
      });
    }, answers);
  }

  private async guard(work: () => Promise<void>, answers?: ConflictAnswers): Promise<void> {
    this.store.set({ ...QUIET, isBusy: true });
    try {
      await work();
    } catch (cause) {
      refreshRetailPendingOnError(cause, (view) => this.publish(view));
      const info = answers && commandConflictOf(cause);
      if (info) this.store.set({ conflict: { ...answers, info } });
      else this.setError(formatDesktopFriendlyError(cause, '资金操作失败'));
    } finally {
      this.setBusy(false);
    }
  }

  private readPage(offset = 0, count = 0): Promise<CatalogView> {
    const { keyword, hideVoided } = this.store.get();
    return account.listFinance(keyword.trim(), {
      offset,
      hideVoided,
      ...(count > PAGE_SIZE && { limit: Math.min(count, LARGEST_PAGE) }),
    });
  }
}
