import type { DocKind, DocumentTicket, TicketPrintContext } from '../documents.ts';
import type { CashSaleInput } from '../sales.ts';
import type { Columns, Signature, WorkerAction } from './row.ts';

/** The data that a share link shows. They must be on the server before the link is made. */
export type ShareTarget =
  { readonly table: 'sales_orders'; readonly billNo: string } | { readonly customerId: string };

/** The user's permissions in each shop, as the server has confirmed them, with the names of the shops. */
export interface ShopRights {
  readonly permissionsByShop: Readonly<Record<string, readonly string[]>>;
  readonly shopNameById: Readonly<Record<string, string>>;
}

/** The worker's actions for the shell alone: the page can't ask for them. */
export const SHELL_ACTIONS = {
  /** Synchronises in the background, and makes way for requests of the page. */
  sync: action<() => void>({ writes: true, isSync: true }),
  /** Only uploads: for a shop that has been closed to the user. */
  handIn: action<() => void>({ writes: true, isSync: true, isRepeatable: true }),
  renderDocumentTicket: action<
    (docKind: DocKind, billNo: string, printContext: TicketPrintContext) => DocumentTicket
  >({ writes: false, maySync: true }),
  prepareShare: action<(target: ShareTarget) => void>({ writes: true, isSync: true, isRepeatable: true }),
  /** Returns the request for the server's checkout. */
  preparePreorderCheckout: action<(input: CashSaleInput, preorderId: string) => unknown>({
    writes: true,
    isRepeatable: true,
  }),
  /** Moves the money of a voided sale to the sale that the server has booked in its place. */
  carryOverMoney: action<(voidedBillNo: string, billNo: string) => void>({
    writes: true,
    isRepeatable: true,
  }),
  /** Sets the stock of all shops to zero, then deletes the product. */
  zeroAndDeleteProduct: action<(productBusinessId: string, shops: ShopRights) => void>({ writes: true }),
  nameSuggestionContext: action<(code: string) => readonly string[]>({ writes: false }),
};

function action<Call extends Signature>(columns: Columns & { readonly writes: boolean }): WorkerAction<Call> {
  return { by: 'worker', ...columns };
}
