import {
  type CommandAttemptConflictInfo,
  parseCommandAttemptConflictMessage,
} from '@marwinto/shared/documents';
import { use } from 'react';
import { Button, ConfirmationContext, confirmClear, Notice } from '../controls/index.ts';

/** The bill that stands when a write has failed because its form was booked before with other content. */
export function commandConflictOf(cause: unknown): CommandAttemptConflictInfo | undefined {
  const message = cause instanceof Error ? cause.message : String(cause);
  return parseCommandAttemptConflictMessage(
    message.replace(/^Error invoking remote method '[^']*': Error:\s*/, ''),
  );
}

export interface CommandConflictNoticeProps {
  readonly conflict: CommandAttemptConflictInfo | undefined;
  readonly busy: boolean;
  /** Clears the form. */
  readonly onReset: () => void;
  /** Submits the form once more, as a bill of its own. */
  readonly onCreateNew: () => void;
}

export function CommandConflictNotice({ conflict, busy, onReset, onCreateNew }: CommandConflictNoticeProps) {
  const confirm = use(ConfirmationContext);
  if (!conflict) return null;
  const { originalSummary, billNo, currentSummary } = conflict;

  async function reset(): Promise<void> {
    const description = `将清空现在填写的${currentSummary}。已记好的原单 ${billNo} 会保留。`;
    if (await confirm?.(confirmClear('当前填写内容', description))) onReset();
  }

  return (
    <Notice tone="warning">
      <p>
        {`刚才那笔${originalSummary}（单号 ${billNo}）其实已经记好了；您现在改成了${currentSummary}，为免重复暂未保存。`}
      </p>
      <Button size="sm" disabled={busy} onClick={reset}>
        不记了，清空重填
      </Button>
      <Button variant="primary" size="sm" disabled={busy} onClick={onCreateNew}>
        保留原单，再新记这笔
      </Button>
    </Notice>
  );
}
