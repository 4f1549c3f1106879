import { createHash } from 'node:crypto';
import type { SyncErrorCode } from '@marwinto/shared/errors';

/** What a trial lets go wrong with one request. */
export type Fault =
  /** Nobody ever gets the request. */
  | { readonly kind: 'lose-request' }
  /** It is done, but the answer gets lost. */
  | { readonly kind: 'lose-answer' }
  /** The answer breaks off in the middle. */
  | { readonly kind: 'cut-off' }
  /** It arrives and is done twice; the second answer counts. */
  | { readonly kind: 'twice' }
  /** No answer, and no end of the connection. */
  | { readonly kind: 'hang' }
  | { readonly kind: 'late'; readonly ms: number }
  /** It is only done after a while. Meanwhile a command's key is taken. */
  | { readonly kind: 'slow'; readonly ms: number }
  | { readonly kind: 'status'; readonly status: number }
  | { readonly kind: 'redirect' }
  | { readonly kind: 'rubbish' }
  /** A push is refused for one row of the table. */
  | {
      readonly kind: 'refuse-row';
      readonly table: string;
      /** Which one, counted round and round: the first new one without it, after the new ones the changed ones. */
      readonly place?: number;
      readonly code: SyncErrorCode;
      /**
       * "orphan": as if the server had no earlier version of the document; "delete": a row that is marked as deleted is
       * refused as a deletion, as by a server that keeps no such marks.
       */
      readonly as: 'conflict' | 'error-detail' | 'orphan' | 'delete';
    }
  /** A pull's place is forgotten: that of its next page, or all that went before. */
  | { readonly kind: 'forget-cursor'; readonly of: 'page' | 'catalogue' };

export interface TrialRequest {
  readonly path: string;
  /** Counts all requests, from 1. */
  readonly number: number;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
}

export type FaultPlan = (request: TrialRequest) => Fault | undefined;

/** What a bad line does. A client gets over it by asking again. */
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
