import { ReportDataError } from '@marwinto/shared/reports';
import { V2_ERROR_CODES } from '@marwinto/shared/server-api';
import { businessRefusal, Refusal } from '../http/refusal.ts';

/** The codes of refusals that a client tells apart from all others. */
const CODES: ReadonlyMap<string, string> = new Map([
  ['储值余额不足', V2_ERROR_CODES.DOMAIN_INSUFFICIENT_BALANCE],
  ['可用积分不足', V2_ERROR_CODES.DOMAIN_INSUFFICIENT_POINTS],
]);

/**
 * The shared rules refuse by a plain error in the user's words, or can't share out the amounts of a document that
 * doesn't add up. Any other error is a fault of the program.
 */
export function byTheRules<Result>(compile: () => Result): Result {
  try {
    return compile();
  } catch (error) {
    if (error instanceof ReportDataError) throw businessRefusal('单据金额与明细不一致，无法办理');
    if (!(error instanceof Error) || !/\p{Script=Han}/u.test(error.message)) throw error;
    throw businessRefusal(error.message, CODES.get(error.message));
  }
}

/** The user's sentence about something that is booked already, where a rule objects to it. */
export function findObjection(judge: () => string | undefined): string | undefined {
  try {
    return byTheRules(judge);
  } catch (error) {
    if (error instanceof Refusal) return error.message;
    throw error;
  }
}
