import type { SpoolerCall, SpoolerQueue } from '@marwinto/desktop-host/spooler';

type State = Pick<SpoolerQueue, 'status' | 'attributes'>;

const PAUSED = 0x1;
const OFFLINE = 0x80;
const WORKS_OFFLINE = 0x400;

/** The first that holds is what the user should see to; `ERR_PRINTER_STATUS` stands for any other fault. */
const FAULTS: readonly (readonly [bits: number, code: string])[] = [
  [PAUSED, 'ERR_PRINTER_PAUSED'],
  [0x10, 'ERR_PRINTER_PAPER_OUT'],
  [0x8, 'ERR_PRINTER_PAPER_JAM'],
  [0x40_0000, 'ERR_PRINTER_DOOR_OPEN'],
  // An error, a queue that is being deleted, trouble with the paper, not available, the user is asked for.
  [0x2 | 0x4 | 0x40 | 0x1000 | 0x10_0000, 'ERR_PRINTER_STATUS'],
];

export function stateOfQueue({ status, attributes }: State): {
  readonly offline: boolean;
  readonly paused: boolean;
} {
  return {
    offline: (status & OFFLINE) !== 0 || (attributes & WORKS_OFFLINE) !== 0,
    paused: (status & PAUSED) !== 0,
  };
}

/** Why a ticket sent now would only wait in the queue, with the state as Windows numbers it. */
export function faultOfQueue(queue: State): string | undefined {
  const state = `0x${queue.status.toString(16)}`;
  if (stateOfQueue(queue).offline) return `ERR_PRINTER_OFFLINE:${state}`;
  const [, code] = FAULTS.find(([bits]) => (queue.status & bits) !== 0) ?? [];
  return code && `${code}:${state}`;
}

const REFUSALS: Readonly<Record<SpoolerCall, string>> = {
  EnumPrinters: 'ERR_ENUM_PRINTERS',
  OpenPrinter: 'ERR_OPEN_PRINTER',
  GetPrinter: 'ERR_OPEN_PRINTER',
  StartDocPrinter: 'ERR_START_DOC',
  StartPagePrinter: 'ERR_START_PAGE',
  WritePrinter: 'ERR_WRITE_PRINTER',
  EndDocPrinter: 'ERR_WRITE_PRINTER',
};

export function codeOfRefusal(call: SpoolerCall): string {
  return REFUSALS[call];
}
