import { existsSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import {
  DEFAULT_DESKTOP_DEVICE_PREFERENCES,
  readDevicePreferences,
  resolveDesktopPrinterDeviceKind,
  writeDevicePreferences,
} from './device-preferences.ts';

const root = mkdtempSync(join(tmpdir(), 'preferences-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const defaults = {
  printer: { transport: 'system_queue', printerName: '', paperWidthMm: 80, silentPrint: false },
  scanner: { mode: 'keyboard_wedge', suffixKey: 'Enter', prefix: '' },
};

describe('reading', () => {
  const stored = (text: string) => {
    writeFileSync(join(root, 'device-preferences.json'), text);
    return readDevicePreferences(root);
  };

  it('gives the defaults for what is missing or damaged', () => {
    expect(readDevicePreferences(join(root, 'none'))).toEqual(defaults);
    expect(existsSync(join(root, 'none'))).toBe(false);
    expect([stored('{'), stored('null'), DEFAULT_DESKTOP_DEVICE_PREFERENCES]).toEqual(
      Array(3).fill(defaults),
    );
    const printer = { transport: 'tcp_escpos', networkHost: 'printer', paperWidthMm: 76, printerName: 5 };
    expect(stored(JSON.stringify({ printer, scanner: { mode: 'x', prefix: 'p'.repeat(40) } }))).toEqual({
      printer: { ...defaults.printer, transport: 'tcp_escpos', networkHost: 'printer' },
      scanner: { ...defaults.scanner, prefix: 'p'.repeat(32) },
    });
  });
});

describe('writing', () => {
  const directory = join(root, 'new', 'folder');

  it('replaces the whole record', () => {
    writeDevicePreferences(directory, { printer: { transport: 'tcp_escp2', networkHost: ' 192.168.1.9 ' } });
    expect(readDevicePreferences(directory).printer).toMatchObject({ networkHost: '192.168.1.9' });
    const next = writeDevicePreferences(directory, { scanner: { suffixKey: 'Tab' } });
    expect(next).toEqual({ ...defaults, scanner: { ...defaults.scanner, suffixKey: 'Tab' } });
    expect(readDevicePreferences(directory)).toEqual(next);
    expect(readdirSync(directory)).toEqual(['device-preferences.json']);
    if (process.platform !== 'win32') {
      expect(statSync(join(directory, 'device-preferences.json')).mode & 0o077).toBe(0);
    }
  });

  it.each<[unknown, string]>([
    [null, '本机设备偏好参数无效'],
    [{ printer: { transport: 'usb' } }, '打印机传输方式无效'],
    [{ printer: { transport: 'tcp_escpos' } }, '请输入网口打印机的 IPv4 地址'],
    [{ printer: { transport: 'tcp_escp2', networkHost: '192.168.01.1' } }, '请输入网口打印机的 IPv4 地址'],
    [{ printer: { printerName: `${'x'.repeat(120)} ` } }, '打印机名称长度无效'],
    [{ printer: { paperWidthMm: '80' } }, '纸张宽度仅支持 58mm 或 80mm'],
    [{ printer: { silentPrint: 1 } }, '静默打印开关无效'],
    [{ scanner: { mode: 'camera' } }, '扫码枪模式无效'],
    [{ scanner: { suffixKey: 'Space' } }, '扫码枪结束符无效'],
    [{ scanner: { prefix: 'p'.repeat(33) } }, '扫码枪前缀长度无效'],
  ])('refuses %j', (next, message) => {
    const before = readDevicePreferences(directory);
    expect(() => writeDevicePreferences(directory, next)).toThrow(message);
    expect(readDevicePreferences(directory)).toEqual(before);
  });
});

it('knows a dot-matrix printer by its transport', () => {
  const kinds = (['win_raw_escp2', 'tcp_escp2', 'system_queue'] as const).map((transport) =>
    resolveDesktopPrinterDeviceKind({ transport }),
  );
  expect(kinds).toEqual(['escp2', 'escp2', 'escpos']);
});
