import { normalizeSaleActionInput } from '@marwinto/client-core/sales';
import type { DesktopHost } from '@marwinto/desktop-host';
import { connectSession } from './bridge/index.ts';
import { startLocalServer } from './local-server.ts';
import { createPrinters } from './printers/index.ts';

export interface SessionSettings {
  /** The user's folder of the application. */
  readonly directory: string;
  readonly appVersion: string;
  readonly workerProgram: string;
  /** Without an address this machine gets a server of its own. */
  readonly server: string | undefined;
  readonly isEmpty: boolean;
}

export function startSession(window: DesktopHost, { server, isEmpty, ...settings }: SessionSettings): void {
  connectSession(window, {
    ...settings,
    serverAddress: server ?? startLocalServer(settings.directory, isEmpty),
    createPrinters,
    normalizeSaleActionInput,
  });
}
