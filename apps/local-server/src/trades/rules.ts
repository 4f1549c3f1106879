import { V2_ERROR_CODES } from '@marwinto/shared/server-api';
import { businessRefusal } from '../http/refusal.ts';

/** The refusals that a client tells apart from all others. */
const CODES: ReadonlyMap<string, string> = new Map([
  ['储值余额不足', V2_ERROR_CODES.DOMAIN_INSUFFICIENT_BALANCE],
  ['可用积分不足', V2_ERROR_CODES.DOMAIN_INSUFFICIENT_POINTS],
]);

/** The shared rules refuse by a plain error in the user's words. Any other error is a fault of the program. */
export function byTheRules<Result>(compile: () => Result): Result {
  try {
    return compile();
  } catch (error) {
    if (!(error instanceof Error) || !/\p{Script=Han}/u.test(error.message)) throw error;
    throw businessRefusal(error.message, CODES.get(error.message));
  }
}
