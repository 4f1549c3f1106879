import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import type { User } from './user.ts';

/** The port of receipt printers. */
const PORT = 9100;

/**
 * A receipt printer in the shop's network. Tests run side by side, in several checkouts too, so each has a printer at an
 * address of its own: loopback has millions of them.
 */
export class ReceiptPrinter {
  /** The tickets that have come out, as they were sent. */
  readonly tickets: Buffer[] = [];
  readonly host = `127.${randomInt(1, 255)}.${randomInt(256)}.${randomInt(1, 255)}`;
  private readonly server: Server;

  private constructor() {
    this.server = createServer((socket) => {
      const parts: Buffer[] = [];
      socket.on('data', (part) => parts.push(part)).on('end', () => this.tickets.push(Buffer.concat(parts)));
    });
  }

  static async start(): Promise<ReceiptPrinter> {
    const printer = new ReceiptPrinter();
    await once(printer.server.listen(PORT, printer.host), 'listening');
    return printer;
  }

  /** Makes it the printer of the user's till. */
  async connect(user: User): Promise<void> {
    await user.ask('saveDevicePreferences', {
      printer: {
        transport: 'tcp_escpos',
        networkHost: this.host,
        printerName: '',
        paperWidthMm: 80,
        silentPrint: true,
      },
      scanner: { mode: 'keyboard_wedge', suffixKey: 'Enter', prefix: '' },
    });
  }

  close(): void {
    this.server.close();
  }
}
