import { account } from '../account.ts';
import type { Confirm, ConfirmationRequest } from '../controls/index.ts';

export const LEFT_BEHIND = '还有单据未上传，只有本人在本机重新登录该门店后才会补传';

/** What stays on this device is uploaded only when the same person signs in to the same shop here again. */
export async function mayLeaveShop(
  confirm: Confirm | null,
  question: Omit<ConfirmationRequest, 'description'>,
): Promise<boolean> {
  try {
    await account.assertNoPendingChanges();
    return true;
  } catch {
    // It may have ended by itself meanwhile; and before the first password is set nobody has written anything.
    const session = await account.currentSession();
    if (!session || session.needsPasswordSetup) return true;
    return (await confirm?.({ ...question, description: `${LEFT_BEHIND}，仍要继续吗？` })) === true;
  }
}
