import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopHost } from '@marwinto/desktop-host';
import type { AccountEvents } from '@marwinto/shared/bridge';
import { connectSession, openLocalParts } from './bridge/index.ts';
import { keepFailures } from './diagnostics/index.ts';
import { startLocalServer } from './local-server.ts';
import { createPrinters, loadTickets } from './printers/index.ts';

/** The rest waits until the home screen is there, which needs this process more. */
const REST_AFTER_MS = 5000;

export interface SessionSettings {
  /** The user's folder of the application. */
  readonly directory: string;
  readonly appVersion: string;
  readonly workerProgram: string;
  /** Without an address this machine gets a server of its own. */
  readonly server: string | undefined;
  readonly isEmpty: boolean;
}

export interface StartedSession {
  connect(window: DesktopHost): void;
  /** Ends a session that was never connected. Any other ends with its window. */
  close(): Promise<void>;
}

/** Begins the work that needs no window, while the browser starts. */
export function startSession({ server, isEmpty, ...settings }: SessionSettings): StartedSession {
  keepFailures(settings.directory);
  // Of two first starts at once each would make its own device id, and only one gets a window.
  const isFirst = !existsSync(join(settings.directory, 'device-id'));
  const parts = isFirst ? undefined : openLocalParts(settings);
  return {
    connect(window) {
      const { directory } = settings;
      const onTrouble = (sentence: AccountEvents['server-trouble']) =>
        window.send('server-trouble', sentence);
      const serverAddress = Promise.resolve(server ?? startLocalServer({ directory, isEmpty, onTrouble }));
      void serverAddress.then((address) => window.showPicturesOf(address));
      connectSession(window, { ...settings, serverAddress, createPrinters }, parts);
      // Loaded early, because an update may replace the files before the first ticket, which then reports it.
      setTimeout(() => void loadTickets().catch(() => undefined), REST_AFTER_MS).unref();
    },
    close: async () => await (await parts)?.readCatalog.close(),
  };
}
