/*
 * Turns failures into one error type that says what to show, what it means for the session and
 * whether the submission key stays valid. buildV2ClientError reads the server's error envelope if
 * there is one and otherwise falls back on what its caller knows. normalizeTransportThrownError
 * first looks for an answer inside a thrown value, then hands over to the same builder.
 */
import {
  classifyHttpError,
  classifyV2ErrorCategory,
  type SessionSideEffect,
  shouldKeepV2SubmitKey,
  V2_ERROR_CODES,
  type V2ErrorCategory,
  v2ErrorEnvelopeSchema,
} from '@marwinto/shared/server-api';

interface V2ClientErrorFields {
  /** Absent when no answer arrived. */
  readonly status: number | undefined;
  /** Whether the answer held JSON. A page of a gateway doesn't. */
  readonly hasJson: boolean;
  readonly code: string;
  readonly category: V2ErrorCategory;
  readonly details: unknown;
  readonly requestId: string;
  readonly sessionSideEffect: SessionSideEffect;
}

/** A call that the server refused, answered with rubbish or never answered. Its message is for the user. */
export class V2ClientError extends Error implements V2ClientErrorFields {
  override readonly name = 'V2ClientError';
  readonly status: number | undefined;
  readonly hasJson: boolean;
  readonly code: string;
  readonly category: V2ErrorCategory;
  readonly details: unknown;
  readonly requestId: string;
  readonly sessionSideEffect: SessionSideEffect;
  /** Whether the same submission may be sent again under its key. */
  readonly shouldKeepSubmitKey: boolean;

  constructor(message: string, fields: V2ClientErrorFields) {
    super(message);
    this.status = fields.status;
    this.hasJson = fields.hasJson;
    this.code = fields.code;
    this.category = fields.category;
    this.details = fields.details;
    this.requestId = fields.requestId;
    this.sessionSideEffect = fields.sessionSideEffect;
    // Worked out from the finished fields, so it can't disagree with the status, code and category
    // of the same error.
    this.shouldKeepSubmitKey = shouldKeepV2SubmitKey(fields);
  }
}

export interface V2FailureFacts {
  readonly status?: number | undefined;
  readonly body?: unknown;
  readonly fallbackMessage?: string | undefined;
  readonly requestId?: string | undefined;
  /**
   * Despite its name it gives way to the code of a valid envelope and counts only when there is
   * none.
   */
  readonly overrideCode?: string | undefined;
}

/** The server's own words about a failure come before what the client knows about it. */
export function buildV2ClientError({
  status,
  body,
  fallbackMessage = '请求失败，请稍后重试',
  requestId = '',
  overrideCode = V2_ERROR_CODES.INTERNAL_ERROR,
}: V2FailureFacts): V2ClientError {
  // A missing body, HTML or another shape of JSON gives undefined here instead of throwing.
  const envelope = v2ErrorEnvelopeSchema.safeParse(body).data;
  if (!envelope) {
    return new V2ClientError(fallbackMessage, {
      status,
      hasJson: body !== undefined && body !== null,
      code: overrideCode,
      category: classifyV2ErrorCategory(status, overrideCode),
      details: undefined,
      requestId,
      sessionSideEffect: classifyHttpError(status, body),
    });
  }
  // The envelope's category and request id are taken as they are. The id given by the caller is
  // used only without an envelope.
  const { code, category, message, details } = envelope;
  return new V2ClientError(message, {
    status,
    hasJson: true,
    code,
    category,
    details,
    requestId: envelope.requestId,
    sessionSideEffect: classifyHttpError(status, { code, message, data: details }),
  });
}

/**
 * Looks at the fields rather than the class, so an error with the same shape made by another copy
 * of this module is recognised too.
 */
export function isV2ClientError(error: unknown): error is V2ClientError {
  return error instanceof Error && 'category' in error && 'shouldKeepSubmitKey' in error;
}

export function normalizeTransportThrownError(error: unknown, requestId: string): V2ClientError {
  if (isV2ClientError(error)) return error;
  const { name, code, message, status, response } = fieldsOf(error);
  // An empty message counts as none, so the user gets the fallback text instead of a blank.
  const text = typeof message === 'string' && message ? message : undefined;
  const answer = fieldsOf(response);
  // The status on the error itself comes before that of its response. Anything but a number is
  // skipped.
  const httpStatus = [status, answer.status].find((value) => typeof value === 'number');
  if (httpStatus !== undefined) {
    return buildV2ClientError({ status: httpStatus, body: answer.data, fallbackMessage: text, requestId });
  }
  // No status means that no answer was found. The name or the code is enough to tell a timeout,
  // and all else becomes a network error.
  const timedOut = name === 'TimeoutError' || code === 'ECONNABORTED';
  return buildV2ClientError({
    fallbackMessage: text ?? '网络连接异常，请点击重试',
    requestId,
    overrideCode: timedOut ? V2_ERROR_CODES.TIMEOUT : V2_ERROR_CODES.NETWORK_ERROR,
  });
}

/**
 * Lets any thrown value be taken apart: null, undefined and strings give an empty object, so the
 * fields read from it are undefined.
 */
function fieldsOf(value: unknown): Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null ? (value as Readonly<Record<string, unknown>>) : {};
}
