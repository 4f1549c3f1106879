import type { DocumentSettlementTarget } from '@marwinto/shared/bridge';
import type { ChosenDocument } from './chosen-documents.ts';

export interface MoneyCommand {
  readonly amount: number;
  readonly paymentMethod?: string | undefined;
  readonly clientRequestId?: string | undefined;
  readonly billNo?: string | undefined;
}

export interface SettlementCommand extends MoneyCommand {
  readonly remark?: string | undefined;
  /** The one document that is settled. */
  readonly documentTarget?: DocumentSettlementTarget | null | undefined;
  readonly linkedOrders?: readonly ChosenDocument[] | undefined;
  /** Settles what the partner and the shop owe each other, the oldest first. */
  readonly allocationMode?: 'auto' | undefined;
}
