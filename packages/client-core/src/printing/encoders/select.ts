/*
 * Picks the encoder by the kind of printer. Only 'escp2' leads to the dot-matrix encoder, so a
 * config without a kind gets ESC/POS. The paper size matters only there, as the dot-matrix page
 * has fixed columns, margin and lines.
 */
import type { PrintCommand } from '../commands.ts';
import { encodeEscP2Commands } from './escp2.ts';
import { ESCP2_LEFT_MARGIN_COLUMNS, ESCP2_PAGE_COLUMNS, ESCP2_PAGE_LINES } from './escp2-page.ts';
import { encodeCommands } from './escpos.ts';

export type PrinterDeviceKind = 'escpos' | 'escp2';

export interface PrinterConfig {
  readonly deviceKind?: PrinterDeviceKind;
  readonly textEncoding?: string;
}

/** The bytes of a ticket in the language of the printer. */
export function encodeForConfig(
  commands: readonly PrintCommand[],
  { deviceKind, textEncoding }: PrinterConfig,
  paperSize: string,
): Uint8Array {
  if (deviceKind !== 'escp2') return encodeCommands(commands, { paperSize, textEncoding });
  return encodeEscP2Commands(commands, {
    columns: ESCP2_PAGE_COLUMNS,
    leftMarginColumns: ESCP2_LEFT_MARGIN_COLUMNS,
    pageLines: ESCP2_PAGE_LINES,
    textEncoding,
  });
}
