import { z } from 'zod';
import type { DocKind } from '../documents.ts';
import type { PrinterPreferences } from '../settings.ts';
import { docKindSchema } from './documents.ts';
import { billNoSchema } from './inputs.ts';
import { byShell } from './row.ts';

/** The printer's own check follows when it is saved; a test page prints what is on the screen. */
const printerSchema = z.custom<PrinterPreferences>(
  (printer) => typeof printer === 'object' && printer !== null,
);

export const PRINT_OPERATIONS = {
  printDocumentTicket: byShell<(docKind: DocKind, billNo: string) => { readonly title: string }>(
    z.tuple([docKindSchema, billNoSchema]),
  ),
  /** Prints with the given preferences, saved or not. */
  printTestPage: byShell<(input: { readonly printer: PrinterPreferences }) => { readonly title: string }>(
    z.tuple([z.object({ printer: printerSchema })]),
  ),
};
