import type { CatalogView } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { formatDesktopFriendlyError, type Reporters } from '../../controls/index.ts';
import { refreshRetailPendingOnError } from '../../shell/banners/index.ts';
import { Store } from '../../state/index.ts';

export interface DeskState {
  /** One write or list at a time in the whole workspace. */
  readonly isBusy: boolean;
  readonly error: string;
  readonly status: string;
  readonly view: CatalogView;
  /** How many preorders wait for their pickup; null while nobody knows. */
  readonly preorderCount: number | null;
}

const STOCK_PAUSE_MS = 1000;

/** What all parts of the sales workspace share: its view, and what it has to say. */
export class Desk implements Reporters {
  readonly store: Store<DeskState>;
  private publish: (view: CatalogView) => void = () => undefined;
  /** The shell's view as it was last handed down; what was answered since is newer. */
  private connected: CatalogView;
  private stockTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly watchers: ((view: CatalogView) => void)[] = [];

  constructor(view: CatalogView) {
    this.connected = view;
    this.store = new Store<DeskState>({ isBusy: false, error: '', status: '', view, preorderCount: null });
  }

  get view(): CatalogView {
    return this.store.get().view;
  }

  get isBusy(): boolean {
    return this.store.get().isBusy;
  }

  /** Takes over what the shell has made of all answers so far. */
  connect(view: CatalogView, publish: (view: CatalogView) => void): void {
    this.publish = publish;
    if (view === this.connected) return;
    this.connected = view;
    this.show(view);
  }

  /** Hears of every view, whoever has asked for it. */
  watch(watcher: (view: CatalogView) => void): void {
    this.watchers.push(watcher);
  }

  /** Hands an answer to the shell. What follows at once already sees it. */
  receive(answer: CatalogView): void {
    this.show({ ...this.view, ...answer });
    this.publish(answer);
  }

  private show(view: CatalogView): void {
    // A synchronisation was faster.
    if (view.adminProducts !== this.view.adminProducts) clearTimeout(this.stockTimer);
    this.store.set({ view });
    for (const watcher of this.watchers) watcher(view);
  }

  readonly setBusy = (isBusy: boolean): void => this.store.set({ isBusy });
  readonly setError = (error: string): void => this.store.set({ error });
  readonly setStatus = (status: string): void => this.store.set({ status });

  clearMessages(): void {
    this.store.set({ error: '', status: '' });
  }

  fail(cause: unknown, fallback: string): void {
    this.setError(formatDesktopFriendlyError(cause, fallback));
  }

  /** Does one piece of work with the workspace busy, and answers whether it has succeeded. */
  async run(
    fallback: string,
    work: () => Promise<void>,
    onFailure?: (cause: unknown) => void | Promise<void>,
  ): Promise<boolean> {
    this.store.set({ isBusy: true, error: '', status: '' });
    try {
      await work();
      return true;
    } catch (cause) {
      this.fail(cause, fallback);
      await onFailure?.(cause);
      return false;
    } finally {
      this.setBusy(false);
    }
  }

  /** After a failure: what the till knows now, the sale that stands all the same included. */
  async readAgain(): Promise<void> {
    try {
      this.receive(await account.catalog(''));
    } catch {
      // The failure itself is already shown.
    }
  }

  /** What a sale has left in stock. The next customer's first scan comes before it. */
  readStockSoon(): void {
    clearTimeout(this.stockTimer);
    this.stockTimer = setTimeout(() => void this.readAgain(), STOCK_PAUSE_MS);
  }

  async readPreorderCount(): Promise<void> {
    // Preorders live on the server: without it the last figure stays.
    const count = await account.preorderCount().catch(() => null);
    if (count !== null) this.store.set({ preorderCount: count });
  }

  /** A read or write of the records, which answers with the workspace's view. */
  runPendingAction(call: () => Promise<CatalogView>, success = ''): Promise<boolean> {
    return this.run(
      '销售操作失败',
      async () => {
        const answer = await call();
        this.receive(answer);
        const { warning, message } = answer.original ?? {};
        this.store.set(warning ? { error: warning } : { status: message || success });
      },
      (cause) => refreshRetailPendingOnError(cause, (view) => this.receive(view)),
    );
  }
}
