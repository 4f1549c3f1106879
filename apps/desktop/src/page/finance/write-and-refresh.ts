import type { FinanceReceipt } from '@marwinto/shared/bridge';
import { formatDesktopFriendlyError } from '../controls/index.ts';

export interface FinanceWrite {
  readonly write: () => Promise<FinanceReceipt>;
  readonly success: string | ((receipt: FinanceReceipt) => string);
  readonly refresh: () => Promise<void>;
  readonly resetForm: () => void;
  readonly setStatus: (status: string) => void;
  readonly setRefreshError: (error: string) => void;
}

/**
 * Writes, then reads the lists again, and answers whether they could be read. What is written stands: a list that
 * can't be read must not look like a bill that wasn't saved.
 */
export async function executeFinanceWriteAndRefresh(work: FinanceWrite): Promise<boolean> {
  const { write, success, refresh, resetForm, setStatus, setRefreshError } = work;
  const receipt = await write();
  resetForm();
  setStatus(typeof success === 'string' ? success : success(receipt));
  setRefreshError('');
  try {
    await refresh();
    return true;
  } catch (cause) {
    const reason = formatDesktopFriendlyError(cause, '请稍后重试');
    setRefreshError(`单据已经保存，列表暂未更新。${reason}，请点「重新刷新列表」，不要重复开单。`);
    return false;
  }
}
