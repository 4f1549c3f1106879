/*
 * Builds the fields of the next version of a document from its current one, and finds in a history
 * the state in which it was opened. The modify and cancel builders share one step that works out
 * number, id and back reference, and lay its result over the business fields. They return new
 * objects and store nothing, so saving the version and taking isLatest from the previous one is
 * left to the caller. Apart from the random id and the default cancellation time, the results
 * depend on the arguments alone.
 */
import { DOCUMENT_CANCELLED_STATUS } from './cancellation.ts';

/**
 * A document is a chain of versions under one bill number: one is created, each change or cancellation adds a
 * version that names the one before it. Only the last is the latest.
 */

export type DocumentEventType = 'created' | 'modified' | 'cancelled';

/** What the next version takes over from the current one, beside all of its business fields. */
export interface DocumentVersionState {
  readonly sequence?: number | null | undefined;
  readonly eventId?: string | null | undefined;
  readonly createdBy?: string | null | undefined;
}

interface NextVersionFields {
  readonly sequence: number;
  readonly isLatest: true;
  readonly eventId: string;
  /**
   * Empty when the current state has no eventId, as for the first version of a chain.
   */
  readonly prevEventId: string | null | undefined;
}

export interface ModifiedVersionFields<State extends DocumentVersionState> extends NextVersionFields {
  readonly eventType: 'modified';
  /**
   * Typed after the state, because the value is copied from it and not from the changes.
   */
  readonly createdBy: State['createdBy'];
}

export interface CancelledVersionFields extends NextVersionFields {
  readonly eventType: 'cancelled';
  readonly status: typeof DOCUMENT_CANCELLED_STATUS;
  readonly operatedBy: string;
  readonly cancelledBy: string;
  readonly cancelledReason: string;
  readonly cancelledAt: Date;
}

export interface DocumentCancellation {
  readonly operatedBy: string;
  readonly reason?: string | null | undefined;
  /**
   * The time of the call is used when this is undefined.
   */
  readonly cancelledAt?: Date | undefined;
}

export interface DetailEventBase {
  readonly sequence: number;
  readonly sortOrder: number;
  readonly eventType: DocumentEventType;
  readonly isLatest: true;
}

interface VersionRow {
  readonly eventType?: string | null | undefined;
  readonly isDeleted?: boolean | null | undefined;
}

/**
 * The type of a spread in which Over comes last. A plain intersection would keep both types of a
 * shared field, and isLatest as false and true at once would be never.
 */
type Merged<Base, Over> = Omit<Base, keyof Over> & Over;

/**
 * Declares the one platform function used here, so that the module compiles without the DOM or
 * Node types.
 */
interface Platform {
  readonly crypto: { randomUUID(): string };
}

export function generateEventId(): string {
  return (globalThis as unknown as Platform).crypto.randomUUID();
}

export function calculateNextSequence(current: number | null | undefined): number {
  return (current ?? 0) + 1;
}

export function buildModifyEventData<State extends DocumentVersionState, Changes extends object>(
  current: State,
  changes: Changes,
): Merged<Merged<State, Changes>, ModifiedVersionFields<State>> {
  // The order of the spreads is the rule: changes beat the current state, and the chain fields
  // beat both. With nextVersion before changes, a caller could set its own sequence or eventId.
  // createdBy is set once more at the end for the same reason.
  return {
    ...current,
    ...changes,
    ...nextVersion(current),
    eventType: 'modified',
    createdBy: current.createdBy,
  };
}

export function buildCancelEventData<State extends DocumentVersionState>(
  current: State,
  { operatedBy, reason, cancelledAt = new Date() }: DocumentCancellation,
): Merged<State, CancelledVersionFields> {
  // Amounts and createdBy come from the spread of current. The fields after it have to stay after
  // it, or the old status and operatedBy would win.
  return {
    ...current,
    ...nextVersion(current),
    eventType: 'cancelled',
    status: DOCUMENT_CANCELLED_STATUS,
    operatedBy,
    cancelledBy: operatedBy,
    cancelledReason: reason ?? '',
    cancelledAt,
  };
}

/**
 * Reads sequence and eventId only. From sequence 3 and eventId e3 it makes sequence 4, a new id
 * and prevEventId e3.
 */
function nextVersion({ sequence, eventId }: DocumentVersionState): NextVersionFields {
  return {
    sequence: calculateNextSequence(sequence),
    isLatest: true,
    eventId: generateEventId(),
    prevEventId: eventId,
  };
}

export function buildDetailEventBase(
  index: number,
  eventType: DocumentEventType = 'created',
): DetailEventBase {
  // Both numbers start at 1, so index 0 gives 1.
  return { sequence: index + 1, sortOrder: index + 1, eventType, isLatest: true };
}

/** The document as it was made. */
export function pickOpeningHeaderRow<
  Row extends VersionRow & { readonly sequence?: number | null | undefined },
>(history: readonly Row[], fallback: Row): Row {
  // Looks for a live creation in the whole history first and only then for a live row with
  // sequence 1. Each search takes the first match in the order given, as nothing is sorted here.
  return (
    history.find(isLiveCreation) ?? history.find((row) => !row.isDeleted && row.sequence === 1) ?? fallback
  );
}

/** The lines that the document was made with, in their order. */
export function pickOpeningDetailRows<
  Row extends VersionRow & { readonly sortOrder?: number | null | undefined },
>(history: readonly Row[], fallback: readonly Row[]): readonly Row[] {
  // filter makes a new array, so the sort below does not reorder the history of the caller.
  const created = history.filter(isLiveCreation);
  if (created.length === 0) return fallback;
  // A missing sortOrder counts as 0. Lines with equal values keep their order from the history, as
  // the sort is stable.
  return created.sort((left, right) => (left.sortOrder ?? 0) - (right.sortOrder ?? 0));
}

function isLiveCreation({ eventType, isDeleted }: VersionRow): boolean {
  return eventType === 'created' && !isDeleted;
}
