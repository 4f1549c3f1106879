import { expect, it } from 'vitest';
import { faultOfQueue, stateOfQueue } from './queue-state.ts';

it.each([
  [{ status: 0, attributes: 0x40 }, undefined],
  // Busy with another ticket.
  [{ status: 0x400, attributes: 0 }, undefined],
  [{ status: 0x80, attributes: 0 }, 'ERR_PRINTER_OFFLINE:0x80'],
  [{ status: 0, attributes: 0x400 }, 'ERR_PRINTER_OFFLINE:0x0'],
  [{ status: 0x1, attributes: 0 }, 'ERR_PRINTER_PAUSED:0x1'],
  [{ status: 0x12, attributes: 0 }, 'ERR_PRINTER_PAPER_OUT:0x12'],
  [{ status: 0x8, attributes: 0 }, 'ERR_PRINTER_PAPER_JAM:0x8'],
  [{ status: 0x400000, attributes: 0 }, 'ERR_PRINTER_DOOR_OPEN:0x400000'],
  [{ status: 0x2, attributes: 0 }, 'ERR_PRINTER_STATUS:0x2'],
])('%o is %s', (state, fault) => {
  const queue = { name: '前台', port: 'USB001', driver: 'XP-80C', jobs: 0, ...state };
  expect(faultOfQueue(queue)).toBe(fault);
  expect(stateOfQueue(queue)).toEqual({
    offline: fault?.includes('OFFLINE') ?? false,
    paused: fault?.includes('PAUSED') ?? false,
  });
});
