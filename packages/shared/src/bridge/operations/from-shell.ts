import type { DocKind, DocumentTicket, TicketPrintContext } from '../documents.ts';
import type { CashSaleInput } from '../sales.ts';
import type { Columns, Signature, WorkerAction } from './row.ts';

/** What a share link shows must be on the server. */
export type ShareTarget =
  { readonly table: 'sales_orders'; readonly billNo: string } | { readonly customerId: string };

/** The user's rights in each shop, as the server has confirmed them, and what the shops are called. */
export interface ShopRights {
  readonly permissionsByShop: Readonly<Record<string, readonly string[]>>;
  readonly shopNameById: Readonly<Record<string, string>>;
}

/** What the worker does for the shell alone: the page can't ask for it. */
export const SHELL_ACTIONS = {
  /** In the background: it makes way for the page. */
  sync: action<() => void>({ writes: true, isSync: true }),
  renderDocumentTicket: action<
    (docKind: DocKind, billNo: string, printContext: TicketPrintContext) => DocumentTicket
  >({ writes: false }),
  prepareShare: action<(target: ShareTarget) => void>({ writes: true, isSync: true, isRepeatable: true }),
  /** Answers what the server's checkout takes. */
  preparePreorderCheckout: action<(input: CashSaleInput, preorderId: string) => unknown>({
    writes: true,
    isRepeatable: true,
  }),
  /** For a sale that the server has booked in the place of a voided one. */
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
