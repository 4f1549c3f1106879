import { connect, isIPv4 } from 'node:net';
import type { PrinterPreferences } from '@marwinto/shared/bridge';

const RAW_PRINT_PORT = 9100;
const INACTIVITY_LIMIT_MS = 10_000;
const SILENCE_LIMIT_MS = 120_000;

export async function printNetworkTicket(
  bytes: Uint8Array,
  { networkHost = '' }: Pick<PrinterPreferences, 'networkHost'>,
  inactivityLimitMs = INACTIVITY_LIMIT_MS,
): Promise<void> {
  if (!isIPv4(networkHost)) throw new Error('打印机地址无效');
  await sendPrinterBytes(networkHost, bytes, inactivityLimitMs);
}

/** Settles when the system has taken all bytes. Whether they reach the paper, no such printer tells. */
function sendPrinterBytes(host: string, bytes: Uint8Array, inactivityLimitMs: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const socket = connect(RAW_PRINT_PORT, host);
    socket.setTimeout(inactivityLimitMs, () => socket.destroy(new Error('打印机连接超时')));
    socket.on('error', (error: NodeJS.ErrnoException) => reject(error.code ? explain(error) : error));
    socket.on('close', () => reject(new Error('打印机提前断开了连接')));
    // A printer with little memory takes the end of the ticket when it has printed the beginning, and tells its status
    // on the way. Would that find the connection closed, the system would throw away what is still to be sent.
    socket.resume();
    socket.on('finish', () => {
      resolve();
      socket.setTimeout(SILENCE_LIMIT_MS).unref();
    });
    socket.end(bytes);
  });
}

/** The system's words tell of a network, and the cashier would look for the fault in the wrong place. */
function explain(error: Error): Error {
  return Object.assign(error, { userMessage: '连接不上打印机，请检查它的电源、网线和地址' });
}
