import { describe, expect, it } from 'vitest';
import {
  type PrinterQueue,
  resolveWindowsRawPrinterTarget,
  sortPrintersForSelection,
} from './windows-printers.ts';

const usb = { port: 'USB001' };
const thermal: PrinterQueue = { name: 'XP-80C', driver: 'XP-80C', ...usb };
const dotMatrix: PrinterQueue = { name: 'EPSON LQ-630K', ...usb };
const unknown: PrinterQueue = { name: '前台', ...usb };
const pdf: PrinterQueue = { name: 'Microsoft Print to PDF', port: 'PORTPROMPT:' };
const copy: PrinterQueue = { name: 'XP-80C（副本 1）', port: 'USB002' };

describe('the queue for a ticket', () => {
  it.each<[string, readonly PrinterQueue[], string, 'escpos' | 'escp2', string]>([
    ['the requested one', [thermal, copy], ' XP-80C ', 'escpos', 'XP-80C exact_online'],
    ['even a virtual one', [pdf], pdf.name, 'escpos', 'Microsoft Print to PDF exact_online'],
    [
      'its copy when it is off',
      [{ ...thermal, offline: true }, copy],
      'XP-80C',
      'escpos',
      'XP-80C（副本 1） same_printer_online_fallback',
    ],
    [
      'one with the same driver',
      [
        { ...thermal, paused: true },
        { ...unknown, driver: 'xp-80c ' },
      ],
      'XP-80C',
      'escpos',
      '前台 same_printer_online_fallback',
    ],
    ['a copy of one that is gone', [copy], 'xp-80c', 'escpos', 'XP-80C（副本 1） base_name_online_fallback'],
    ['the one of its kind', [unknown, dotMatrix, thermal], '', 'escpos', 'XP-80C auto_detected_by_kind'],
    [
      'the only one that is plugged in',
      [unknown, { name: '后台', port: 'IP_1' }],
      '',
      'escp2',
      '前台 auto_detected_single_physical',
    ],
    [
      'none when it is off',
      [{ ...thermal, offline: true, paused: true }],
      'XP-80C',
      'escpos',
      '打印机「XP-80C」当前处于脱机状态，且未找到在线的同型号队列，请检查 USB 连接或电源',
    ],
    [
      'none when it is unknown',
      [thermal],
      '收银',
      'escpos',
      '未找到打印机「收银」，请检查 USB 连接或在设置中改为自动检测',
    ],
    [
      'none of several',
      [
        { name: 'B', ...usb },
        { name: 'A', ...usb },
      ],
      '',
      'escpos',
      '检测到多台在线本机打印机，请在设置中手动指定一台：A、B',
    ],
    ['none of another kind', [thermal, pdf], '', 'escp2', '未检测到在线的针式打印机，请检查 USB 连接后重试'],
    [
      'none that is off',
      [{ ...thermal, paused: true }],
      '',
      'escpos',
      '未检测到在线的热敏打印机，但检测到「XP-80C」处于已暂停状态，请检查 USB 连接与电源',
    ],
  ])('is %s', (_, printers, requestedName, deviceKind, choice) => {
    const target = resolveWindowsRawPrinterTarget(printers, { requestedName, deviceKind });
    expect(target.ok ? `${target.printer.name} ${target.reason}` : target.error).toBe(choice);
  });
});

describe('the printers of a computer', () => {
  it('stand in the order in which they are worth choosing', () => {
    const busy = { ...thermal, name: 'busy', jobs: 3 };
    const network: PrinterQueue = { name: 'network', port: 'IP_1' };
    const off = { ...thermal, name: 'off', offline: true };
    const chosen: PrinterQueue = { ...busy, name: 'default', isDefault: true };
    const names = sortPrintersForSelection([pdf, off, network, busy, thermal, chosen]).map(
      ({ name }) => name,
    );
    expect(names).toEqual(['default', 'XP-80C', 'busy', 'network', 'off', pdf.name]);
  });
});
