import type { PrefillDocKind } from '@marwinto/shared/bridge';
import { COPY_FAILED_AFTER_VOID_MESSAGE, startDocumentReopen } from '@marwinto/shared/documents';
import { account } from '../../account.ts';
import { isCutOff } from '../../state/index.ts';

export interface DocumentCopiesOptions {
  readonly docKind: PrefillDocKind;
  /** Where the copies go. It keeps which document gives way to one, should the program end meanwhile. */
  readonly bill: {
    readonly store: { set(change: { readonly reopening: string }): void };
    readonly writeDown: () => Promise<void>;
  };
  readonly copy: (billNo: string, isReopened: boolean) => Promise<void>;
  readonly readIsVoided: (billNo: string) => Promise<boolean>;
  readonly onVoided: (billNo: string) => unknown;
}

/** Starts a new bill from a recorded document, which may give way to it. */
export class DocumentCopies {
  private readonly options: DocumentCopiesOptions;
  /** Voided for a copy that failed: it can be copied again. */
  private retryBillNo = '';

  constructor(options: DocumentCopiesOptions) {
    this.options = options;
  }

  async copy(billNo: string, voidFirst: boolean): Promise<void> {
    const { copy } = this.options;
    const isRetry = !voidFirst && billNo === this.retryBillNo;
    this.retryBillNo = '';
    if (voidFirst) return await this.reopen(billNo, () => this.void(billNo));
    try {
      await copy(billNo, isRetry);
    } catch (cause) {
      if (isRetry) this.failAfterVoid(billNo);
      throw cause;
    }
  }

  /** The void may stand, and only its answer be lost. */
  private async void(billNo: string): Promise<void> {
    const { docKind, readIsVoided } = this.options;
    try {
      await account.voidForReopen(docKind, billNo);
    } catch (cause) {
      if (!isCutOff(cause) || !(await readIsVoided(billNo))) throw cause;
    }
  }

  /** It is voided, and the user has gone on with another bill: whoever copies it by hand reopens it. */
  leaveToUser(billNo: string): void {
    this.retryBillNo = billNo;
  }

  /** Goes on where the program was ended between the void and the copy. */
  async resume(billNo: string): Promise<void> {
    await this.reopen(billNo, async () => {
      if (await this.options.readIsVoided(billNo)) return;
      throw new Error(`上次作废重开中断，原单 ${billNo} 没有作废`);
    });
  }

  private async reopen(billNo: string, voidDocument: () => Promise<unknown>): Promise<void> {
    const { bill, copy, onVoided } = this.options;
    bill.store.set({ reopening: billNo });
    try {
      await bill.writeDown();
      const { continueReopen } = await startDocumentReopen(voidDocument, () => copy(billNo, true));
      const shown = onVoided(billNo);
      const outcome = await continueReopen();
      await shown;
      if (outcome === 'copy_failed') this.failAfterVoid(billNo);
    } finally {
      bill.store.set({ reopening: '' });
    }
  }

  private failAfterVoid(billNo: string): never {
    this.retryBillNo = billNo;
    throw new Error(COPY_FAILED_AFTER_VOID_MESSAGE);
  }
}
