import type {
  CustomerOrderRequestLine,
  PreorderDetail,
  PreorderSettlement,
} from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import type { SqlRow } from '../store/index.ts';

/** A cancelled preorder is only kept because the next page of a list may begin after it. */
export type PreorderStatus = 'submitted' | 'finish' | 'cancelled';

/** The goods that the customer wants, priced as they were when the preorder was saved. */
export interface PreorderContent {
  readonly revision: string;
  /** The id of the form that has saved the preorder last. */
  readonly clientRequestId?: string | undefined;
  readonly customerId: string;
  readonly customerName: string;
  readonly remark?: string | undefined;
  readonly settlement?: PreorderSettlement | undefined;
  readonly items: readonly CustomerOrderRequestLine[];
  readonly summary: PreorderDetail['detail']['summary'];
}

export interface StoredPreorder {
  readonly number: number;
  readonly requestId: string;
  readonly status: PreorderStatus;
  readonly submittedAt: number;
  readonly content: PreorderContent;
}

export interface PreorderPlace {
  readonly tenantId: string;
  readonly shopId: string;
}

type Storage = Pick<Backend, 'database'>;

export function findPreorder(
  { database }: Storage,
  { tenantId, shopId }: PreorderPlace,
  requestId: string,
): StoredPreorder | undefined {
  const row = database.get(
    'select * from preorders where request_id = ? and tenant_id = ? and shop_id = ?',
    requestId,
    tenantId,
    shopId,
  );
  return row && readPreorder(row);
}

/** Lists the newest preorders first. */
export function listPreorders(
  { database }: Storage,
  { tenantId, shopId }: PreorderPlace,
  page: { readonly before: number; readonly withCompleted: boolean; readonly limit: number },
): StoredPreorder[] {
  return database
    .all(
      `select * from preorders where tenant_id = ? and shop_id = ? and number < ?
       and status in ('submitted', ?) order by number desc limit ?`,
      tenantId,
      shopId,
      page.before,
      page.withCompleted ? 'finish' : 'submitted',
      page.limit,
    )
    .map(readPreorder);
}

export function countPreorders({ database }: Storage, { tenantId, shopId }: PreorderPlace): number {
  const row = database.get(
    `select count(*) as count from preorders where tenant_id = ? and shop_id = ? and status = 'submitted'`,
    tenantId,
    shopId,
  );
  return Number(row?.count);
}

export function insertPreorder(
  { database }: Storage,
  { tenantId, shopId }: PreorderPlace,
  preorder: Omit<StoredPreorder, 'number'>,
): void {
  database.run(
    `insert into preorders (request_id, tenant_id, shop_id, status, submitted_at, value)
     values (?, ?, ?, ?, ?, ?)`,
    preorder.requestId,
    tenantId,
    shopId,
    preorder.status,
    preorder.submittedAt,
    JSON.stringify(preorder.content),
  );
}

export function updatePreorder(
  { database }: Storage,
  { number, status, content }: Pick<StoredPreorder, 'number' | 'status' | 'content'>,
): void {
  database.run(
    'update preorders set status = ?, value = ? where number = ?',
    status,
    JSON.stringify(content),
    number,
  );
}

function readPreorder(row: SqlRow): StoredPreorder {
  const requestId = String(row.request_id);
  return {
    number: Number(row.number),
    requestId,
    status: row.status as PreorderStatus,
    submittedAt: Number(row.submitted_at),
    // Preorders of earlier versions have no revision, so their id stands for it.
    content: { revision: requestId, ...JSON.parse(String(row.value)) },
  };
}
