import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';

/** The commands of the debugging protocol that the host uses: what goes out, what comes back. */
export interface Commands {
  'Browser.close': [Empty, Empty];
  'Browser.getWindowForTarget': [
    { readonly targetId: string },
    { readonly windowId: number; readonly bounds: WindowBounds },
  ];
  'Browser.setWindowBounds': [{ readonly windowId: number; readonly bounds: Partial<WindowBounds> }, Empty];
  'Emulation.getScreenInfos': [Empty, { readonly screenInfos: readonly ScreenInfo[] }];
  'Emulation.setDefaultBackgroundColorOverride': [
    { readonly color: { readonly r: number; readonly g: number; readonly b: number } },
    Empty,
  ];
  'Emulation.setDeviceMetricsOverride': [
    {
      readonly width: number;
      readonly height: number;
      readonly deviceScaleFactor: number;
      readonly mobile: boolean;
    },
    Empty,
  ];
  'Emulation.setScriptExecutionDisabled': [{ readonly value: boolean }, Empty];
  'Fetch.continueRequest': [{ readonly requestId: string }, Empty];
  'Fetch.enable': [Empty, Empty];
  'Fetch.failRequest': [{ readonly requestId: string; readonly errorReason: 'BlockedByClient' }, Empty];
  'Fetch.fulfillRequest': [
    {
      readonly requestId: string;
      readonly responseCode: number;
      readonly responseHeaders?: readonly { readonly name: string; readonly value: string }[];
      readonly body?: string;
    },
    Empty,
  ];
  'Input.dispatchKeyEvent': [
    { readonly type: 'rawKeyDown' | 'keyUp'; readonly commands?: readonly string[] },
    Empty,
  ];
  'Page.addScriptToEvaluateOnNewDocument': [{ readonly source: string; readonly worldName?: string }, Empty];
  'Page.captureScreenshot': [
    {
      readonly clip: {
        readonly x: number;
        readonly y: number;
        readonly width: number;
        readonly height: number;
        readonly scale: number;
      };
      readonly captureBeyondViewport: boolean;
    },
    { readonly data: string },
  ];
  'Page.enable': [Empty, Empty];
  'Page.handleJavaScriptDialog': [{ readonly accept: boolean }, Empty];
  'Page.navigate': [{ readonly url: string }, { readonly errorText?: string }];
  'Page.printToPDF': [
    {
      readonly paperWidth: number;
      readonly paperHeight: number;
      readonly marginTop: number;
      readonly marginBottom: number;
      readonly marginLeft: number;
      readonly marginRight: number;
      readonly printBackground: boolean;
    },
    { readonly data: string },
  ];
  'Page.resetNavigationHistory': [Empty, Empty];
  'Page.setLifecycleEventsEnabled': [{ readonly enabled: boolean }, Empty];
  'Runtime.addBinding': [{ readonly name: string; readonly executionContextName?: string }, Empty];
  'Runtime.enable': [Empty, Empty];
  'Runtime.runIfWaitingForDebugger': [Empty, Empty];
  'Runtime.callFunctionOn': [
    {
      readonly functionDeclaration: string;
      readonly arguments: readonly { readonly value: string | boolean }[];
      readonly executionContextId: number;
    },
    Empty,
  ];
  'Runtime.evaluate': [
    {
      readonly expression: string;
      readonly contextId?: number;
      readonly awaitPromise?: boolean;
      readonly returnByValue?: boolean;
      readonly userGesture?: boolean;
    },
    Evaluation,
  ];
  'Target.activateTarget': [{ readonly targetId: string }, Empty];
  'Target.attachToTarget': [
    { readonly targetId: string; readonly flatten: boolean },
    { readonly sessionId: string },
  ];
  'Target.closeTarget': [{ readonly targetId: string }, Empty];
  'Target.getTargets': [Empty, { readonly targetInfos: readonly TargetInfo[] }];
  'Target.setAutoAttach': [
    { readonly autoAttach: boolean; readonly waitForDebuggerOnStart: boolean; readonly flatten: boolean },
    Empty,
  ];
}

/** The events of the debugging protocol that the host listens to. */
export interface Events {
  'Inspector.targetCrashed': Empty;
  'Fetch.requestPaused': {
    readonly requestId: string;
    readonly resourceType: string;
    readonly request: { readonly url: string; readonly method: string };
  };
  'Page.javascriptDialogOpening': { readonly type: string };
  'Page.lifecycleEvent': { readonly name: string };
  'Page.loadEventFired': Empty;
  'Runtime.bindingCalled': {
    readonly name: string;
    readonly payload: string;
    readonly executionContextId: number;
  };
  'Target.attachedToTarget': { readonly sessionId: string; readonly targetInfo: TargetInfo };
  'Target.detachedFromTarget': { readonly sessionId: string };
}

type Empty = Record<never, never>;

export interface WindowBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

interface ScreenInfo {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly availLeft: number;
  readonly availTop: number;
  readonly availWidth: number;
  readonly availHeight: number;
}

export interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly openerId?: string;
}

interface Evaluation {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?: {
    readonly text: string;
    readonly exception?: { readonly description?: string };
  };
}

interface Message {
  readonly id?: number;
  readonly sessionId?: string;
  readonly method?: keyof Events;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

interface Call {
  readonly method: string;
  readonly sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The window, or the whole browser, went away before it answered. */
export class WindowGoneError extends Error {
  override readonly name = 'WindowGoneError';
}

/** One end of the debugging pipe: JSON messages, each closed by a zero byte. */
export class Connection {
  private readonly output: Writable;
  private readonly calls = new Map<number, Call>();
  private readonly listeners = new Map<string, ((params: never) => void)[]>();
  private lastId = 0;
  private open = true;

  constructor(output: Writable, input: Readable) {
    this.output = output;
    let parts: Buffer[] = [];
    input.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end));
        this.receive(JSON.parse(Buffer.concat(parts).toString()));
        parts = [];
        start = end + 1;
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
    input.on('close', () => this.end());
    // A broken pipe is the end of the browser, which `close` reports.
    input.on('error', () => this.end());
    output.on('error', () => this.end());
    this.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.abandon((call) => call.sessionId === sessionId, 'the window has closed');
    });
  }

  send<M extends keyof Commands>(
    method: M,
    params: Commands[M][0],
    sessionId?: string,
  ): Promise<Commands[M][1]> {
    return new Promise((resolve, reject) => {
      if (!this.open) {
        reject(new WindowGoneError(`${method}: the browser has ended`));
        return;
      }
      this.lastId += 1;
      this.calls.set(this.lastId, { method, sessionId, resolve, reject });
      this.output.write(`${JSON.stringify({ id: this.lastId, method, params, sessionId })}\0`);
    });
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E]) => void, sessionId = ''): void {
    const key = `${sessionId} ${event}`;
    this.listeners.set(key, [...(this.listeners.get(key) ?? []), listener]);
  }

  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true });
    return new Session(this, sessionId, targetId);
  }

  /** Attaches to the page that the browser starts with, which may come a moment after its first answer. */
  async attachToFirstPage(): Promise<Session> {
    for (;;) {
      const { targetInfos } = await this.send('Target.getTargets', {});
      const page = targetInfos.find(({ type }) => type === 'page');
      if (page) return await this.attach(page.targetId);
      await sleep(10);
    }
  }

  private receive(message: Message): void {
    if (message.id !== undefined) {
      this.settle(message.id, message);
      return;
    }
    if (message.method === undefined) return;
    for (const listener of this.listeners.get(`${message.sessionId ?? ''} ${message.method}`) ?? []) {
      listener(message.params as never);
    }
  }

  private settle(id: number, { result, error }: Message): void {
    const call = this.calls.get(id);
    if (!call) return;
    this.calls.delete(id);
    if (error) call.reject(new Error(`${call.method}: ${error.message}`));
    else call.resolve(result);
  }

  private end(): void {
    this.open = false;
    this.abandon(() => true, 'the browser has ended');
  }

  private abandon(isLost: (call: Call) => boolean, reason: string): void {
    for (const [id, call] of this.calls) {
      if (!isLost(call)) continue;
      this.calls.delete(id);
      call.reject(new WindowGoneError(`${call.method}: ${reason}`));
    }
  }
}

/** The protocol as one page speaks it. */
export class Session {
  readonly id: string;
  readonly targetId: string;
  private readonly connection: Connection;

  constructor(connection: Connection, id: string, targetId: string) {
    this.id = id;
    this.targetId = targetId;
    this.connection = connection;
  }

  send<M extends keyof Commands>(method: M, params: Commands[M][0]): Promise<Commands[M][1]> {
    return this.connection.send(method, params, this.id);
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E]) => void): void {
    this.connection.on(event, listener, this.id);
  }

  /** Evaluates as if the user had just acted, which file dialogs and the clipboard ask for. */
  async evaluate(expression: string, contextId?: number): Promise<unknown> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      ...(contextId !== undefined && { contextId }),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }
}
