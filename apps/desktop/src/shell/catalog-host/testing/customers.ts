import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  ActionAnswer,
  ActionArguments,
  ActionName,
  CatalogScope,
  SaleAttempt,
} from '@marwinto/shared/bridge';
import type { SyncTransport } from '../../../worker/messages.ts';
import type { CatalogReader } from '../catalog-reader.ts';

const PAUSE_MS = 30;
const SEARCHED = ['衬衫', 'niuzaiku', '1024', '外套', 'lianyiqun'];

export type Duty = 'search' | 'scan' | 'sale' | 'ticket';
export type Times = Readonly<Record<Duty, number[]>>;

export type Run = <Name extends ActionName>(
  name: Name,
  ...args: ActionArguments<Name>
) => Promise<ActionAnswer<Name>>;

export interface Counter {
  readonly run: Run;
  readonly customerId: string;
  readonly goods: { readonly productId: string; readonly barcode: string };
}

/** Runs the worker's actions as the shell does. */
export function runIn(
  readCatalog: CatalogReader,
  directory: string,
  scope: CatalogScope,
  sync: Partial<SyncTransport> = {},
): Run {
  return async (name, ...args) => (await readCatalog(directory, scope, { name, args }, sync)).answer as never;
}

/** Serves one customer after the other until the work beside it is done, and answers how long each waited. */
export async function serveCustomers(
  { run, customerId, goods }: Counter,
  work: Promise<unknown>,
): Promise<Times> {
  const times: Times = { search: [], scan: [], sale: [], ticket: [] };
  let isDone = false;
  const done = work.finally(() => {
    isDone = true;
  });
  const measure = async <Answer>(duty: Duty, serve: () => Promise<Answer>): Promise<Answer> => {
    const startedAt = performance.now();
    const answer = await serve();
    times[duty].push(performance.now() - startedAt);
    await sleep(PAUSE_MS);
    return answer;
  };
  for (let round = 0; !isDone; round++) {
    await measure('search', () => run('searchProducts', SEARCHED[round % SEARCHED.length] ?? ''));
    await measure('scan', () => run('lookupBarcode', goods.barcode));
    const requestId = randomUUID();
    const items = [{ productId: goods.productId, quantity: 1, unitPrice: 30 }];
    const input = { requestId, customerId, items, cash: 30 };
    const { billNo }: SaleAttempt = await measure('sale', () => run('submit', input));
    await run('next', requestId);
    await measure('ticket', () => run('renderDocumentTicket', 'salesOrder', billNo, {}));
  }
  await done;
  return times;
}
