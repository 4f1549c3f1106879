import { z } from 'zod';
import { idSchema, textSchema } from './inputs.ts';
import { byShell } from './row.ts';

export const DRAFT_OPERATIONS = {
  readDraft: byShell<(shopId: string, form: string) => string>(z.tuple([idSchema, idSchema])),
  /** A continued text is added to what was kept before. */
  keepDraft: byShell<(shopId: string, form: string, text: string, isContinued: boolean) => void>(
    z.tuple([idSchema, idSchema, textSchema, z.boolean()]),
  ),
};
