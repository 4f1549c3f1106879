import { randomUUID } from 'node:crypto';
import { deflateRawSync } from 'node:zlib';
import type { Session } from '../browser/protocol.ts';
import { type HostMessage, installBridge, type PageMessage } from './bridge-script.ts';

export type Handler = (...args: readonly unknown[]) => unknown;

const BINDING = 'desktopBridge';
/** On its way each character costs the browser more than packing it does here. */
const PACKED_FROM = 16_384;

/** The application's end of the page's `window.desktop`. */
export class Bridge {
  private readonly session: Session;
  private readonly key = randomUUID();
  private readonly handlers = new Map<string, Handler>();
  private document: number | undefined;

  constructor(session: Session) {
    this.session = session;
  }

  async install(): Promise<void> {
    this.session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING) this.receive(JSON.parse(payload), executionContextId);
    });
    await Promise.all([
      this.session.send('Runtime.addBinding', { name: BINDING }),
      this.session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `'use strict'; (${installBridge})(${JSON.stringify(BINDING)}, ${JSON.stringify(this.key)});`,
      }),
    ]);
  }

  handle(channel: string, handler: Handler): void {
    this.handlers.set(channel, handler);
  }

  send(event: string, payload: unknown): void {
    if (this.document !== undefined) this.post(this.document, ['event', event, payload]);
  }

  private receive([id, channel, args]: PageMessage, document: number): void {
    if (channel === '') {
      this.document = document;
      return;
    }
    if (id === null) {
      this.run(channel, args).catch((error: unknown) => console.error(`${channel}:`, error));
      return;
    }
    this.run(channel, args)
      .then((value) => this.post(document, ['answer', id, value]))
      .catch((error: unknown) => {
        this.post(document, ['failure', id, error instanceof Error ? error.message : String(error)]);
      });
  }

  private async run(channel: string, args: readonly unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers "${channel}"`);
    return await handler(...args);
  }

  private post(document: number, message: HostMessage): void {
    const text = JSON.stringify(message);
    const isPacked = text.length >= PACKED_FROM;
    this.session
      .send('Runtime.callFunctionOn', {
        functionDeclaration: `(...message) => ${BINDING}(...message)`,
        // Sent as a text argument: inside an expression, the browser would have to compile a whole catalogue.
        arguments: [
          { value: this.key },
          { value: isPacked ? deflateRawSync(text, { level: 3 }).toString('base64') : text },
          { value: isPacked },
        ],
        executionContextId: document,
      })
      // The document that asked has been left meanwhile: nobody waits for this any more.
      .catch(() => undefined);
  }
}
