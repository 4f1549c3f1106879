import { join } from 'node:path';
import type { DraftOperations } from '@marwinto/shared/bridge';
import { z } from 'zod';
import { DraftFiles, type DraftOwner } from '../drafts/index.ts';
import { SessionChangedError } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import { idSchema, textSchema } from './inputs.ts';
import type { Served } from './operation.ts';

export function draftOperations(
  session: Pick<DesktopSession, 'snapshot'>,
  directory: string,
): Served<DraftOperations> {
  const files = new DraftFiles(join(directory, 'drafts'));

  /** A form that was left with its shop must not write into the next one's. */
  function ownerOf(shopId: string, form: string): DraftOwner {
    const snapshot = session.snapshot();
    if (snapshot?.shopId !== shopId) throw new SessionChangedError();
    const { tenantId, userId } = snapshot;
    return { tenantId, userId, shopId, form };
  }

  return {
    readDraft: {
      input: z.tuple([idSchema, idSchema]),
      serve: async (shopId, form) => await files.read(ownerOf(shopId, form)),
    },
    keepDraft: {
      input: z.tuple([idSchema, idSchema, textSchema, z.boolean()]),
      serve: async (shopId, form, text, isContinued) =>
        await files.keep(ownerOf(shopId, form), text, isContinued),
    },
  };
}
