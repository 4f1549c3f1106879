import { randomInt } from 'node:crypto';
import type { ServerDatabase } from '../store/index.ts';
import type { HttpServer } from './http-server.ts';

/** Below the ports that a system hands out by itself, because any program's connection may hold one of those. */
const PORTS = [20_000, 32_768] as const;
const MOST_TRIES = 20;

/** Other tills know the server by its port, so it stays the same until somebody else has it. */
export async function listenOnOwnPort(http: HttpServer, database: ServerDatabase): Promise<void> {
  const kept = database.get(`select value from meta where key = 'port'`);
  let port = Number(kept?.value ?? randomInt(...PORTS));
  for (let tries = 1; !(await isFree(http, port, tries === MOST_TRIES)); tries++) port = randomInt(...PORTS);
  if (port !== kept?.value) database.run(`insert or replace into meta (key, value) values ('port', ?)`, port);
}

async function isFree(http: HttpServer, port: number, isLastTry: boolean): Promise<boolean> {
  try {
    await http.listen(port);
    return true;
  } catch (error) {
    // Windows forbids a port that it has set aside for others.
    if (isLastTry || !['EADDRINUSE', 'EACCES'].includes(Object(error).code)) throw error;
    return false;
  }
}
