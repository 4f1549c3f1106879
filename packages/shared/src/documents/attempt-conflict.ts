/** A command came again with other content after it had been booked. */
export interface CommandAttemptConflictInfo {
  readonly originalSummary: string;
  readonly billNo: string;
  readonly currentSummary: string;
}

/** The page recognises by this text that a command was changed and repeated before its first result was known. */
export const ATTEMPT_OPEN = '还没查到结果';

/** The page recognises by this text that a command was changed and repeated after it had been booked. */
export const ATTEMPT_BOOKED = '已经记好了';

/** Only the message of a refused command reaches the page, so it carries the parts and is read back. */
const COMMAND_ATTEMPT_CONFLICT_RE =
  /^刚才那笔(.+?)（单号 ([^）]+)）其实已经记好了。您现在改成了(.+)，没有重复记账。$/;

export function formatCommandAttemptConflictMessage({
  originalSummary,
  billNo,
  currentSummary,
}: CommandAttemptConflictInfo): string {
  return `刚才那笔${originalSummary}（单号 ${billNo}）其实已经记好了。您现在改成了${currentSummary}，没有重复记账。`;
}

export function parseCommandAttemptConflictMessage(message: string): CommandAttemptConflictInfo | undefined {
  const [, originalSummary, billNo, currentSummary] = COMMAND_ATTEMPT_CONFLICT_RE.exec(message) ?? [];
  if (!originalSummary || !billNo || !currentSummary) return undefined;
  return { originalSummary, billNo, currentSummary };
}
