/*
 * Ties the names of the trade endpoints to the functions that carry them out. Each call gets a
 * `Counter` of its own, made from the backend and the call, so requests don't share one.
 */
import type { Backend } from '../backend.ts';
import type { Handlers } from '../http/call.ts';
import { Counter } from './counter.ts';
import { cancelExchange, createExchange } from './exchanges.ts';
import { adjustPoints, cancelReceipt, topUp } from './receipts.ts';
import { cancelSale, createSale } from './sales.ts';

/** The trades that no till may book by itself. */
export function tradeHandlers(backend: Backend) {
  // `satisfies` checks names and signatures but keeps the exact keys in the inferred type.
  // Cancelling a receipt also takes the caller's permissions, because they depend on the kind of
  // receipt.
  return {
    'retail.createSale': (input, call) => createSale(new Counter(backend, call), input),
    'retail.cancelSale': (input, call) => cancelSale(new Counter(backend, call), input),
    'retail.createExchange': (input, call) => createExchange(new Counter(backend, call), input),
    'retail.cancelExchange': (input, call) => cancelExchange(new Counter(backend, call), input),
    'retail.topUp': (input, call) => topUp(new Counter(backend, call), input),
    'retail.cancelReceipt': (input, call) =>
      cancelReceipt(new Counter(backend, call), input, call.permissions),
    'retail.adjustPoints': (input, call) => adjustPoints(new Counter(backend, call), input),
  } satisfies Handlers;
}
