/** Keeps one id for as long as a form is the same command, so that a repeated submit is recognised. */
export interface RequestIdSession {
  current(): string;
  reset(): string;
}

interface Platform {
  readonly crypto?: { randomUUID?(): string };
}

export function defaultGenerateRequestId(): string {
  const { crypto } = globalThis as Platform;
  if (crypto?.randomUUID) return crypto.randomUUID();
  return `req-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`;
}

export function createRequestIdSession(generate: () => string = defaultGenerateRequestId): RequestIdSession {
  let id = generate();
  return {
    current: () => id,
    reset: () => {
      id = generate();
      return id;
    },
  };
}
