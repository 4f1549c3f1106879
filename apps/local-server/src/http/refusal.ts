import { ERROR_MESSAGES, type ErrorCode } from '@marwinto/shared/errors';
import { V2_ERROR_CODES } from '@marwinto/shared/server-api';

/** The refusal of a request. The client decides by status and code, and shows the message. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
  readonly status: number;
  readonly code: string;
  readonly details: unknown;

  constructor(status: number, code: string, message: string, details?: unknown) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

/** Refuses with the sentence that every client knows for the code. */
export function refusalOf(status: number, code: ErrorCode): Refusal {
  return new Refusal(status, code, ERROR_MESSAGES[code]);
}

/** The refusal of a request that breaks a rule of the business. */
export function businessRefusal(
  message: string,
  code: string = V2_ERROR_CODES.DOMAIN_RULE_REJECTED,
): Refusal {
  return new Refusal(422, code, message);
}

export function notFound(message: string): Refusal {
  return new Refusal(404, V2_ERROR_CODES.NOT_FOUND, message);
}
