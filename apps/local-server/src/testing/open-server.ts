import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { type LocalServer, type LocalServerOptions, type LoginCode, startLocalServer } from '../index.ts';
import { Till } from './till.ts';

export interface OpenServer extends LocalServer {
  readonly directory: string;
  readonly codes: readonly LoginCode[];
  /** Signs in the user with the phone number, or else the owner. */
  readonly signIn: (deviceId?: string, phone?: string) => Promise<Till>;
}

/** A server with a new business in a directory of its own. Both are gone after `close`. */
export async function openServer(options: Partial<LocalServerOptions> = {}): Promise<OpenServer> {
  const directory = options.directory ?? mkdtempSync(join(tmpdir(), 'server-'));
  const codes: LoginCode[] = [];
  const server = await startLocalServer({
    empty: true,
    directory,
    onLoginCode: (code) => codes.push(code),
    ...options,
  });
  const owner = server.signIns[0]?.phone ?? '';
  return {
    ...server,
    directory,
    codes,
    signIn: (deviceId, phone = owner) => Till.signIn({ server, codes, phone, deviceId }),
    close: async () => {
      await server.close();
      // Clients hear of it now. The next server may have the same port, where they would go on with a closed connection.
      await setImmediate();
      if (!options.directory) rmSync(directory, { recursive: true });
    },
  };
}
