/*
 * Works out which fields must change when a document gets a new number, without writing anything
 * itself. It takes the rows already collected in the aggregate, applies to each group the match
 * strategies bound to its table, and returns the changes as a mutation plan for the caller to
 * commit.
 */
import type { Model } from '@marwinto/object-store';
import {
  buildPaymentBillNo,
  buildReceiptBillNo,
  replaceBillNoInCommaSeparatedReference,
  replaceBillNoInLinkedFinanceDocumentRemark,
} from '@marwinto/shared/documents';
import { type DbMutationPlan, emptyDbMutationPlan, type RecordAssignments } from '../../../sync/index.ts';
import {
  type BillNoMatchStrategy,
  COMMON_REFERENCE_SIDE_EFFECT_BINDINGS,
  financeSideEffectBinding,
  SIDE_EFFECT_GROUPS,
  type UnsyncedOrderAggregate,
} from '../aggregate/index.ts';

const BILL_NO: BillNoMatchStrategy = { kind: 'exact', field: 'bill_no' };

const OWN_BILL_NO = { receipt: buildReceiptBillNo, payment: buildPaymentBillNo } as const;
type BuildOwnBillNo = (typeof OWN_BILL_NO)[keyof typeof OWN_BILL_NO];

/** Gives every row that names the document its new number. */
export function planRenumberOrderAggregate(
  aggregate: UnsyncedOrderAggregate,
  newBillNo: string,
): DbMutationPlan {
  const { billNo, headerRecords, detailRecords, financeRecords, financeTable } = aggregate;
  const rename = (records: readonly Model[], matches: readonly BillNoMatchStrategy[]) =>
    records.map((record) => ({ record, assignments: renamed(record, matches, billNo, newBillNo) }));

  const finance = financeSideEffectBinding(financeTable);
  // Stays undefined for a finance table that has no numbers derived from a document's; its rows
  // then change by their match strategies alone.
  const build = finance?.financeBillNoKind && OWN_BILL_NO[finance.financeBillNoKind];
  // In finance rows the derived bill_no is spread last, so it wins over a bill_no set by a
  // strategy.
  const updates: RecordAssignments[] = [
    ...rename([...headerRecords, ...detailRecords], [BILL_NO]),
    ...COMMON_REFERENCE_SIDE_EFFECT_BINDINGS.flatMap(({ table, matches }) =>
      rename(aggregate[SIDE_EFFECT_GROUPS[table]], matches),
    ),
    ...rename(financeRecords, finance?.matches ?? []).map(({ record, assignments }) => ({
      record,
      assignments: { ...assignments, ...(build && renamedOwnBillNo(record, build, billNo, newBillNo)) },
    })),
  ];
  // Rows in which nothing changed are dropped, so that they aren't written for no reason.
  return {
    ...emptyDbMutationPlan(),
    fieldUpdates: updates.filter(({ assignments }) => Object.keys(assignments).length > 0),
  };
}

function renamed(
  { raw }: Model,
  matches: readonly BillNoMatchStrategy[],
  oldBillNo: string,
  newBillNo: string,
): Readonly<Record<string, unknown>> {
  const changes = matches.flatMap(({ kind, field }) => {
    const text = raw[field];
    if (typeof text !== 'string') return [];
    const value = REPLACEMENTS[kind](text, oldBillNo, newBillNo);
    // An unchanged text means that the field doesn't name the document, and it gets no assignment.
    return value === text ? [] : [[field, value] as const];
  });
  return Object.fromEntries(changes);
}

const REPLACEMENTS: Readonly<
  Record<BillNoMatchStrategy['kind'], (text: string, oldBillNo: string, newBillNo: string) => string>
> = {
  // The whole field must be equal, so SO-AB is not touched when SO-A is renamed.
  exact: (text, oldBillNo, newBillNo) => (text === oldBillNo ? newBillNo : text),
  commaList: replaceBillNoInCommaSeparatedReference,
  linkedFinanceRemark: replaceBillNoInLinkedFinanceDocumentRemark,
};

/** The new number of a receipt or payment that the document itself has written. */
function renamedOwnBillNo(
  { raw }: Model,
  build: BuildOwnBillNo,
  oldBillNo: string,
  newBillNo: string,
): { readonly bill_no?: string } {
  if (!raw.bill_no) return {};
  // Builds both numbers that the old document could have given and compares them whole. For SO-A,
  // RCT-CAN-SO-A matches as 'cancel' and is built anew with that action, while RCT-RC-1 matches
  // neither and stays.
  const action = (['create', 'cancel'] as const).find((kind) => raw.bill_no === build(oldBillNo, kind));
  return action ? { bill_no: build(newBillNo, action) } : {};
}
