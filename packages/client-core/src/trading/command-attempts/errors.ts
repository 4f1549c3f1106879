import {
  ATTEMPT_OPEN,
  type CommandAttemptConflictInfo,
  formatCommandAttemptConflictMessage,
} from '@marwinto/shared/documents';

/** The form was sent with other content before. */
export class CommandAttemptConflict extends Error implements CommandAttemptConflictInfo {
  readonly billNo: string;
  readonly originalSummary: string;
  readonly currentSummary: string;

  constructor(message: string, conflict: CommandAttemptConflictInfo) {
    super(message);
    this.billNo = conflict.billNo;
    this.originalSummary = conflict.originalSummary;
    this.currentSummary = conflict.currentSummary;
  }
}

/** The form was changed after it had been booked. The page reads the message back, so its text is fixed. */
export class CommandAttemptConflictError extends CommandAttemptConflict {
  override readonly name = 'CommandAttemptConflictError';
  readonly code = 'COMMAND_ATTEMPT_CONFLICT';

  constructor(conflict: CommandAttemptConflictInfo) {
    super(formatCommandAttemptConflictMessage(conflict), conflict);
  }
}

/** The form was changed while it isn't known yet whether it has been booked. */
export class CommandAttemptPendingConflictError extends CommandAttemptConflict {
  override readonly name = 'CommandAttemptPendingConflictError';
  readonly code = 'COMMAND_ATTEMPT_PENDING_CONFLICT';

  constructor(conflict: CommandAttemptConflictInfo) {
    const { originalSummary, billNo } = conflict;
    super(
      `刚才那笔${originalSummary}（单号 ${billNo}）${ATTEMPT_OPEN}，请先点页面最上面的黄色提示条查一下有没有成功，再决定要不要修改。`,
      conflict,
    );
  }
}
