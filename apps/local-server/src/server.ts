import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DamagedFileError } from '@marwinto/object-store';
import type { AppVersionConfig } from '@marwinto/shared/server-api';
import { accountHandlers } from './accounts/handlers.ts';
import { type LoginCode, LoginCodes } from './accounts/login-codes.ts';
import { Sessions } from './accounts/sessions.ts';
import { Backend } from './backend.ts';
import { HintSocket } from './hints/hint-socket.ts';
import { CommandInterface } from './http/command-interface.ts';
import { type Answer, HttpRequest, type RequestMessage } from './http/exchange.ts';
import type { Fault, FaultPlan } from './http/faults.ts';
import { HttpServer } from './http/http-server.ts';
import { listenOnOwnPort } from './http/own-port.ts';
import { Refusal } from './http/refusal.ts';
import { Assets } from './media/assets.ts';
import { mediaHandlers } from './media/handlers.ts';
import { newArrivalHandlers } from './media/new-arrivals.ts';
import { organisationHandlers } from './organisation/handlers.ts';
import { preorderHandlers } from './preorders/handlers.ts';
import { Randomness } from './randomness.ts';
import { type RecordedAnswers, recognitionHandlers } from './recognition/handlers.ts';
import { fillDatabase, type SeedProgress } from './seed/fill.ts';
import { listSignIns, type SignIn } from './seed/sign-ins.ts';
import { settingsHandlers } from './settings/handlers.ts';
import { Shares } from './shares/shares.ts';
import { RowStore, ServerDatabase } from './store/index.ts';
import { SyncInterface } from './sync/interface.ts';
import { tradeHandlers } from './trades/handlers.ts';

export interface LocalServerOptions {
  /** The folder of everything that the server keeps. */
  readonly directory: string;
  /** The port; without one, that of the last start. */
  readonly port?: number | undefined;
  /** Starts with just a new business in place of the demo. Counts for a new directory only. */
  readonly empty?: boolean | undefined;
  /** Takes the share of the demo business that is written, from 0 to 1. */
  readonly onProgress?: ((progress: SeedProgress) => void) | undefined;
  /** Takes a login code, in place of a text message. */
  readonly onLoginCode?: ((code: LoginCode) => void) | undefined;
  readonly onError?: ((error: unknown) => void) | undefined;
  /** The oldest client that may work here. Read anew for each request. */
  readonly versions?: AppVersionConfig | undefined;

  /** For trials, from here on: a clock, a source of random bytes, what goes wrong, how many rows a page has. */
  readonly now?: (() => number) | undefined;
  readonly randomBytes?: ((size: number) => Uint8Array) | undefined;
  readonly faults?: FaultPlan | undefined;
  readonly pageSize?: number | undefined;
  /** Answers in place of a model's. Without them recognition and chat are refused. */
  readonly recorded?: RecordedAnswers | undefined;
}

export interface LocalServer {
  /** Like `http://127.0.0.1:51234`. */
  readonly address: string;
  /** The numbers with which somebody can sign in. */
  readonly signIns: readonly SignIn[];
  /** Whether the directory held no business before. */
  readonly isNew: boolean;
  /** Answers without a socket, for a trial that has its clients in the same process. */
  readonly answer: (message: RequestMessage, fault?: Fault) => Promise<Answer>;
  readonly close: () => Promise<void>;
}

const COMMANDS_KEPT_MS = 60 * 24 * 60 * 60 * 1000;
const TOMBSTONES_KEPT_MS = 180 * 24 * 60 * 60 * 1000;

export async function startLocalServer(options: LocalServerOptions): Promise<LocalServer> {
  const { directory, versions = {}, now = Date.now, onError = console.error } = options;
  // Only this account of the computer may read the folder, because the shop's books lie here.
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const database = new ServerDatabase(join(directory, 'server.db'));
  const random = new Randomness(options.randomBytes);
  const mediaFolder = join(directory, 'media');
  const isNew = !database.get('select 1 from accounts');
  // Kept outside the database, to tell that there was a business when the database is gone.
  const mark = join(directory, 'holds-a-business');
  if (isNew) {
    if (existsSync(mark)) {
      database.close();
      throw new DamagedFileError('The database has lost its business');
    }
    const isEmpty = options.empty ?? false;
    fillDatabase({ database, random, now }, { isEmpty, mediaFolder, onProgress: options.onProgress });
  }
  writeFileSync(mark, '');
  const backend = new Backend({ database, rows: new RowStore(database, now), random, now });
  const { certainTime } = backend.rows;
  database.run('delete from commands where done_at < ?', certainTime - COMMANDS_KEPT_MS);
  backend.rows.forgetTombstonesBefore(certainTime - TOMBSTONES_KEPT_MS);

  const sessions = new Sessions(backend);
  const baseUrl = () => http.address;
  const assets = new Assets(backend, { folder: mediaFolder, baseUrl });
  const shares = new Shares(backend, { baseUrl });
  const codes = new LoginCodes(backend, options.onLoginCode ?? (() => undefined));
  const commands = new CommandInterface(backend, sessions, {
    versions,
    handlers: {
      ...accountHandlers(backend, sessions, codes),
      ...organisationHandlers(backend, sessions),
      ...settingsHandlers(backend),
      ...tradeHandlers(backend),
      ...preorderHandlers(backend),
      ...mediaHandlers(backend, assets),
      ...newArrivalHandlers(backend, assets),
      ...shares.handlers(),
      ...recognitionHandlers(options.recorded ?? {}),
    },
  });
  const sync = new SyncInterface(backend, sessions, { versions, pageSize: options.pageSize });

  const route = async (request: HttpRequest, fault: Fault | undefined): Promise<Answer> => {
    const { pathname } = request.url;
    const delay = fault?.kind === 'slow' ? () => wait(fault.ms) : undefined;
    if (pathname.startsWith('/api/v2/')) return await commands.answer(request, delay);
    if (pathname.startsWith('/api/sync/')) return await sync.answer(request, fault);
    if (pathname.startsWith('/media/')) return await assets.answer(request);
    if (shares.isPage(pathname)) return shares.answer(request);
    throw new Refusal(404, 'NOT_FOUND', '页面不存在');
  };
  const http = new HttpServer(route, { faults: options.faults, reportError: onError });
  const hints = new HintSocket(backend, sessions);
  hints.listenOn(http.server);
  const close = async () => {
    hints.close();
    await http.close();
    database.close();
  };
  try {
    if (options.port === undefined) await listenOnOwnPort(http, database);
    else await http.listen(options.port);
  } catch (error) {
    await close();
    throw error;
  }
  const { address } = http;
  return {
    address,
    signIns: listSignIns(backend),
    isNew,
    answer: (message, fault) => http.answer(new HttpRequest(message, address), fault),
    close,
  };
}
