import { centsToUnit } from '../money/sql-amounts.ts';
import { STORED_VALUE_METHOD } from '../retail/settlement.ts';
import type { SettlementDirection } from '../tables/manifest-entries.ts';
import { isReturnCreditAllocationSource } from './allocation-keys.ts';
import type { LinkedAllocation } from './allocation-ledger.ts';
import { readCents, toFiniteNumber } from './arithmetic.ts';

type Amount = number | string | null | undefined;

export type SettledDocumentKind = 'sales_order' | 'sales_exchange' | 'purchase_order';

export interface EmbeddedCashRow {
  readonly amount: Amount;
  readonly isDeleted?: boolean | null | undefined;
}

export interface DocumentSettlementFactsInput {
  readonly kind: SettledDocumentKind;
  /** Negative for an exchange that refunds the customer. */
  readonly documentAmount: Amount;
  readonly currentPaidAmount: Amount;
  /** The paid amount of the version that made the document, when that version is known. */
  readonly createdPaidAmount?: Amount;
  readonly paymentMethod?: string | null | undefined;
  /** The part of the paid amount that comes from linked allocations. */
  readonly headerBakedLinked?: Amount;
  readonly linkedAllocations?: readonly LinkedSettlement[] | undefined;
  /** The receipts or payments that were written with the document. */
  readonly embeddedCashRows?: readonly EmbeddedCashRow[] | undefined;
}

/** A `LinkedAllocation`, or as much of one as is known. */
export interface LinkedSettlement extends Partial<Pick<LinkedAllocation, 'sourceBillNo' | 'kind'>> {
  readonly amount: Amount;
  readonly sourceType?: string | null | undefined;
  readonly isDeleted?: boolean | null | undefined;
}

export interface DocumentSettlementFacts {
  readonly settled: number;
  readonly embeddedCash: number;
  readonly linkedCash: number;
  readonly linkedReturnCredit: number;
  /** Embedded and linked cash together. */
  readonly cashSettled: number;
  /** The part of `settled` that neither cash nor return credit explains: what stored value paid. */
  readonly balanceSettled: number;
  /** How far the document by itself moved what is owed, before any linked settlement. */
  readonly netArDelta: number;
  readonly cashSource: 'receipts' | 'paid-minus-linked-legacy' | 'none';
  readonly warnings: readonly string[];
}

const WARNINGS = {
  misaligned: '关联收款金额方向与单据方向不一致，已按单据方向归一',
  ignoredCash: '余额单不应有随单收款，已忽略 receipt',
  legacyCash: '未找到随单收款，按 paidAmount - linked 回退老数据',
  truncatedCash: '随单收款超出单据金额，已按单据金额截断',
  unexplained: '非余额单的已结清标签与真钱合计不一致',
} as const;

type Warn = (warning: keyof typeof WARNINGS) => void;

/** All in cents. */
export function computeOrderEffectiveSettledCents({
  headerPaidCents,
  headerBakedCents,
  activeLinkedCents,
}: {
  readonly headerPaidCents: number;
  readonly headerBakedCents: number;
  readonly activeLinkedCents: number;
}): number {
  return headerPaidCents - headerBakedCents + activeLinkedCents;
}

export function deriveDocumentSettlementFacts(input: DocumentSettlementFactsInput): DocumentSettlementFacts {
  const warnings: string[] = [];
  const warn: Warn = (warning) => warnings.push(WARNINGS[warning]);
  const documentCents = readCents(input.documentAmount);
  const usesStoredValue = input.paymentMethod === STORED_VALUE_METHOD;

  const linked = sumLinked(input);
  const linkedCash = alignLinkedToDocument(linked.cash, documentCents, warn);
  const linkedReturnCredit = alignLinkedToDocument(linked.returnCredit, documentCents, warn);
  const settled = computeOrderEffectiveSettledCents({
    headerPaidCents: readCents(input.currentPaidAmount),
    headerBakedCents: readCents(input.headerBakedLinked),
    activeLinkedCents: linkedCash + linkedReturnCredit,
  });

  const { cents, cashSource } = findEmbeddedCash(input, warn);
  const embeddedCash = clampEmbeddedToDocument(cents, documentCents);
  if (embeddedCash !== cents) warn('truncatedCash');

  const cashSettled = embeddedCash + linkedCash;
  const balanceSettled = settled - cashSettled - linkedReturnCredit;
  if (balanceSettled !== 0 && !usesStoredValue) warn('unexplained');
  return {
    settled: centsToUnit(settled),
    embeddedCash: centsToUnit(embeddedCash),
    linkedCash: centsToUnit(linkedCash),
    linkedReturnCredit: centsToUnit(linkedReturnCredit),
    cashSettled: centsToUnit(cashSettled),
    balanceSettled: centsToUnit(balanceSettled),
    netArDelta: usesStoredValue ? 0 : centsToUnit(documentCents - embeddedCash),
    cashSource,
    warnings,
  };
}

function sumLinked({ kind, linkedAllocations = [] }: DocumentSettlementFactsInput) {
  const direction: SettlementDirection = kind === 'purchase_order' ? 'payment' : 'receipt';
  let cash = 0;
  let returnCredit = 0;
  for (const allocation of linkedAllocations) {
    if (allocation.isDeleted) continue;
    const { sourceBillNo, sourceType } = allocation;
    const isReturnCredit =
      !!sourceBillNo &&
      isReturnCreditAllocationSource(allocation.kind ?? direction, sourceBillNo, sourceType);
    if (isReturnCredit) returnCredit += readCents(allocation.amount);
    else cash += readCents(allocation.amount);
  }
  return { cash, returnCredit };
}

function alignLinkedToDocument(linkedCents: number, documentCents: number, warn: Warn): number {
  if (linkedCents * documentCents >= 0) return linkedCents;
  warn('misaligned');
  return -linkedCents;
}

function findEmbeddedCash(
  input: DocumentSettlementFactsInput,
  warn: Warn,
): { readonly cents: number; readonly cashSource: DocumentSettlementFacts['cashSource'] } {
  const rows = (input.embeddedCashRows ?? []).filter(({ isDeleted }) => !isDeleted);
  if (input.paymentMethod === STORED_VALUE_METHOD) {
    if (rows.length > 0) warn('ignoredCash');
    return { cents: 0, cashSource: 'none' };
  }
  if (rows.length > 0) {
    return { cents: rows.reduce((sum, { amount }) => sum + readCents(amount), 0), cashSource: 'receipts' };
  }
  // Older documents were paid without a receipt of their own.
  const cents =
    input.createdPaidAmount == null
      ? readCents(input.currentPaidAmount) - readCents(input.headerBakedLinked)
      : readCents(input.createdPaidAmount);
  if (cents === 0) return { cents, cashSource: 'none' };
  warn('legacyCash');
  return { cents, cashSource: 'paid-minus-linked-legacy' };
}

/** Between nothing and the whole document, on the document's side of zero. */
function clampEmbeddedToDocument(cents: number, documentCents: number): number {
  return documentCents > 0
    ? Math.min(Math.max(cents, 0), documentCents)
    : Math.max(Math.min(cents, 0), documentCents);
}

interface StatementVersion {
  readonly eventType?: string | null | undefined;
  readonly paidAmount: Amount;
  readonly paymentMethod?: string | null | undefined;
}

/** Two versions of one document's header: the one that made it, or the earliest known, and the latest. */
export interface StatementSnapshot<Created> {
  readonly created: StatementVersion & Created;
  readonly current: StatementVersion;
}

type Overrides = Partial<DocumentSettlementFactsInput>;

export function deriveSalesOrderStatementFacts(
  snapshot: StatementSnapshot<{ readonly finalAmount: Amount }>,
  overrides?: Overrides,
): DocumentSettlementFacts {
  return deriveStatementFacts('sales_order', snapshot.created.finalAmount, snapshot, overrides);
}

export function deriveSalesExchangeStatementFacts(
  snapshot: StatementSnapshot<{ readonly netAmount: Amount }>,
  overrides?: Overrides,
): DocumentSettlementFacts {
  return deriveStatementFacts('sales_exchange', snapshot.created.netAmount, snapshot, overrides);
}

export function derivePurchaseOrderStatementFacts(
  snapshot: StatementSnapshot<{ readonly finalAmount: Amount }>,
  overrides?: Overrides,
): DocumentSettlementFacts {
  return deriveStatementFacts('purchase_order', snapshot.created.finalAmount, snapshot, overrides);
}

function deriveStatementFacts(
  kind: SettledDocumentKind,
  documentAmount: Amount,
  { created, current }: StatementSnapshot<unknown>,
  overrides: Overrides = {},
): DocumentSettlementFacts {
  return deriveDocumentSettlementFacts({
    kind,
    documentAmount,
    currentPaidAmount: current.paidAmount,
    createdPaidAmount: created.eventType === 'created' ? toFiniteNumber(created.paidAmount) : undefined,
    paymentMethod: current.paymentMethod ?? created.paymentMethod,
    ...overrides,
  });
}
