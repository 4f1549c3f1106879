import type { CatalogView, TimelineDocumentRow } from '@marwinto/shared/bridge';
import { account } from '../account.ts';
import { formatDesktopFriendlyError, type Reporters } from '../controls/index.ts';
import { Store } from '../state/index.ts';
import { isSameDocument } from './document-list.ts';
import { type DocumentDetail, readDocumentDetail } from './read-document-detail.ts';

export interface OpenDocumentState {
  readonly row: TimelineDocumentRow | undefined;
  readonly detail: DocumentDetail | undefined;
  /** The ticket as text, in place of the lines. */
  readonly ticket: string;
  readonly isReading: boolean;
  readonly isBusy: boolean;
  readonly readError: string;
  readonly error: string;
  readonly status: string;
}

const CLOSED: OpenDocumentState = {
  row: undefined,
  detail: undefined,
  ticket: '',
  isReading: false,
  isBusy: false,
  readError: '',
  error: '',
  status: '',
};

type Answer = Partial<Pick<CatalogView, 'original'>>;

/** The document in hand, and what is done with it. */
export class OpenDocument {
  readonly store = new Store<OpenDocumentState>(CLOSED);
  private generation = 0;
  private reading: Promise<void> | undefined;
  private readonly onChanged: () => Promise<void>;

  /** Whoever lists documents reads them again after a change. */
  constructor(onChanged: () => Promise<void>) {
    this.onChanged = onChanged;
  }

  /** The same document may come with another row: its list has been read again. */
  open(row: TimelineDocumentRow | undefined): void {
    if (isSameDocument(row, this.store.get().row)) {
      this.store.set({ row });
      return;
    }
    this.store.set({ ...CLOSED, row });
    void this.read();
  }

  /** While one document is read, the keys may lead past many others: of those only the last is asked for. */
  async read(): Promise<void> {
    const generation = ++this.generation;
    this.store.set({ isReading: this.store.get().row !== undefined, readError: '' });
    await this.reading;
    const { row } = this.store.get();
    if (!row || generation !== this.generation) return;
    this.reading = this.readRow(row, generation);
    await this.reading;
  }

  private async readRow(row: TimelineDocumentRow, generation: number): Promise<void> {
    const answer = await readDocumentDetail(row).then(
      (detail) => ({ detail }),
      (cause: unknown) => ({
        // What is known of it may hold no longer.
        detail: undefined,
        readError: formatDesktopFriendlyError(cause, '读取详情失败'),
      }),
    );
    if (generation === this.generation) this.store.set({ ...answer, isReading: false });
  }

  /** Does something that changes the document, then shows what has become of it. */
  async act(work: () => Promise<Answer>, success: string): Promise<void> {
    if (this.store.get().isBusy) return;
    const tell = this.voice();
    tell({ isBusy: true, error: '', status: '', ticket: '' });
    try {
      const { warning, message } = (await work()).original ?? {};
      // It is done, whether or not it can be read again: that has its own messages.
      await Promise.all([this.read(), this.onChanged()]);
      tell(warning ? { error: warning } : { status: message || success });
    } catch (cause) {
      tell({ error: formatDesktopFriendlyError(cause, '操作失败，请重试') });
    } finally {
      tell({ isBusy: false });
    }
  }

  /** Shows the ticket in place of the lines, and the lines again. */
  async preview(): Promise<void> {
    const { row, ticket, isBusy } = this.store.get();
    if (!row || isBusy) return;
    if (ticket) {
      this.store.set({ ticket: '' });
      return;
    }
    const tell = this.voice();
    tell({ isBusy: true, error: '' });
    const answer = await account.documentTicket(row.printDocKind, row.billNo).then(
      (printed) => ({ ticket: printed.ticket }),
      (cause: unknown) => ({ error: formatDesktopFriendlyError(cause, '预览失败') }),
    );
    tell({ ...answer, isBusy: false });
  }

  reporters(): Reporters {
    const tell = this.voice();
    return {
      setBusy: (isBusy) => tell({ isBusy }),
      setError: (error) => tell({ error }),
      setStatus: (status) => tell({ status }),
    };
  }

  close(): void {
    this.generation += 1;
  }

  /** Another document may be opened meanwhile: what this one has to say isn't said there. */
  private voice(): (change: Partial<OpenDocumentState>) => void {
    const { row } = this.store.get();
    return (change) => {
      if (isSameDocument(row, this.store.get().row)) this.store.set(change);
    };
  }
}
