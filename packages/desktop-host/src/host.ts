import type { BrowserSettings } from './browser/launch.ts';
import type { Handler } from './page/bridge.ts';
import type { ClosingQuestion, ContextMenuRequest, MenuEntry, Rectangle } from './page/frame-script.ts';
import type { Page } from './page/page-files.ts';
import type { PrintOptions } from './printing/print.ts';
import type { Printer } from './printing/printers.ts';

/** The application's window and what it reaches of the desktop around it. */
export interface DesktopHost {
  readonly displays: readonly Display[];
  /** Whether the system asks for dark colours. */
  readonly isDark: boolean;
  readonly place: WindowPlace;
  /** Settles with the first paint of the page's content. */
  readonly painted: Promise<void>;
  /** Settles when the window is gone, whoever closed it, and its browser with it. */
  readonly closed: Promise<void>;

  on<E extends keyof HostEvents>(event: E, listener: (...args: HostEvents[E]) => void): void;
  /** Lets the page come, which finds every handler that has been set before. */
  load(): Promise<void>;
  /** Pictures come from secure servers, and from this one too if it is on the same machine. */
  showPicturesOf(serverAddress: string): void;
  setPlace(place: Partial<WindowPlace>): void;
  restyle(style: WindowStyle): void;
  popUpMenu(entries: readonly MenuEntry[]): void;
  /** While a question is set, the window closes only when it is answered with `leave`. */
  guardClosing(question: ClosingQuestion | null): void;
  /** Closes the window without asking. */
  close(): Promise<void>;

  /** Serves a channel of the page, in place of its earlier handler. */
  handle(channel: string, handler: Handler): void;
  send(event: string, payload?: unknown): void;

  copyText(text: string): Promise<void>;
  /** Lets the user choose a file and writes the text there; false when the user chose none. */
  saveFile(suggestedName: string, text: string): Promise<boolean>;
  printers(): Promise<readonly Printer[]>;
  print(html: string, options: PrintOptions): Promise<void>;
}

export interface HostEvents {
  /** The window was moved, resized, maximised or restored. */
  placed: [place: WindowPlace];
  /** The window is about to close; the closing question may still keep it. */
  closing: [];
  'theme-changed': [isDark: boolean];
  'context-menu': [request: ContextMenuRequest];
}

export interface Display {
  readonly bounds: Rectangle;
  /** The part of the display that the task bar and the like leave free. */
  readonly workArea: Rectangle;
}

/** The window's normal bounds, which it returns to from being maximised, and whether it is maximised now. */
export interface WindowPlace extends Rectangle {
  readonly maximized: boolean;
}

export interface HostSettings extends BrowserSettings {
  /** The browser's own files lie in a folder of it. */
  readonly dataDirectory: string;
  readonly title: string;
  /** When `x` or `y` is missing, the system places the window. */
  readonly place: Omit<WindowPlace, 'x' | 'y'> & Partial<Pick<Rectangle, 'x' | 'y'>>;
  /** The colours of the empty window, by the system's theme. */
  readonly background: { readonly light: string; readonly dark: string };
  readonly page: Page;
}

/**
 * How the window's own surfaces look. A browser draws its windows itself, so all but the background is left as
 * it is. Nor can a browser's window stay hidden until its first paint, which is why it opens in its background
 * colour, or hold a smallest size or an icon other than the page's.
 */
export interface WindowStyle {
  /** A colour of the form `#rrggbb`. */
  readonly background: string;
  readonly controls?: { readonly background: string; readonly symbols: string; readonly height: number };
  readonly backdrop?: 'mica';
}
