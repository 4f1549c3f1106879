/*
 * Checks the printer rules as plain functions against a shared list of printers, without rendering
 * a page. The exact texts are compared, so a change of wording in printers.ts has to be made here
 * too.
 */
import type { SystemPrinterDetail } from '@marwinto/shared/bridge';
import { expect, it } from 'vitest';
import { resolveSettingsValues, type SettingsValues } from '../settings-values.ts';
import { PRINTERS, VIEW } from '../testing/settings.ts';
import { advisePrinter, choosePrinter, formatPrinterOptionLabel, sortByLikeliness } from './printers.ts';

const { device } = resolveSettingsValues(VIEW, {});
/**
 * Yields the text alone: undefined means that no advice was given, and the printer in instead is
 * not compared.
 */
const advise = (changes: Partial<SettingsValues['device']>, view = VIEW) =>
  advisePrinter({ ...device, ...changes }, view)?.text;

it('names a printer with its state', () => {
  const [, twin, off, virtual] = PRINTERS as readonly [unknown, ...SystemPrinterDetail[]];
  expect(
    [twin, off, virtual, { name: 'XP-80', virtual: false }].map(
      (one) => one && formatPrinterOptionLabel(one),
    ),
  ).toEqual([
    'XP-80C (副本 1)（在线 · USB002）',
    'XP-80C（脱机 · USB001 · 3个待打印）',
    'Microsoft Print to PDF（虚拟打印机 · PORTPROMPT:）',
    'XP-80（在线）',
  ]);
});

it('offers what prints receipts before the printer of the office', () => {
  // Only the copy is both ready and of a known kind, so it moves up. The other three tie and keep
  // the order of the list.
  expect(sortByLikeliness(PRINTERS).map(({ name }) => name)).toEqual([
    'XP-80C (副本 1)',
    'HP LaserJet P1106',
    'XP-80C',
    'Microsoft Print to PDF',
  ]);
});

it('speaks to a printer as it understands it', () => {
  const transportOf = (printer: Partial<SystemPrinterDetail>) =>
    choosePrinter({ name: 'P', virtual: false, ...printer }).transport;
  // A count of 0 jobs is enough for the raw way; what matters is that the count is there.
  expect(transportOf({ deviceKind: 'escp2', jobs: 0 })).toBe('win_raw_escp2');
  // On other systems than Windows only the printer's name is known.
  expect(transportOf({ deviceKind: 'escpos' })).toBe('system_queue');
  // The reverse case: the count is known, but the kind that would complete the transport's name is
  // not.
  expect(transportOf({ jobs: 0 })).toBe('system_queue');
  const narrow: SystemPrinterDetail = { name: 'POS-58', deviceKind: 'escpos', virtual: false };
  // The width is read from the name even though this printer, having no job count, is given
  // system_queue.
  expect(choosePrinter(narrow)).toMatchObject({ paperWidthMm: 58 });
});

it('says what is wrong with the choice before a receipt is missing', () => {
  expect(advise({})).toBe('这台电脑上有「XP-80C (副本 1)」，用它打印小票吗？');
  expect(advise({ printerName: 'XP-80C' })).toBe('XP-80C 脱机了，同型号的「XP-80C (副本 1)」在线。');
  expect(advise({ printerName: 'GP-58' })).toContain('没有找到「GP-58」');
  // This text comes from the catalog's automatic target for escp2; advisePrinter only passes it
  // on.
  expect(advise({ transport: 'win_raw_escp2' })).toContain('未检测到在线的针式打印机');
  expect(advise({ transport: 'win_raw_escpos' })).toBeUndefined();
  expect(advise({ transport: 'tcp_escpos' })).toBeUndefined();
  expect(advise({}, { ...VIEW, systemPrinterDetails: [] })).toContain('还没有打印机');
});
