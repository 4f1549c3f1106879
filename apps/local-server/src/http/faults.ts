import { createHash } from 'node:crypto';
import type { SyncErrorCode } from '@marwinto/shared/errors';

/** The ways in which a trial lets one request go wrong. */
export type Fault =
  /** The request never reaches the server. */
  | { readonly kind: 'lose-request' }
  /** The request is carried out, but its answer gets lost. */
  | { readonly kind: 'lose-answer' }
  /** The answer breaks off in the middle. */
  | { readonly kind: 'cut-off' }
  /** The request is carried out twice, and the second answer counts. */
  | { readonly kind: 'twice' }
  /** No answer, and no end of the connection. */
  | { readonly kind: 'hang' }
  | { readonly kind: 'late'; readonly ms: number }
  /** The request is carried out only after a while. Meanwhile a command's key is taken. */
  | { readonly kind: 'slow'; readonly ms: number }
  | { readonly kind: 'status'; readonly status: number }
  | { readonly kind: 'redirect' }
  | { readonly kind: 'rubbish' }
  /** A push is refused for one row of the table. */
  | {
      readonly kind: 'refuse-row';
      readonly table: string;
      /** The place of the refused row, counted round and round: first the new rows, then the changed ones. */
      readonly place?: number;
      readonly code: SyncErrorCode;
      /**
       * "orphan": as if the server had no earlier version of the document; "delete": a row that is marked as deleted is
       * refused as a deletion, as by a server that keeps no such marks.
       */
      readonly as: 'conflict' | 'error-detail' | 'orphan' | 'delete';
    }
  /** The server forgets the place of a pull: that of its next page, or all that went before. */
  | { readonly kind: 'forget-cursor'; readonly of: 'page' | 'catalogue' };

export interface TrialRequest {
  readonly path: string;
  /** Counts all requests, from 1. */
  readonly number: number;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
}

export type FaultPlan = (request: TrialRequest) => Fault | undefined;

/** The faults of a bad line. A client gets over them by asking again. */
const FAULTS_OF_THE_LINE: readonly Fault[] = [
  { kind: 'lose-request' },
  { kind: 'lose-answer' },
  { kind: 'cut-off' },
  { kind: 'twice' },
  { kind: 'late', ms: 20 },
  { kind: 'status', status: 502 },
  { kind: 'redirect' },
  { kind: 'rubbish' },
];

/** Lets a share of all requests go wrong, the same ones for the same seed. */
export function faultsBySeed(seed: number, share: number): FaultPlan {
  return ({ number }) => {
    const digest = createHash('sha256').update(`${seed} ${number}`).digest();
    const draw = digest.readUInt32BE() / 2 ** 32;
    return FAULTS_OF_THE_LINE[Math.floor((draw / share) * FAULTS_OF_THE_LINE.length)];
  };
}
