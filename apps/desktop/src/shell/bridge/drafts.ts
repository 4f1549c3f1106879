/*
 * Keeps the text of unfinished forms under the drafts directory, separately by tenant, user, shop
 * and form. Reading and keeping both pass through ownerOf first, which holds the page's shop
 * against that of the session.
 */
import { join } from 'node:path';
import type { DRAFT_OPERATIONS } from '@marwinto/shared/bridge';
import { DraftFiles, type DraftOwner } from '../drafts/index.ts';
import { SessionChangedError } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { FamilyServices } from './family.ts';

export function draftServices(session: Pick<DesktopSession, 'snapshot'>, directory: string) {
  const files = new DraftFiles(join(directory, 'drafts'));

  /** A form that was left with its shop must not write into the next one's. */
  function ownerOf(shopId: string, form: string): DraftOwner {
    const snapshot = session.snapshot();
    // Without a session the left side is undefined, so this refuses a signed-out page as well.
    if (snapshot?.shopId !== shopId) throw new SessionChangedError();
    // Tenant and user come from the session; the page names only shop and form.
    const { tenantId, userId } = snapshot;
    return { tenantId, userId, shopId, form };
  }

  return {
    readDraft: async (shopId, form) => await files.read(ownerOf(shopId, form)),
    keepDraft: async (shopId, form, text, isContinued) =>
      await files.keep(ownerOf(shopId, form), text, isContinued),
  } satisfies FamilyServices<typeof DRAFT_OPERATIONS>;
}
