import type { AnyCollection, AnyRow, Model } from '@marwinto/object-store';
import type { SyncRecord } from '@marwinto/shared/sync';
import { type DbMutationPlanDraft, emptyDbMutationPlan } from '../../sync/index.ts';
import { type HeadGroups, headKeyOf, type ProductTable, pickProductHeadWinner } from './election.ts';
import { buildTransplantedHeadRaw, readLocalEdits } from './local-edits.ts';

/** The changes after which each business id has only one head. */
export interface HeadConvergence {
  readonly plan: DbMutationPlanDraft;
  /** The ids of the rows that are deleted with the pulled changes. */
  readonly foldedIds: readonly string[];
  /** Pulled rows that must not be applied. */
  readonly consumed: ReadonlySet<SyncRecord>;
  /** The ids of heads that gave way, and those that came in their place. */
  readonly idReplacements: ReadonlyMap<string, string>;
}

type Head = Readonly<AnyRow>;

/** Lets pulled heads take the place of local ones that stand under other ids, with the edits that these have. */
export function planProductHeadConvergence(
  table: ProductTable,
  collection: AnyCollection,
  incoming: readonly SyncRecord[],
  localGroups: HeadGroups,
): HeadConvergence {
  const plan = emptyDbMutationPlan();
  const foldedIds: string[] = [];
  const idReplacements = new Map<string, string>();
  const newest = new Map(incoming.map((record) => [headKeyOf(record) ?? record, record]));
  const consumed = new Set(incoming.filter((record) => newest.get(headKeyOf(record) ?? record) !== record));

  for (const [key, record] of newest) {
    const id = String(record.id);
    const heads = typeof key === 'string' ? (localGroups.get(key) ?? []) : [];
    const others = heads.filter((head) => head.id !== id);
    const edited = heads.filter(isEdited);
    if (record.is_deleted === true) {
      // Edits of a deleted row are dropped.
      plan.syncStatusRestores ??= [];
      plan.syncStatusRestores.push(
        ...edited.filter((head) => head.id === id).map((head) => ({ record: collection.modelOf(head) })),
      );
    }
    if (others.length === 0) continue;
    for (const head of others) idReplacements.set(head.id, id);
    if (edited.length === 0 || record.is_deleted === true) {
      foldedIds.push(...others.map((head) => head.id));
      continue;
    }
    plan.destroyRecords.push(...heads.map((head) => collection.modelOf(head)));
    plan.restoreRaws.push({ collection, raw: buildTransplantedHeadRaw(table, record, edited) });
    consumed.add(record);
  }
  return { plan, foldedIds, consumed, idReplacements };
}

/** Leaves one of several heads that a first pull has brought, with the edits of the others. */
export function planLocalProductHeadDedupe(
  table: ProductTable,
  collection: AnyCollection,
  groups: HeadGroups,
): Pick<HeadConvergence, 'plan' | 'idReplacements'> {
  const plan = emptyDbMutationPlan();
  const idReplacements = new Map<string, string>();
  for (const heads of groups.values()) {
    if (heads.length < 2) continue;
    // A head that the server knows as deleted wins, or another row would bring the goods back.
    const winner = heads.find(isKnownAsDeleted) ?? pickProductHeadWinner(heads);
    const losers = heads.filter((head) => head !== winner);
    for (const head of losers) idReplacements.set(head.id, winner.id);
    plan.destroyRecords.push(...losers.map((head): Model => collection.modelOf(head)));
    const edits = losers.filter(isEdited).map((head) => readLocalEdits(table, head));
    if (edits.length === 0 || !isEdited(winner)) continue;
    const record = collection.modelOf(winner);
    plan.fieldUpdates ??= [];
    plan.fieldUpdates.push({ record, assignments: Object.assign({}, ...edits) });
  }
  return { plan, idReplacements };
}

function isKnownAsDeleted({ _status, is_deleted }: Head): boolean {
  return _status === 'synced' && is_deleted === true;
}

function isEdited({ _status }: Head): boolean {
  return _status !== 'synced';
}
