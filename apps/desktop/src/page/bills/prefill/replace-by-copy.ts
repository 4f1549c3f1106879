import type { Confirm, ConfirmationRequest } from '../../controls/index.ts';
import type { Store } from '../../state/index.ts';
import type { BillLife, LifeState } from '../bill/index.ts';
import { describeGivenUp, type Predecessor } from './reopened-deal.ts';

/** Asked before the copy of a recorded document takes the place of what is on the bill. */
export const REPLACE_BY_COPY: ConfirmationRequest = {
  title: '替换当前开单草稿？',
  description: '当前清单还没有保存。复制单据会替换当前清单、金额和备注，取消可保留当前草稿。',
  confirmLabel: '替换草稿',
};

interface ReplaceableBill {
  readonly isEmpty: boolean;
  readonly store: Pick<Store<Predecessor & LifeState>, 'get'>;
  readonly life: Pick<BillLife<unknown, unknown>, 'mayGiveUp'>;
}

/** Whether something else may take the place of what is on the bill. Whoever is asked reads what he then has to do. */
export async function mayGiveWay(
  { isEmpty, store, life }: ReplaceableBill,
  { description, ...question }: ConfirmationRequest,
  confirm: Confirm | null,
): Promise<boolean> {
  const bill = store.get();
  if (isEmpty && !bill.replaces) return true;
  return await life.mayGiveUp({ ...question, description: description + describeGivenUp(bill) }, confirm);
}
