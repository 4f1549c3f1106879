/*
 * Derives what partners owe, or are owed, from the ledger of their flows. Flows are added up as
 * cents for each account, which is a shop, a partner type and a partner, and then turned into
 * balances. A full rebuild compares all accounts of the tenant with the stored ones, and known
 * changes do the same for the partners concerned. New rows are instead added to the stored
 * balances.
 */
import { type Database, eq, oneOf } from '@marwinto/object-store';
import { buildPartnerArBalanceCentsSql, partnerArBalanceFromCents } from '@marwinto/shared/finance';
import { safeAdd, sqlRoundHalfUpCents } from '@marwinto/shared/money';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  type LedgerRows,
  PartnerAccountBalance,
  type Pause,
  type ProjectionScope,
  readLedgerInParts,
} from '../database/index.ts';
import {
  type DerivedValues,
  replaceDerivedRows,
  writeDerivedChunks,
  writeDerivedRows,
} from './derived-rows.ts';
import { ProjectionEngine } from './engine/engine.ts';

/** Bounds how long others wait for a write of this. */
const PARTNERS_PER_WRITE = 200;

type Balance = DerivedValues<PartnerAccountBalance>;
type StoredBalance = PartnerAccountBalance['raw'];

/** The sum of a partner's flows in one shop, with the signs of the ledger. */
interface FlowSum {
  readonly shopId: string;
  readonly partnerType: PartnerType;
  readonly partnerId: string;
  /**
   * Still carries the ledger's sign; balancesOf turns it into a balance according to the partner
   * type.
   */
  readonly cents: number;
}

/** The debts of customers to the shops, and of the shops to their suppliers. */
export class PartnerAccountProjectionService extends ProjectionEngine {
  constructor(database: Database) {
    super(database, 'partnerAccount');
  }

  protected async projectAll(tenantId: string, pause: Pause): Promise<number> {
    const { database } = this;
    // The ledger is added up before the write begins, so others wait only while the balances are
    // compared and replaced.
    const balances = balancesOf(tenantId, await sumAllFlows(database, tenantId, pause));
    return writeDerivedRows(database, () =>
      replaceBalances(database, storedBalances(database, tenantId), balances),
    );
  }

  protected async projectScopes(tenantId: string, scopes: readonly ProjectionScope[]): Promise<void> {
    const { database } = this;
    // Here the scopes stand for flows alone, so nothing is left to do once the new rows have been
    // added.
    if (await this.catchUp(tenantId)) return;
    // A partner with changes in two shops is named twice but handled once, and all accounts under
    // that id are recounted.
    const partnerIds = new Set(scopes.filter(({ type }) => type === 'partner').map(({ id }) => id));
    await writeDerivedChunks(database, [...partnerIds], PARTNERS_PER_WRITE, (chunk) => {
      const sums = sumFlowsWhere(
        database,
        'tenant_id = ? and partner_id in (select value from json_each(?))',
        [tenantId, JSON.stringify(chunk)],
      );
      // The stored rows are limited to the same partners as the sums. With all rows of the tenant,
      // the accounts outside this chunk would seem to have lost their flows.
      return replaceBalances(database, storedBalances(database, tenantId, chunk), balancesOf(tenantId, sums));
    });
  }

  /**
   * The rows must not have been counted before, as their sums go on top of the stored balances.
   */
  protected addRows(tenantId: string, { after, last }: LedgerRows): void {
    const { database } = this;
    const areTheRows = 'rowid > ? and rowid <= ? and +tenant_id = ?';
    const sums = sumFlowsWhere(database, areTheRows, [after, last, tenantId]);
    const partnerIds = new Set(sums.map(({ partnerId }) => partnerId));
    const stored = new Map(
      storedBalances(database, tenantId, [...partnerIds]).map((row) => [accountOf(row), row]),
    );
    // An account without a stored balance starts at 0. With 10.5 stored and 2.25 added, the new
    // balance is 12.75.
    const balances = balancesOf(tenantId, sums).map((added) => ({
      ...added,
      balance: safeAdd(stored.get(accountOf(added))?.balance ?? 0, added.balance),
    }));
    // The lookup by partner also finds accounts that the new rows don't touch, such as the same
    // partner in another shop. They are left out here, because they have no new balance to be
    // replaced with.
    const replaced = balances.flatMap((balance) => stored.get(accountOf(balance)) ?? []);
    replaceBalances(database, replaced, balances);
  }
}

async function sumAllFlows(database: Database, tenantId: string, pause: Pause): Promise<FlowSum[]> {
  // Each amount becomes cents before it is added, so how the ledger is divided into parts has no
  // effect on the sum.
  const selected = `shop_id as shopId, partner_type as partnerType, partner_id as partnerId, ${sqlRoundHalfUpCents('amount')} as cents`;
  const sums = new Map<string, FlowSum>();
  for await (const part of readLedgerInParts<FlowSum>(
    database,
    'partnerAccount',
    selected,
    tenantId,
    pause,
  )) {
    for (const flow of part) {
      const account = `${flow.shopId}/${flow.partnerType}/${flow.partnerId}`;
      // The flows of an account differ only in their cents, so the latest can carry the total:
      // 1000 and then -250 leave 750.
      sums.set(account, { ...flow, cents: (sums.get(account)?.cents ?? 0) + flow.cents });
    }
  }
  return [...sums.values()];
}

/** The condition goes into the query as it stands. */
function sumFlowsWhere(
  { storage }: Database,
  condition: string,
  params: readonly (string | number)[],
): FlowSum[] {
  // An account whose flows are all deleted yields no row, so it is missing from the sums and not
  // zero.
  return storage.all(
    `select shop_id as shopId, partner_type as partnerType, partner_id as partnerId,
      ${buildPartnerArBalanceCentsSql('amount')} as cents
    from partner_ar_flows where ${condition} and +is_deleted = 0 group by shop_id, partner_type, partner_id`,
    params,
  );
}

/**
 * The conversion depends on the partner type, so sums of customers and suppliers must stay apart
 * until then.
 */
function balancesOf(tenantId: string, sums: readonly FlowSum[]): Balance[] {
  return sums.map(({ shopId, partnerType, partnerId, cents }) => ({
    tenant_id: tenantId,
    shop_id: shopId,
    partner_type: partnerType,
    partner_id: partnerId,
    balance: partnerArBalanceFromCents(cents, partnerType),
  }));
}

/** The stored balances of some partners, or of all. */
function storedBalances(
  database: Database,
  tenantId: string,
  partnerIds?: readonly string[],
): StoredBalance[] {
  const query = database.collection(PartnerAccountBalance).query(eq('tenant_id', tenantId));
  // Only a missing list means all partners. An empty one still goes into the query as a condition.
  return (partnerIds ? query.with(oneOf('partner_id', partnerIds)) : query).rows();
}

function replaceBalances(
  database: Database,
  stored: readonly StoredBalance[],
  wanted: readonly Balance[],
): number {
  return replaceDerivedRows(database.collection(PartnerAccountBalance), stored, wanted, accountOf);
}

/**
 * The same id may occur in several shops or under both partner types, so all three parts are
 * needed to tell accounts apart. The tenant is left out, because only rows of one tenant are ever
 * compared.
 */
function accountOf({ shop_id, partner_type, partner_id }: Balance): string {
  return `${shop_id}/${partner_type}/${partner_id}`;
}
