/*
 * Lets a plain JSON sender stand in for a `V2Transport`. A result becomes a 200 answer, and a
 * thrown error that carries an HTTP status becomes an answer with that status.
 */
import type { V2Transport, V2TransportResponse } from '@marwinto/client-core/server';
import type { JsonRequest } from '../http/index.ts';

type Fields = Readonly<Record<string, unknown>>;

/** Offers the command interface over a sender that throws refusals, which become answers again. */
export function createJsonTransport(requestJson: (request: JsonRequest) => Promise<unknown>): V2Transport {
  return {
    // `timeoutMs` is taken out so that the sender keeps its own time limit.
    async request({ timeoutMs: _sendersOwn, ...request }) {
      try {
        return { status: 200, body: await requestJson(request) };
      } catch (error) {
        return answerIn(error);
      }
    },
  };
}

function answerIn(error: unknown): V2TransportResponse {
  const { status, responseBody, response, code, message } = fieldsOf(error);
  const answer = fieldsOf(response);
  const httpStatus = [status, answer.status].find((value) => typeof value === 'number');
  // Without a numeric status there was no answer to rebuild, so the error goes on to the caller
  // unchanged.
  if (httpStatus === undefined) throw error;
  const described = typeof code === 'string' ? { success: false, code, message } : undefined;
  return { status: httpStatus, body: responseBody ?? answer.data ?? described };
}

function fieldsOf(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}
