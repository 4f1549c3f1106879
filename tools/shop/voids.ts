import { cancelVersions } from '@marwinto/local-server/books';
import type { Business, ShopEvent } from './business.ts';
import { VOID_REASONS } from './words.ts';

/** Undoes a recent document of any kind, if its goods and money are still there. */
export function voidDocument(business: Business): ShopEvent | undefined {
  const { random, books, write } = business;
  const document = business.recall(
    ({ bill: { billNo } }) =>
      !books.receivables.hasAllocations(billNo) && !books.payables.hasAllocations(billNo),
  );
  if (!document || !books.canWithdrawAssets(document.rows)) return undefined;
  const { billNo, shopId } = document.bill;
  const cancellation = business.entry(billNo, shopId);
  const reversal = document.reverse(cancellation);
  if (!books.canMove(reversal)) return undefined;

  books.withdrawAssets(document.rows);
  books.receivables.remove(billNo);
  books.payables.remove(billNo);
  const versions = cancelVersions(write, document.rows, cancellation, random.pick(VOID_REASONS));
  return { kind: 'void', rows: [...versions.rows, ...reversal], changes: versions.changes };
}
