import type { Session } from '../browser/protocol.ts';
import { type FrameCalls, type FrameMessage, frameScript } from './frame-script.ts';

const BINDING = 'windowFrame';

/** The host's end of the window's own script. */
export class Frame {
  private readonly session: Session;
  private document: number | undefined;

  constructor(session: Session) {
    this.session = session;
  }

  async install(receive: (message: FrameMessage) => void): Promise<void> {
    this.session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return;
      const message: FrameMessage = JSON.parse(payload);
      if (message[0] === 'opened') this.document = executionContextId;
      receive(message);
    });
    await Promise.all([
      this.session.send('Runtime.addBinding', { name: BINDING, executionContextName: BINDING }),
      this.session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: frameScript(BINDING),
        worldName: BINDING,
      }),
    ]);
  }

  async call<N extends keyof FrameCalls>(name: N, ...args: Parameters<FrameCalls[N]>): Promise<unknown> {
    return await this.evaluate(`${name}(${args.map((value) => JSON.stringify(value)).join()})`);
  }

  /** Evaluates in the window's own world, where the page's variables are out of reach. */
  async evaluate(expression: string): Promise<unknown> {
    if (this.document === undefined) throw new Error('The window shows no page yet');
    return await this.session.evaluate(expression, this.document);
  }
}
