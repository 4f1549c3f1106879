/*
 * Builds a real command client on top of a scripted transport, so tests can read the requests it
 * makes and choose the answers it gets. The success and refusal helpers build the two kinds of
 * answer body.
 */
import {
  V2Client,
  type V2ClientOptions,
  type V2TransportRequest,
  type V2TransportResponse,
} from '../command-client.ts';

/**
 * An Error is thrown as if the transport had failed. A function sees the request and can delay or
 * compute its answer.
 */
type Answer = V2TransportResponse | Error | ((request: V2TransportRequest) => Promise<V2TransportResponse>);

/** A command client whose server gives the next of its answers to each request, the last one again and again. */
export function recordedServer(
  answers: readonly Answer[],
  options: Omit<V2ClientOptions, 'transport' | 'generateRequestId'> = {},
) {
  const requests: V2TransportRequest[] = [];
  const client = new V2Client({
    ...options,
    // Counts the requests recorded so far, so the id drawn before the first one is 'request-1'.
    generateRequestId: () => `request-${requests.length + 1}`,
    transport: {
      async request(request) {
        // The index stops at the last answer: with two answers, three requests get numbers 0, 1
        // and 1. It is taken before the push, which moves the count on.
        const answer = answers[Math.min(requests.length, answers.length - 1)];
        // Recorded before the answer is given, so a request that fails is also seen by the test.
        requests.push(request);
        if (!answer || answer instanceof Error) throw answer;
        return typeof answer === 'function' ? await answer(request) : answer;
      },
    },
  });
  return { client, requests };
}

export function success(data: unknown, effects?: unknown, headers?: Record<string, string>) {
  const meta = { requestId: 'server', serverTime: 1, effects };
  return { status: 200, headers, body: { success: true, data, meta } };
}

export function refusal(status: number, code: string, category: string, details?: unknown) {
  return {
    status,
    body: { success: false, code, category, message: '服务器说不', details, requestId: 'server' },
  };
}
