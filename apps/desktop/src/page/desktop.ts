/** The window's functions for the page, by which it reaches the application. */
export interface DesktopBridge {
  /** Asks the application. A failure rejects with an error of the same message. */
  request(channel: string, ...args: readonly unknown[]): Promise<unknown>;
  /** Tells the application something, without an answer. */
  send(channel: string, ...args: readonly unknown[]): void;
  /** Listens to an event of the application until the returned function is called. */
  on(event: string, listener: (payload: unknown) => void): () => void;
}

declare global {
  var desktop: DesktopBridge;
}

let connected: DesktopBridge | undefined;

/** The application's end of the bridge; in the gallery and in tests a scene may stand in its place. */
export function application(): DesktopBridge {
  return connected ?? desktop;
}

export function connectPage(bridge: DesktopBridge): void {
  connected = bridge;
}
