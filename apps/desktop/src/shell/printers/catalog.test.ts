import { describe, expect, it } from 'vitest';
import { type PrinterLists, readSystemPrinterCatalog } from './catalog.ts';

const queue = (name: string, state = {}) => ({ name, port: 'USB001', driver: 'EPSON LQ', jobs: 0, ...state });

const read = (lists: Partial<PrinterLists>) =>
  readSystemPrinterCatalog({
    listSystemPrinters: async () => [],
    listWindowsPrinters: async () => [],
    ...lists,
  });

describe('the printers of a computer', () => {
  it('are offered with the usable ones first, and the twin that stands in for one that is off', async () => {
    const { systemPrinters, systemPrinterDetails, rawPrinterAutoTargets } = await read({
      listSystemPrinters: async () => [
        { name: 'Microsoft Print to PDF', isDefault: false },
        { name: ' EPSON LQ-630 ', isDefault: true },
        { name: ' ', isDefault: false },
      ],
      listWindowsPrinters: async () => [
        queue('EPSON LQ-630', { offline: true }),
        queue('EPSON LQ-630（副本 1）', { port: 'USB002', jobs: Number.NaN }),
      ],
    });
    expect(systemPrinters).toEqual(['EPSON LQ-630（副本 1）', 'EPSON LQ-630', 'Microsoft Print to PDF']);
    expect(systemPrinterDetails).toEqual([
      {
        ...queue('EPSON LQ-630（副本 1）', { port: 'USB002' }),
        offline: false,
        paused: false,
        virtual: false,
        deviceKind: 'escp2',
      },
      {
        ...queue('EPSON LQ-630'),
        isDefault: true,
        offline: true,
        paused: false,
        virtual: false,
        deviceKind: 'escp2',
        onlineFallbackName: 'EPSON LQ-630（副本 1）',
        onlineFallbackPort: 'USB002',
      },
      { name: 'Microsoft Print to PDF', virtual: true },
    ]);
    expect(rawPrinterAutoTargets).toMatchObject({
      escp2: { ok: true, printerName: 'EPSON LQ-630（副本 1）', port: 'USB002' },
      escpos: { ok: false, error: expect.stringContaining('热敏打印机') },
    });
  });

  it('are those that can be listed', async () => {
    const fail = () => Promise.reject(new Error('no program'));
    expect(await read({ listSystemPrinters: fail, listWindowsPrinters: fail })).toEqual({
      systemPrinters: [],
      systemPrinterDetails: [],
    });
    const { systemPrinters } = await read({
      listSystemPrinters: async () => [{ name: 'XP-80', isDefault: true }],
      listWindowsPrinters: fail,
    });
    expect(systemPrinters).toEqual(['XP-80']);
  });
});
