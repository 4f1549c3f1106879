export const COPY_FAILED_AFTER_VOID_MESSAGE = '单据已作废，但复制开单失败，请手动使用「复制开单」重试';

/** Ends the refusal to copy a voided bill that another till handled first. The page recognises the refusal by it. */
export const CHECK_RECORDS = '请到记录里核对，不要重复开单';

/** The notice for a void made on this till when another till had voided the same document first. */
export const VOIDED_TWICE = '已先在别处作废，钱可能已经退过。请到记录里核对';

export interface DocumentReopening<VoidResult> {
  readonly voidResult: VoidResult;
  /** Copies the voided document into a new bill. A failed copy can be tried again. */
  readonly continueReopen: () => Promise<'copied' | 'copy_failed'>;
}

export function shouldShowVoidAndReopenAction({
  isCancelled,
  canVoid,
  canCreate,
}: {
  readonly isCancelled: boolean;
  readonly canVoid: boolean;
  readonly canCreate: boolean;
}): boolean {
  return !isCancelled && canVoid && canCreate;
}

/** Voids a document and leaves the copy to a second step, so that its void shows before the new bill opens. */
export async function startDocumentReopen<VoidResult>(
  voidDocument: () => Promise<VoidResult>,
  copyDocument: () => Promise<unknown>,
): Promise<DocumentReopening<VoidResult>> {
  const voidResult = await voidDocument();
  return {
    voidResult,
    continueReopen: async () => {
      try {
        await copyDocument();
        return 'copied';
      } catch {
        // The document stays voided whatever went wrong, and the user can copy it by hand.
        return 'copy_failed';
      }
    },
  };
}
