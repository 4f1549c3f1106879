import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser } from './browser/launch.ts';
import {
  type Commands,
  Session,
  type TargetInfo,
  type WindowBounds,
  WindowGoneError,
} from './browser/protocol.ts';
import type { DesktopHost, Display, HostEvents, HostSettings, WindowPlace, WindowStyle } from './host.ts';
import { Bridge, type Handler } from './page/bridge.ts';
import { Frame } from './page/frame.ts';
import type { ClosingQuestion, FrameMessage, MenuEntry } from './page/frame-script.ts';
import { PAGE_ORIGIN, servePage } from './page/page-files.ts';
import { type PrintOptions, printSilently, printWithDialog } from './printing/print.ts';
import { listPrinters, type Printer } from './printing/printers.ts';

const RELOAD_DELAY_MS = 500;

type Opened = Commands['Page.navigate'][1];

export class BrowserWindow implements DesktopHost {
  displays: readonly Display[] = [];
  isDark = false;
  readonly painted: Promise<void>;
  readonly closed: Promise<void>;
  private readonly browser: Browser;
  private readonly session: Session;
  private readonly settings: HostSettings;
  private readonly bridge: Bridge;
  private readonly frame: Frame;
  private readonly events = new EventEmitter();
  place: WindowPlace;
  /** Settles when the window has the place that was last asked for. */
  private placing: Promise<void> = Promise.resolve();
  private readonly ready = Promise.withResolvers<true>();
  private opening: Promise<Opened> = Promise.resolve({});
  private question: ClosingQuestion | null = null;
  private readonly pictureOrigins = new Set<string>();
  private readonly closing = new AbortController();
  private readonly awaitedPopups: ((popup: Session) => void)[] = [];

  constructor(browser: Browser, session: Session, settings: HostSettings) {
    this.browser = browser;
    this.session = session;
    this.settings = settings;
    this.bridge = new Bridge(session);
    this.frame = new Frame(session);
    this.place = { x: 0, y: 0, ...settings.place };
    this.closed = browser.ended.then(() => this.closing.abort());
    this.painted = new Promise((resolve) => {
      session.on('Page.lifecycleEvent', ({ name }) => {
        if (name === 'firstContentfulPaint') resolve();
      });
    });
  }

  async prepare(): Promise<void> {
    const { connection } = this.browser;
    connection.on('Target.attachedToTarget', ({ targetInfo, sessionId }) => {
      this.settle(this.receiveWindow(targetInfo, sessionId));
    });
    // Other windows, such as a print dialog's, would keep the browser running.
    connection.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === this.session.id) this.settle(this.close());
    });
    this.session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.settle(this.askToClose());
    });
    this.session.on('Inspector.targetCrashed', () => {
      // A page that crashes at once must not keep the machine busy.
      this.settle(sleep(RELOAD_DELAY_MS).then(() => this.openPage()));
    });
    const prepared = Promise.all([
      readDisplays(this.session),
      this.session.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`),
      // Each new window waits until it is known whose it is: a foreign one never sends its first request.
      connection.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
      this.session.send('Page.enable', {}),
      // Bindings outlast a change of the page's process only while this is on.
      this.session.send('Runtime.enable', {}),
      this.session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.bridge.install(),
      this.frame.install((message) => this.receive(message)),
      // Only a window with normal bounds of its own can return to them, so it is maximised after its start.
      this.place.maximized ? this.applyPlace(this.place) : this.readPlace(),
    ]);
    // The browser makes room for the page meanwhile. Only now: what is sent to a page while it opens has to wait.
    const { session, settings, ready, pictureOrigins } = this;
    const closing = this.closing.signal;
    this.settle(servePage(session, settings.page, { ready: ready.promise, pictureOrigins, closing }));
    this.opening = this.openPage();
    this.settle(this.opening);
    const [displays, isDark] = await prepared;
    this.displays = displays;
    this.isDark = isDark === true;
  }

  on<E extends keyof HostEvents>(event: E, listener: (...args: HostEvents[E]) => void): void {
    this.events.on(event, listener);
  }

  async load(): Promise<void> {
    this.ready.resolve(true);
    const { errorText } = await this.opening;
    // The first request for the page was given up because the application took too long to start.
    if (errorText) await this.openPage();
  }

  private openPage(): Promise<Opened> {
    return this.session.send('Page.navigate', { url: `${PAGE_ORIGIN}/${this.settings.page.document}` });
  }

  showPicturesOf(serverAddress: string): void {
    this.pictureOrigins.add(new URL(serverAddress).origin);
  }

  setPlace({ maximized = false, ...rectangle }: Partial<WindowPlace>): void {
    const place = { ...this.place, ...rectangle, maximized };
    this.place = place;
    // Places are applied one after the other, because the rest of an older change would move the window back.
    this.placing = Promise.allSettled([this.placing]).then(() => this.applyPlace(place));
    this.settle(this.placing.then(() => this.events.emit('placed', this.place)));
  }

  private async applyPlace({ maximized, x: left, y: top, width, height }: WindowPlace): Promise<void> {
    const { connection } = this.browser;
    const { windowId } = await connection.send('Browser.getWindowForTarget', {
      targetId: this.session.targetId,
    });
    const setBounds = (bounds: Partial<WindowBounds>) =>
      connection.send('Browser.setWindowBounds', { windowId, bounds });
    if (maximized) {
      await setBounds({ windowState: 'maximized' });
      return;
    }
    // Bounds are refused together with a state, and while another state holds.
    await setBounds({ windowState: 'normal' });
    await setBounds({ left, top, width, height });
  }

  restyle({ background }: WindowStyle): void {
    const [r = 0, g = 0, b = 0] = Buffer.from(background.slice(1), 'hex');
    this.settle(this.session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } }));
  }

  popUpMenu(entries: readonly MenuEntry[]): void {
    this.settle(this.frame.call('popUpMenu', entries));
  }

  guardClosing(question: ClosingQuestion | null): void {
    this.question = question;
    this.settle(this.frame.call('guardClosing', question));
  }

  async close(): Promise<void> {
    await this.browser.connection.send('Browser.close', {}).catch(ignoreGone);
    await this.closed;
  }

  handle(channel: string, handler: Handler): void {
    this.bridge.handle(channel, handler);
  }

  send(event: string, payload?: unknown): void {
    this.bridge.send(event, payload);
  }

  async copyText(text: string): Promise<void> {
    await this.frame.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  }

  async saveFile(suggestedName: string, text: string): Promise<boolean> {
    return (await this.frame.call('saveFile', suggestedName, text)) === true;
  }

  printers(): Promise<readonly Printer[]> {
    return listPrinters();
  }

  async print(html: string, options: PrintOptions): Promise<void> {
    if (options.silent) await printSilently(html, options, this.settings);
    else await printWithDialog(html, () => this.openPopup(), this.browser.connection);
  }

  private receive(message: FrameMessage): void {
    switch (message[0]) {
      case 'opened':
        // Without this, the user could go back to the empty window.
        this.settle(this.session.send('Page.resetNavigationHistory', {}));
        if (this.question) this.guardClosing(this.question);
        break;
      case 'placed':
        this.settle(this.readPlace().then(() => this.events.emit('placed', this.place)));
        break;
      case 'closing':
        if (message[1] && !this.place.maximized) this.place = { ...message[1], maximized: false };
        this.events.emit('closing');
        break;
      case 'theme':
        this.isDark = message[1];
        this.events.emit('theme-changed', message[1]);
        break;
      case 'menu':
        this.events.emit('context-menu', message[1]);
        break;
      case 'edit':
        this.settle(this.edit(message[1]));
        break;
    }
  }

  private async edit(command: string): Promise<void> {
    await this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyUp' });
  }

  private async readPlace(): Promise<void> {
    const { placing } = this;
    // A failure to place the window has been reported already.
    await Promise.allSettled([placing]);
    const { bounds } = await this.browser.connection.send('Browser.getWindowForTarget', {
      targetId: this.session.targetId,
    });
    // These bounds were read before another place was asked for, so they are out of date.
    if (placing !== this.placing) return;
    if (bounds.windowState === 'maximized') this.place = { ...this.place, maximized: true };
    if (bounds.windowState !== 'normal') return;
    const { left: x, top: y, width, height } = bounds;
    this.place = { x, y, width, height, maximized: false };
  }

  private async askToClose(): Promise<void> {
    // The browser's own question speaks of lost changes in general; ours takes its place.
    await this.session.send('Page.handleJavaScriptDialog', { accept: false });
    if (await this.frame.call('askToClose')) await this.close();
  }

  private async openPopup(): Promise<Session> {
    const popup = new Promise<Session>((resolve) => {
      this.awaitedPopups.push(resolve);
    });
    await this.frame.evaluate(`void open('about:blank', '', 'popup,width=900,height=700')`);
    return await popup;
  }

  /** The application has one window: any other was asked for by a link, a shortcut or a second start. */
  private async receiveWindow({ targetId, type, openerId }: TargetInfo, sessionId: string): Promise<void> {
    const { connection } = this.browser;
    const isOurs = type !== 'page' || targetId === this.session.targetId;
    const takePopup = !isOurs && openerId === this.session.targetId ? this.awaitedPopups.shift() : undefined;
    if (isOurs || takePopup) {
      await connection.send('Runtime.runIfWaitingForDebugger', {}, sessionId);
      takePopup?.(new Session(connection, sessionId, targetId));
      return;
    }
    await connection.send('Target.closeTarget', { targetId });
    await connection.send('Target.activateTarget', { targetId: this.session.targetId });
  }

  /** For work whose result isn't awaited. It may fail silently when the window closes first. */
  private settle(work: Promise<unknown>): void {
    work.catch((error: unknown) => {
      if (!(error instanceof WindowGoneError)) console.error(error);
    });
  }
}

async function readDisplays(session: Session): Promise<readonly Display[]> {
  try {
    const { screenInfos } = await session.send('Emulation.getScreenInfos', {});
    return screenInfos.map((screen) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: {
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      },
    }));
  } catch (error) {
    if (error instanceof WindowGoneError) throw error;
    // A browser of before 2025 doesn't tell.
    return [];
  }
}

function ignoreGone(error: unknown): void {
  if (!(error instanceof WindowGoneError)) throw error;
}
