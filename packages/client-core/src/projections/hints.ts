import type { Database } from '@marwinto/object-store';
import { z } from 'zod';
import {
  bundleScopes,
  groupInvalidations,
  type KeyValueStorage,
  onProjectionReceipts,
  type ProjectionGeneration,
  type ProjectionKind,
  type ProjectionReceipt,
  type ProjectionScope,
  type ScopeBundle,
  unbundleScopes,
} from '../database/index.ts';
import { createLogger, recordSessionDiagnostic } from '../diagnostics/index.ts';

/**
 * Hints name what has changed since a tenant's sums were last complete, so that only that is added up again. A lost
 * hint costs a full rebuild: the generations alone say whether something is out of date.
 */

export const PROJECTION_HINT_KEYS: Readonly<Record<ProjectionKind, string>> = {
  inventory: 'inventory_projection_hints_v2',
  partnerAccount: 'partner_account_projection_hints_v2',
};

/** Hints only matter to the next run of the program, and mostly they are of no use again in a moment. */
const SAVE_AFTER_MS = 500;

const movements = z.strictObject({ type: z.literal('movement'), shopId: z.string() });
const goods = z.strictObject({ type: z.enum(['sku', 'product']) });
const partners = z.strictObject({
  type: z.literal('partner'),
  shopId: z.string(),
  partnerType: z.enum(['customer', 'supplier']),
});
const one = { id: z.string() };
const many = { ids: z.string() };
const scopeSchemas: Readonly<Record<ProjectionKind, z.ZodType<ProjectionScope | ScopeBundle>>> = {
  inventory: z.union([movements.extend(many), goods.extend(many), movements.extend(one), goods.extend(one)]),
  partnerAccount: z.union([partners.extend(many), partners.extend(one)]),
};

/** Everything that has changed between two generations. */
interface Hints {
  readonly from: string;
  readonly to: string;
  readonly projectionVersion: number;
  readonly scopes: readonly ProjectionScope[];
}

const log = createLogger('projectionHints');

/** The hints of one projection, by tenant. */
class HintDocument {
  private readonly kind: ProjectionKind;
  private readonly storage: KeyValueStorage;
  private readonly tenants: Promise<Map<string, Hints>>;
  private savedText: string | undefined;
  private saving: NodeJS.Timeout | undefined;

  constructor(kind: ProjectionKind, storage: KeyValueStorage) {
    this.kind = kind;
    this.storage = storage;
    this.tenants = this.load();
  }

  async record(receipts: readonly ProjectionReceipt[]): Promise<void> {
    const tenants = await this.tenants;
    for (const receipt of receipts) {
      const hints = hintsAfter(tenants.get(receipt.tenantId), receipt);
      if (hints) tenants.set(receipt.tenantId, hints);
      else tenants.delete(receipt.tenantId);
    }
    this.saveSoon();
  }

  async find({ tenantId, metaId, projectionVersion }: ProjectionGeneration): Promise<Hints | undefined> {
    const hints = (await this.tenants).get(tenantId);
    return hints?.to === metaId && hints.projectionVersion === projectionVersion ? hints : undefined;
  }

  async acknowledge(generation: ProjectionGeneration): Promise<void> {
    if (!(await this.find(generation))) return;
    (await this.tenants).delete(generation.tenantId);
    this.saveSoon();
  }

  async save(): Promise<void> {
    clearTimeout(this.saving);
    this.saving = undefined;
    try {
      const tenants = Object.fromEntries(
        Array.from(await this.tenants, ([tenantId, { scopes, ...hints }]) => [
          tenantId,
          { ...hints, scopes: bundleScopes(scopes) },
        ]),
      );
      const text = JSON.stringify({ version: 2, tenants });
      if (text === this.savedText) return;
      await this.storage.setItem(PROJECTION_HINT_KEYS[this.kind], text);
      this.savedText = text;
    } catch (error) {
      log.warn('Optional projection hints unavailable; database metadata retains recovery', error);
    }
  }

  private saveSoon(): void {
    this.saving ??= setTimeout(() => void this.save(), SAVE_AFTER_MS).unref();
  }

  private async load(): Promise<Map<string, Hints>> {
    try {
      const text = await this.storage.getItem(PROJECTION_HINT_KEYS[this.kind]);
      if (text === null) return new Map();
      const hints = z.strictObject({
        from: z.string(),
        to: z.string(),
        projectionVersion: z.number(),
        scopes: z.array(scopeSchemas[this.kind]).transform(unbundleScopes),
      });
      const document = z.strictObject({ version: z.literal(2), tenants: z.record(z.string(), hints) });
      return new Map(Object.entries(document.parse(JSON.parse(text)).tenants));
    } catch (error) {
      log.warn('Discarding invalid optional projection hints', error);
      return new Map();
    }
  }
}

/** The hints after a write; undefined when it is no longer known what has changed since the sums were complete. */
function hintsAfter(previous: Hints | undefined, receipt: ProjectionReceipt): Hints | undefined {
  const { kind, tenantId, projectionVersion, previousMetaId, metaId } = receipt;
  if (receipt.fullRebuild || previousMetaId === null) return undefined;
  const next = { to: metaId, projectionVersion };
  if (receipt.previousReady) return { from: previousMetaId, ...next, scopes: receipt.scopes };
  if (previous?.to !== previousMetaId || previous.projectionVersion !== projectionVersion) {
    recordSessionDiagnostic('projection.hints_discarded', { reason: 'generation_chain_gap', kind, tenantId });
    return undefined;
  }
  const [merged] = groupInvalidations([
    { kind, tenantId, scopes: previous.scopes },
    { kind, tenantId, scopes: receipt.scopes },
  ]);
  if (!merged || merged.isFullRebuild) {
    recordSessionDiagnostic('projection.hints_discarded', { reason: 'byte_budget_exceeded', kind, tenantId });
    return undefined;
  }
  return { from: previous.from, ...next, scopes: merged.scopes };
}

type HintDocuments = Readonly<Record<ProjectionKind, HintDocument>>;

const documentsOfDatabases = new WeakMap<Database, HintDocuments>();

/** Keeps hints of the database's writes from now on. Returns the function that ends this. */
export function bindProjectionHintStorage(database: Database, storage: KeyValueStorage): () => void {
  const documents = {
    inventory: new HintDocument('inventory', storage),
    partnerAccount: new HintDocument('partnerAccount', storage),
  };
  documentsOfDatabases.set(database, documents);
  const stopListening = onProjectionReceipts(database, (receipts) => {
    void recordProjectionHints(receipts, database);
  });
  return () => {
    stopListening();
    if (documentsOfDatabases.get(database) === documents) documentsOfDatabases.delete(database);
    for (const document of Object.values(documents)) void document.save();
  };
}

/** Records batches whose receipts were held back until their rows were there. */
export async function recordProjectionHints(
  receipts: readonly ProjectionReceipt[],
  database: Database,
): Promise<void> {
  const documents = documentsOfDatabases.get(database);
  const byKind = Map.groupBy(receipts, ({ kind }) => kind);
  await Promise.all(Array.from(byKind, ([kind, ofKind]) => documents?.[kind].record(ofKind)));
}

/** The changes that the sums of a tenant lack in this generation, if they are known. */
export async function readProjectionHints(
  generation: ProjectionGeneration,
  database: Database,
): Promise<readonly ProjectionScope[] | undefined> {
  const hints = await documentsOfDatabases.get(database)?.[generation.kind].find(generation);
  return hints?.scopes;
}

/** To be called when the generation is complete. Hints that have grown since are kept. */
export async function acknowledgeProjectionHints(
  generation: ProjectionGeneration,
  database: Database,
): Promise<void> {
  await documentsOfDatabases.get(database)?.[generation.kind].acknowledge(generation);
}
