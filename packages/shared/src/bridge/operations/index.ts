import { ANALYTICS_OPERATIONS } from './analytics.ts';
import { COUNTER_OPERATIONS } from './counter.ts';
import { DOCUMENT_OPERATIONS } from './documents.ts';
import { DRAFT_OPERATIONS } from './drafts.ts';
import { EXCHANGE_OPERATIONS } from './exchanges.ts';
import { FINANCE_OPERATIONS } from './finance.ts';
import { SHELL_ACTIONS } from './from-shell.ts';
import { MASTER_DATA_OPERATIONS } from './master-data.ts';
import { ARRIVAL_OPERATIONS, IMAGE_OPERATIONS } from './media.ts';
import { ORGANISATION_OPERATIONS } from './organisation.ts';
import { PARTNER_OPERATIONS } from './partners.ts';
import { PAST_SALE_OPERATIONS } from './past-sales.ts';
import { PREORDER_OPERATIONS } from './preorders.ts';
import { PRINT_OPERATIONS } from './printing.ts';
import { PRODUCT_OPERATIONS } from './products.ts';
import { PURCHASE_OPERATIONS } from './purchases.ts';
import { RECOGNITION_OPERATIONS } from './recognition.ts';
import { REPORT_OPERATIONS } from './reports.ts';
import type { AnswerOf, ArgumentsOf, Signature, WorkerAction } from './row.ts';
import { SESSION_OPERATIONS } from './session.ts';
import { SETTINGS_OPERATIONS } from './settings.ts';
import { STOCK_OPERATIONS } from './stock.ts';

export type { ShareTarget, ShopRights } from './from-shell.ts';
export { INVALID_OPERATION, parseInput, presentArguments } from './record.ts';
/** The handlers and services of a family are checked against its own operations. */
export type {
  ANALYTICS_OPERATIONS,
  ARRIVAL_OPERATIONS,
  COUNTER_OPERATIONS,
  DOCUMENT_OPERATIONS,
  DRAFT_OPERATIONS,
  EXCHANGE_OPERATIONS,
  FINANCE_OPERATIONS,
  IMAGE_OPERATIONS,
  MASTER_DATA_OPERATIONS,
  ORGANISATION_OPERATIONS,
  PARTNER_OPERATIONS,
  PAST_SALE_OPERATIONS,
  PREORDER_OPERATIONS,
  PRINT_OPERATIONS,
  PRODUCT_OPERATIONS,
  PURCHASE_OPERATIONS,
  RECOGNITION_OPERATIONS,
  REPORT_OPERATIONS,
  SESSION_OPERATIONS,
  SETTINGS_OPERATIONS,
  SHELL_ACTIONS,
  STOCK_OPERATIONS,
};

/** Everything that the page can ask for. */
export const PAGE_OPERATIONS = {
  ...SESSION_OPERATIONS,
  ...DRAFT_OPERATIONS,
  ...COUNTER_OPERATIONS,
  ...PAST_SALE_OPERATIONS,
  ...EXCHANGE_OPERATIONS,
  ...PREORDER_OPERATIONS,
  ...PURCHASE_OPERATIONS,
  ...STOCK_OPERATIONS,
  ...FINANCE_OPERATIONS,
  ...DOCUMENT_OPERATIONS,
  ...PRINT_OPERATIONS,
  ...PRODUCT_OPERATIONS,
  ...MASTER_DATA_OPERATIONS,
  ...IMAGE_OPERATIONS,
  ...ARRIVAL_OPERATIONS,
  ...PARTNER_OPERATIONS,
  ...SETTINGS_OPERATIONS,
  ...REPORT_OPERATIONS,
  ...RECOGNITION_OPERATIONS,
  ...ANALYTICS_OPERATIONS,
  ...ORGANISATION_OPERATIONS,
};

type PageOperations = typeof PAGE_OPERATIONS;

type NamesBy<Server, Rows> = {
  [Name in keyof Rows]: Rows[Name] extends { readonly by: Server } ? Name : never;
}[keyof Rows];

/** The page's end: each operation answers a promise, and a failure carries the sentence that the user reads. */
export type AccountBridge = {
  readonly [Name in keyof PageOperations]: (
    ...args: ArgumentsOf<PageOperations[Name]>
  ) => Promise<AnswerOf<PageOperations[Name]>>;
};

/**
 * The shell's end. What the worker answers passes through by itself; it stands here only where the shell has something
 * to do before or after.
 */
export type ShellServices = Pick<AccountBridge, NamesBy<'shell', PageOperations>> &
  Partial<Pick<AccountBridge, NamesBy<'worker', PageOperations>>>;

type WorkerRows = Pick<PageOperations, NamesBy<'worker', PageOperations>> & typeof SHELL_ACTIONS;

/** Everything that the worker does. */
export const WORKER_ACTIONS = {
  ...Object.fromEntries(Object.entries(PAGE_OPERATIONS).filter(([, row]) => row.by === 'worker')),
  ...SHELL_ACTIONS,
} as WorkerRows;

export type ActionName = keyof WorkerRows;
/** The actions that run in the second worker. */
export type LongReadName = {
  [Name in ActionName]: WorkerRows[Name] extends { readonly runsBeside: true } ? Name : never;
}[ActionName];
export type ActionArguments<Name extends ActionName> = ArgumentsOf<WorkerRows[Name]>;
export type ActionAnswer<Name extends ActionName> = AnswerOf<WorkerRows[Name]>;

/** One action as it is sent to the worker. */
export interface CatalogAction {
  readonly name: ActionName;
  readonly args: readonly unknown[];
}

export function actionRow(name: ActionName): WorkerAction<Signature> {
  return WORKER_ACTIONS[name];
}

/** Whether an action may be sent again when its outcome is unknown. */
export function isRepeatable(name: ActionName): boolean {
  const { writes, isRepeatable: isSafeTwice } = actionRow(name);
  return !writes || isSafeTwice === true;
}
