import { account } from '../account.ts';
import type { Confirm, ConfirmationRequest } from '../controls/index.ts';

export const LEFT_BEHIND = '还有单据未上传，只有本人在本机重新登录该门店后才会补传';

/** Asks before unsent bills are left here: only the same user, signed in to this shop again, can upload them. */
export async function mayLeaveShop(
  confirm: Confirm | null,
  question: Omit<ConfirmationRequest, 'description'>,
): Promise<boolean> {
  try {
    await account.assertNoPendingChanges();
    return true;
  } catch {
    // The login may have ended meanwhile, and before the first password is set nothing can have been written.
    const session = await account.currentSession();
    if (!session || session.needsPasswordSetup) return true;
    return (await confirm?.({ ...question, description: `${LEFT_BEHIND}，仍要继续吗？` })) === true;
  }
}
