interface Failure {
  readonly message?: unknown;
  readonly userMessage?: unknown;
  /** Present on a record that failed its check. */
  readonly issues?: unknown;
}

/** The one thing of a failure that reaches the page: the sentence for the user, if the failure has one. */
export function bridgeFailureMessage(error: unknown): string {
  const { message, userMessage, issues }: Failure = Object(error);
  const firstIssue: Failure = Object(Array.isArray(issues) ? issues[0] : undefined);
  const sentences = [userMessage, firstIssue.message, message];
  return sentences.find((text): text is string => typeof text === 'string' && text !== '') ?? String(error);
}
