import type { BookedDocument } from '@marwinto/shared/bridge';
import { type Desk, type DeskWrite, type FormRequestId, isCutOff } from '../../state/index.ts';
import type { Submission } from './submission.ts';

interface BillForm {
  readonly store: { set(change: { readonly booked?: string; readonly isUnsettled?: boolean }): void };
  readonly writeDown: () => Promise<void>;
  reset(): void;
}

export interface BillBooking {
  readonly desk: Pick<Desk, 'startOver'> & {
    book(booking: Omit<DeskWrite<BookedDocument>, 'refresh'>): Promise<boolean>;
  };
  readonly form: BillForm;
  readonly request: FormRequestId;
  readonly submission: Submission;
  readonly send: () => Promise<BookedDocument>;
  readonly success: string;
  /** Submits the form once more, as a bill of its own. */
  readonly again: () => void;
}

/** Books what a form holds, and empties it for the next bill. */
export async function bookBill(booking: BillBooking): Promise<void> {
  const { desk, form, request, submission, send, success, again } = booking;
  await desk.book({
    write: async () => {
      await form.writeDown();
      return await send();
    },
    success,
    onWritten: ({ billNo }) => {
      form.reset();
      form.store.set({ booked: billNo });
      // The next bill can begin while the lists are read.
      submission.end(true);
    },
    conflict: {
      onReset: () => desk.startOver(form),
      onCreateNew: () => {
        request.rotate();
        again();
      },
    },
    onFailure: (cause) => form.store.set({ isUnsettled: isCutOff(cause) }),
  });
}
